/**
 * How late a page of 1 MB is in sight as a preview, against the same page in a view without anything around it. A preview
 * is shown once its page has loaded, so that nobody sees a page half there: the bare view's page is waited for as well.
 */
import { randomBytes } from 'node:crypto';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { builtApplication } from '../../journeys/testing/builtApplication.ts';
import { launch } from '../../journeys/testing/launch.ts';
import { smallApplication } from '../../journeys/testing/smallApplication.ts';
import { nativeImage } from '../../stand-ins/electron/surfaces/nativeImage.ts';
import type { BenchResult } from '../bench.ts';
import { median } from '../timing.ts';

const WARM_UP = 2;
const ROUNDS = 11;

const TEXT = '<p>The <b>path</b> follows the river until the <a href="#hut">hut</a>, and then climbs.</p>\n';

/** All in one file, as the assistant writes it: `part` is repeated until it has its size. */
function pageOf(part: () => string): string {
  let page = '<!doctype html><title>A month</title><style>p { margin: 8px }</style><h1>A month</h1>';
  while (page.length < 1e6) page += part();
  return `${page}<script>document.title += ' in the mountains'</script>`;
}

function pictureWithText(): string {
  const size = { width: 90, height: 70 };
  const picture = nativeImage.createFromBitmap(randomBytes(size.width * size.height * 4), size);
  return `<img src="${picture.toDataURL()}">${TEXT.repeat(20)}`;
}

const main = (name: string) => JSON.stringify(pathToFileURL(join(import.meta.dirname, '../../main', name)).href);

const application = (page: string, selectionBridge: string) =>
  smallApplication({
    'page.html': page,
    'main.mjs': `
      import { createHash } from 'node:crypto';
      import { readFileSync } from 'node:fs';
      import { join } from 'node:path';
      import { app, BrowserWindow, protocol, session, WebContentsView } from 'electron';
      import { createLandedCopies } from ${main('artifacts/landedCopies.ts')};
      import { LocalArtifactMounts } from ${main('previews/local/localArtifactMounts.ts')};
      import { DesktopPreviewController } from ${main('previews/previewController.ts')};
      import { viewHostOf } from ${main('shared/views/viewHost.ts')};
      import { openPartition, openView } from ${main('shared/views/views.wiring.ts')};
      import { registerPrivateSchemes } from ${main('shell/privateSchemes.ts')};
      import { systemClock as clock } from ${main('../shared/clock.ts')};

      const path = join(import.meta.dirname, 'page.html');
      const bounds = { x: 0, y: 0, width: 600, height: 600 };
      const log = { info() {}, warn: console.log };

      function landedCopies() {
        const stored = new Map();
        const store = { get: key => stored.get(key), set: (key, value) => void stored.set(key, value) };
        const contextKey = 'a'.repeat(64);
        const copies = createLandedCopies({ store, log, contextKey: () => contextKey });
        const digest = createHash('sha256').update(readFileSync(path)).digest('hex');
        const place = { categoryDir: 'Web pages', fileName: 'page.html' };
        copies.rememberPersisted('version', { path, digest, ...place, selfContained: true, contextKey });
        return copies;
      }

      /** When what the page shows now has been painted. */
      const painted = page => page.executeJavaScript(
        'new Promise(done => requestAnimationFrame(() => requestAnimationFrame(() => done(Date.now()))))');

      registerPrivateSchemes(protocol);
      app.whenReady().then(async () => {
        const window = new BrowserWindow({ width: 800, height: 600 });
        await window.loadURL('data:text/html,<title>Window</title>');
        let opened;
        const previews = new DesktopPreviewController({
          partition: 'preview',
          local: { partition: 'local-preview', mounts: new LocalArtifactMounts({ kinds: ['committed'] }) },
          landed: landedCopies().persistedDeliverableBytes,
          selectionBridge: ${JSON.stringify(selectionBridge)},
          hostWindow: () => viewHostOf(window),
          openPartition: row => ({
            ...openPartition(row),
            openView: (preferences, rules) =>
              (opened = openView({ ...preferences, partition: row.name }, 'preview', rules)),
          }),
          authGeneration: () => 0,
          signedIn: () => true,
          emit() {},
          log,
          clock,
        });
        async function preview() {
          const begun = Date.now();
          const state = await previews.launch({ artifactId: 'artifact', artifactVersionId: 'version', bounds });
          if (state.source !== 'local' || state.status !== 'open') throw new Error(JSON.stringify(state));
          const took = (await painted(opened.view.webContents)) - begun;
          await previews.close();
          return took;
        }

        const headers = { 'content-type': 'text/html; charset=utf-8' };
        const serve = () => new Response(readFileSync(path), { headers });
        session.fromPartition('bare').protocol.handle('vesk-artifact', serve);
        async function bare() {
          const begun = Date.now();
          const view = new WebContentsView({ webPreferences: { partition: 'bare' } });
          view.setBounds(bounds);
          window.contentView.addChildView(view);
          await view.webContents.loadURL('vesk-artifact://page/');
          const took = (await painted(view.webContents)) - begun;
          window.contentView.removeChildView(view);
          view.webContents.close();
          return took;
        }

        for (let round = 0; round < ${WARM_UP + ROUNDS}; round++) {
          console.log('round', round, 'took', await preview(), await bare(), 'ms');
          // Nobody opens the next one before the last has gone.
          await new Promise(done => setTimeout(done, 500));
        }
      });`,
  });

async function measure(what: string, page: string): Promise<BenchResult> {
  const selectionBridge = join(dirname(dirname(await builtApplication())), 'window-bridge', 'previewSelection.js');
  await using running = await launch({ main: application(page, selectionBridge) });
  for (let round = 0; round < WARM_UP + ROUNDS; round++) await running.waitForOutput(`round ${round} took`);
  const lines = [...running.output().matchAll(/took (\d+) (\d+) ms/g)].slice(WARM_UP);
  const ratio = median(lines.map(([, preview, bare]) => Number(preview) / Number(bare)));
  return { name: `a page of 1 MB, ${what}, in sight: preview / bare view`, ratio, aim: 1.5 };
}

export const run = async (): Promise<BenchResult[]> => [
  await measure('pictures with text', pageOf(pictureWithText)),
  await measure(
    'text alone',
    pageOf(() => TEXT),
  ),
];
