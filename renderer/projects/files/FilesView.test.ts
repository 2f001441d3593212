import assert from 'node:assert/strict';
import test, { after, before } from 'node:test';
import { openPages } from '../../testing/pages.ts';

let pages: Awaited<ReturnType<typeof openPages>>;
before(async () => {
  pages = await openPages();
});
after(() => pages?.close());

test('a file is saved by its key, and the person writes on', async () => {
  const page = await pages.open({ scene: 'view-file', width: 1280 });
  await page.click('.FilesView-list li:nth-child(3) > button');
  await page.answer('localRunner:filesWrite', { ok: true, value: { revision: '2' } as never });
  await page.click({ role: 'button', name: 'Edit' });
  await page.type('// One');
  // As in every editor.
  await page.press('Tab');
  await page.type('!');
  await page.press('Control+s');
  await page.waitFor(() => document.querySelector('.FilesView-edit [data-kind="primary"]:disabled') !== null);
  await page.type(', two');
  await page.press('Control+s');
  await page.waitFor(() => fake.asked.filter(([name]) => name === 'localRunner:filesWrite').length === 2);
  const written = (await page.asked('localRunner:filesWrite')).map(([, , content, options]) => [
    String(content).split('const')[0],
    (options as { expectedRevision: string }).expectedRevision,
  ]);
  assert.deepEqual(written, [
    ['// One  !', '1'],
    ['// One  !, two', '2'],
  ]);
  await page.close();
});

test('a text with marks is shown as it is read, and edited as it is written', async () => {
  const page = await pages.open({ scene: 'view-markdown', width: 1280 });
  await page.waitForText('The site of the club.');
  await page.click({ role: 'button', name: 'Edit' });
  const written = await page.evaluate(() => document.querySelector<HTMLTextAreaElement>('.FilesView textarea')!.value);
  assert.match(written, /^---\ntags: club\n---\n# Sailing club\n/);
  await page.close();
});

test('a picture is not fetched only to learn its revision', async () => {
  const page = await pages.open({ scene: 'view-file', width: 1280 });
  await page.click('.FilesView-list li:nth-child(4) > button');
  await page.waitFor(() => fake.asked.some(([name]) => name === 'localRunner:filesRead'));
  const [, path, options] = (await page.asked('localRunner:filesRead'))[0]!;
  assert.deepEqual([path, options], ['logo.png', { encoding: 'base64', length: 1 }]);
  await page.close();
});
