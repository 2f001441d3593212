import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import type { WebContentsView } from 'electron';
import { CORE_RENDERER_ORIGIN } from '../../core-contracts/previews/origins.ts';
import {
  DESKTOP_PREVIEW_BOOTSTRAP_PATH,
  DESKTOP_PREVIEW_LAUNCH_PATH,
  DESKTOP_PREVIEW_REVOKE_PATH,
} from '../../core-contracts/previews/routes.ts';
import { recordingLog } from '../../shared/log.ts';
import { TestClock } from '../../shared/testClock.ts';
import type { ViewHost } from '../shared/views/viewHost.ts';
import type { PageRules } from '../shared/views/watchedPage.ts';
import { LocalArtifactMounts } from './local/localArtifactMounts.ts';
import { DesktopPreviewController } from './previewController.ts';

const NODE = 'device_node_1';
const settled = () => new Promise(resolve => setImmediate(resolve));

function preview(options: { landed?: (version: string) => Promise<Uint8Array | null> } = {}) {
  const pages: {
    rules: PageRules;
    address: string;
    width: number;
    isLive: boolean;
    loaded: PromiseWithResolvers<void>;
    sent: unknown[];
  }[] = [];
  const inWindow: unknown[] = [];
  const asked: string[] = [];
  const states: string[] = [];
  /** How many pages were still open at each. */
  const wipes: number[] = [];
  const wipeFails: boolean[] = [];
  let isIn = true;
  let generation = 1;
  const answers: Record<string, () => Promise<unknown>> = {};
  const host = {
    addBrowserView: (view: unknown) => void inWindow.push(view),
    hideBrowserView() {},
    coverBrowserView() {},
    focusBrowserView() {},
    readBrowserView() {},
    removeBrowserView: (view: unknown) => void (inWindow.includes(view) && inWindow.splice(inWindow.indexOf(view), 1)),
    isDestroyed: () => false,
    getContentBounds: () => ({ x: 0, y: 0, width: 800, height: 600 }),
  } as ViewHost;
  const controller = new DesktopPreviewController({
    partition: 'p',
    local: { partition: 'l', mounts: new LocalArtifactMounts({ kinds: ['committed'] }) },
    landed: options.landed ?? (async () => null),
    selectionBridge: 'bridge.js',
    openPartition: () => ({
      ready: async () => {},
      async wipe(closed) {
        await closed;
        wipes.push(pages.filter(({ isLive }) => isLive).length);
        return !wipeFails.shift();
      },
      serve: () => {},
      openView(_preferences, rules) {
        const one = {
          rules,
          address: '',
          width: 0,
          isLive: true,
          loaded: Promise.withResolvers<void>(),
          sent: [] as unknown[],
        };
        pages.push(one);
        const page = Object.assign(new EventEmitter(), {
          send: (_channel: string, command: unknown) => void one.sent.push(command),
          focus() {},
          getURL: () => one.address,
        });
        const setBounds = ({ width }: Electron.Rectangle) => void (one.width = width);
        const view = { setBounds, setBackgroundColor() {}, name: pages.length } as unknown as WebContentsView;
        return {
          view,
          page: {
            page: page as never,
            isLive: () => one.isLive,
            ask: async () => ({}) as never,
            load(address) {
              one.address = address;
              return one.loaded.promise;
            },
            close: async () => void (one.isLive = false),
          },
        };
      },
    }),
    hostWindow: () => host,
    authGeneration: () => generation,
    signedIn: () => isIn,
    emit: state => void states.push([state.status, state.code, state.artifactVersionId].filter(Boolean).join(' ')),
    async signedCoreRequest(_method, path, body) {
      asked.push(path);
      const { artifactId, artifactVersionId } = body as Record<string, string>;
      const delivered = (await answers[path]?.()) ?? artifactVersionId;
      return {
        launch: {
          type: 'artifact_preview.device_launch.v1',
          rendererOrigin: CORE_RENDERER_ORIGIN,
          grant: 'g',
          bootstrapPath: DESKTOP_PREVIEW_BOOTSTRAP_PATH,
          method: 'POST',
          embedding: 'deny',
          deviceNodeId: NODE,
          binding: { domain: 'assistant', artifactId, artifactVersionId: delivered, deliveryId: 'd' },
        },
      };
    },
    deviceId: () => 'device',
    deviceNodeId: () => NODE,
    sign: () => 'signature',
    clock: new TestClock(),
    log: recordingLog(),
  });
  const launch = (artifactVersionId: string, seamless = false) =>
    controller.launch({ artifactId: 'a', artifactVersionId, seamless });
  return {
    controller,
    pages,
    inWindow,
    asked,
    states,
    answers,
    launch,
    wipes,
    wipeFails,
    async open(version: string, seamless = false) {
      const launched = launch(version, seamless);
      await settled();
      pages.at(-1)!.loaded.resolve();
      await launched;
    },
    signOut: () => {
      isIn = false;
    },
    becomeOther: () => generation++,
  };
}

