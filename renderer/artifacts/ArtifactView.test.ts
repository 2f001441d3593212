import assert from 'node:assert/strict';
import test, { after, before } from 'node:test';
import { openPages, type ScenePage } from '../testing/pages.ts';
import { olderShown } from '../testing/scenes/artifacts.ts';

let pages: Awaited<ReturnType<typeof openPages>>;
before(async () => {
  pages = await openPages();
});
after(() => pages?.close());

async function openFirstFile(page: ScenePage) {
  await page.click('.ResultCard-open');
  await page.answer('contextMenu:popup', 'file:0');
  await page.click('.PaneMenu');
}

test('a file whose text can’t be shown says why, and is saved from there', async () => {
  const page = await pages.open({ scene: 'artifact-view' });
  const refusal = { success: false, code: 'artifact_source_not_text', error: 'The file is not UTF-8 text.' } as const;
  await page.answer('assistantArtifact:readSource', refusal);
  await openFirstFile(page);
  await page.waitForText('isn’t in UTF-8');
  await page.click('.ArtifactView-files .Button');
  await page.waitFor(() => fake.asked.some(([channel]) => channel === 'artifactNative:prepare'));
  await page.close();
});

test('no name of a result turns round to show another ending than it has', async () => {
  const page = await pages.open({ scene: 'artifact-turned' });
  await openFirstFile(page);
  const shown = await page.waitFor(() => {
    const [card, tab, file] = ['.ResultCard-open', '.PaneTab[data-shown]', '.PaneMenu'].map(
      one => document.querySelector(one)?.textContent ?? '',
    );
    return file?.includes('.exe') && [card, tab, file];
  });
  assert.deepEqual(shown, ['Billfdp.exe', 'Billfdp.exe', 'Billfdp.exe']);
  await page.close();
});

/** Two versions in tabs of their own, the first of them in sight. */
async function openVersions() {
  const page = await pages.open({ scene: 'artifact-versions' });
  await page.waitFor(() => fake.asked.some(([channel]) => channel === 'preview:desktopLaunch'));
  const { deliveredArtifactVersionId: _, ...shown } = olderShown;
  await page.perform({ emit: ['preview:desktopState', shown] });
  return page;
}

test('a page stays as it is while the tab of another version of it is closed', async () => {
  const page = await openVersions();
  async function closeTab(at: number) {
    await page.perform({ hover: `.PaneTab:nth-of-type(${at})` });
    await page.click(`.PaneTab:nth-of-type(${at}) > .PaneTab-close`);
  }
  await closeTab(2);
  await page.drawn();
  assert.deepEqual(await page.asked('preview:desktopClose'), []);
  await closeTab(1);
  await page.waitFor(() => fake.asked.some(([channel]) => channel === 'preview:desktopClose'));
  await page.close();
});

test('new pages wait for who is writing what should change about a page', async () => {
  const page = await openVersions();
  const isTold = (isBusy: boolean) =>
    page.waitFor(wanted => fake.asked.findLast(([channel]) => channel === 'hot:activity')?.[1] === wanted, isBusy);
  await isTold(false);
  await page.click({ role: 'button', name: 'Point and change' });
  const rect = { x: 0.1, y: 0.1, width: 0.5, height: 0.1 };
  const viewport = { width: 500, height: 500, scrollX: 0, scrollY: 0 };
  const selection = { kind: 'element', selector: 'h1', text: 'Hello', rect, viewport };
  await page.perform({ emit: ['preview:desktopSelection', { type: 'selection', selection }] });
  await isTold(true);
  await page.close();
});
