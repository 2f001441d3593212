import assert from 'node:assert/strict';
import test, { after, before } from 'node:test';
import { openPages, type ScenePage } from '../testing/pages.ts';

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