test('a page comes into the window once it is there, and the next version replaces it without a gap', async () => {
  const { controller, pages, inWindow, launch, open, states } = preview();
  const first = launch('v1');
  await settled();
  assert.equal(inWindow.length, 0, 'not while it loads');
  pages[0]!.loaded.resolve();
  assert.equal((await first).status, 'open');
  assert.equal(inWindow.length, 1);

  const second = launch('v2', true);
  await settled();
  assert.deepEqual([inWindow.length, pages[0]!.isLive], [1, true], 'the old one stays meanwhile');
  assert.equal(pages[0]!.rules.mayNavigate?.(`${CORE_RENDERER_ORIGIN}/renderer/v1/x`, true), false, 'but goes nowhere');
  controller.setBounds({ x: 0, y: 0, width: 1, height: 1 });
  assert.equal(pages[0]!.width, 1, 'and leaves the place to others');
  pages[1]!.rules.onLoadFailed?.({ code: -2, description: '', url: '' });
  pages[1]!.loaded.reject(new Error('failed'));
  await second;
  assert.deepEqual(states.slice(-2), ['error desktop_preview_load_failed v2', 'open v1'], 'and comes back');
  assert.equal(pages[0]!.rules.mayNavigate?.(`${CORE_RENDERER_ORIGIN}/renderer/v1/x`, true), true);

  await open('v3', true);
  assert.deepEqual([inWindow.length, pages[0]!.isLive, controller.state().artifactVersionId], [1, false, 'v3']);
});

test('an older version that Core shows instead is named', async () => {
  const { controller, answers, open } = preview();
  answers[DESKTOP_PREVIEW_LAUNCH_PATH] = async () => 'v1';
  await open('v2');
  const { artifactVersionId, deliveredArtifactVersionId } = controller.state();
  assert.deepEqual([artifactVersionId, deliveredArtifactVersionId], ['v2', 'v1']);
  await open('v1', true);
  assert.ok(!('deliveredArtifactVersionId' in controller.state()));
});

test('only its owner closes it, Core hears of the end, and a late end does not hide what came next', async () => {
  const { controller, asked, answers, open, states, pages } = preview();
  await open('v1');
  assert.equal((await controller.close('closed', { mode: 'artifact', artifactId: 'other' })).status, 'open');
  const revoked = Promise.withResolvers<void>();
  answers[DESKTOP_PREVIEW_REVOKE_PATH] = () => revoked.promise;
  const closing = controller.close();
  const next = open('v2');
  await settled();
  assert.equal(
    asked.filter(path => path !== DESKTOP_PREVIEW_REVOKE_PATH).length,
    1,
    'it waits for the end of the first',
  );
  revoked.resolve();
  await closing;
  await settled();
  pages.at(-1)!.loaded.resolve();
  await next;
  assert.equal(states.at(-1), 'open v2');
  pages.at(-1)!.rules.onKey?.({ type: 'keyDown', key: 'Escape' } as Electron.Input);
  await settled();
  await settled();
  assert.equal(states.at(-1), 'closed escape');
});

test('what lies on this computer is shown without Core, unless it needs the network', async () => {
  const pagesHere: Record<string, string> = { here: '<p>Hi', web: '<img src="https://a.test/a.png">' };
  const { asked, open, pages } = preview({ landed: async version => new TextEncoder().encode(pagesHere[version]) });
  await open('here');
  assert.match(pages[0]!.address, /^vesk-artifact:/);
  assert.equal(pages[0]!.rules.mayNavigate?.('https://a.test/', true), false);
  assert.deepEqual(asked, []);
  await open('web');
  assert.equal(pages[1]!.address, CORE_RENDERER_ORIGIN + DESKTOP_PREVIEW_BOOTSTRAP_PATH);
});

test('nothing of one person is shown to the next, and a launch that comes too late shows nothing', async () => {
  const one = preview();
  await one.open('v1');
  one.becomeOther();
  one.controller.invalidate('identity_changed');
  assert.deepEqual([one.inWindow.length, one.states.at(-1)], [0, 'closed identity_changed']);
  const late = one.launch('v2');
  one.signOut();
  await late;
  assert.equal(one.pages.length, 1);
  await one.launch('v3');
  assert.equal(one.states.at(-1), 'error not_signed_in v3');
});

test('what a page stored is wiped once it has closed, again after a failure, and never for nothing', async () => {
  const { controller, open, wipes, wipeFails } = preview();
  await open('v1');
  assert.deepEqual(wipes, [], 'nothing was there before the first page');
  await open('v2', true);
  wipeFails.push(true);
  await controller.close();
  await settled();
  assert.deepEqual(wipes, [0]);
  await open('v3');
  assert.deepEqual(wipes, [0, 0], 'the failed one is made up for');
  await controller.close();
  await settled();
  await open('v4');
  assert.deepEqual(wipes, [0, 0, 0]);
});
