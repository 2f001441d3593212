import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { attachmentRoutes } from '../core-contracts/attachments/routes.ts';
import { runRoutes } from '../core-contracts/run-stream/routes.ts';
import { speechRoutes } from '../core-contracts/speechRoutes.ts';
import { openFerrySite } from '../stand-ins/sites/ferry.ts';
import type { WindowApi } from '../window-contract/api.ts';
import { setUpDesk } from './testing/desk.ts';
import { isIn, signIn, wholeAnswer } from './testing/person.ts';

declare const veskBrell: WindowApi;

const button = (name: string) => ({ role: 'button', name });
const field = { role: 'textbox', name: 'Message' };

test('what a person says in a project takes along files, a folder, a page and a picture, and any length of words', async () => {
  await using desk = await setUpDesk();
  const { core } = desk;
  const ferry = await openFerrySite();
  try {
    await using application = await desk.start({ sites: { 'ferry.example.com': ferry.port } });
    const { page, electron, pageAt } = application;
    await signIn(page, core.people.user);
    const [garden, offers] = ['garden', 'offers'].map(name => join(desk.folder, 'home', name)) as [string, string];
    for (const folder of [garden, offers]) mkdirSync(folder);
    for (const name of ['first.txt', 'second.txt']) writeFileSync(join(offers, name), name);
    const plan = join(desk.folder, 'Plan.pdf');
    writeFileSync(plan, 'A plan');

    await page.click(button('Projects'));
    await electron.answerOpenDialog([garden]);
    await page.click(button('Add a folder…'));
    await page.click('.ProjectsPage .Row-press');
    await page.click('.PageHeader .Button');
    await isIn(page);
    await page.evaluate(() => veskBrell.inAppBrowser.openTab({ url: 'http://ferry.example.com/' }));
    await pageAt('ferry.example.com');
    const add = async (name: string) => {
      await page.click(button('Add'));
      await page.click({ role: 'menuitem', name });
      await page.waitFor(() => document.activeElement?.matches('.Composer textarea'));
    };
    await add('Files…');
    await page.chooseFiles('input[type=file]', [plan]);
    await electron.answerOpenDialog([offers]);
    await add('Folder…');
    await add('Page from the browser');
    await page.evaluate(async () => {
      const clipboardData = new DataTransfer();
      const canvas = new OffscreenCanvas(2_000, 1_500);
      canvas.getContext('2d')!.fillRect(0, 0, 1_000, 1_500);
      const picture = await canvas.convertToBlob();
      clipboardData.items.add(new File([picture], 'image.png', { type: picture.type }));
      const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
      document.querySelector('.Composer textarea')!.dispatchEvent(paste);
    });
    for (const text of ['Plan.pdf', '2 files', 'image.png', 'Island Ferry']) await page.waitForText(text);
    const iconWidth = await page.waitFor(() => document.querySelector<HTMLImageElement>('.FileChip img')?.naturalWidth);
    assert.equal(iconWidth, 88, 'the page never draws the large picture');

    await electron.answerMessageBox('Allow Voice Input');
    await page.click(button('Speak'));
    // What was said is kept until it is text.
    core.steer(speechRoutes.transcribe, { status: 503, times: 1 });
    await page.click(button('Stop recording'));
    await page.click(button('Try again'));
    const said = 'Which ferry leaves after nine?';
    await page.waitFor(text => document.querySelector('textarea')?.value === text, said);
    await page.press('Enter');
    await page.waitForText('and attached 7 files');
    await wholeAnswer(page);
    const sent = () => core.requests(runRoutes.create).map(({ text }) => JSON.parse(text));
    const [{ userText, attachments, runTarget }] = sent();
    assert.deepEqual([userText, attachments.length, runTarget.kind], [said, 7, 'workspace_binding']);

    core.forgetRequests();
    const long = `${'All that is to be done in the garden this year. '.repeat(1_200)}The end.`;
    await electron.fillClipboard({ 'text/plain': long });
    await page.click(field);
    await page.press('Control+v');
    await page.waitFor(length => document.querySelector('textarea')?.value.length === length, long.length);
    await page.press('Enter');
    await wholeAnswer(page);
    const kinds = core.requests(attachmentRoutes.register).map(({ text }) => JSON.parse(text).kind);
    assert.deepEqual(new Set(kinds), new Set(['user_markdown_attachment']));
    await page.evaluate(() => location.reload());
    await page.waitFor(() => document.readyState === 'complete');
    await isIn(page);
    await page.waitFor(() => [...document.querySelectorAll('.Question')].at(-1)?.textContent?.includes('The end.'));

    // What was said for a new chat goes along with it.
    await page.click(button('New chat'));
    // Whoever picks sooner has not seen the menu.
    await electron.answerMenu([2], 500);
    await page.click(button('Speak'));
    core.steer(speechRoutes.transcribe, { status: 503, times: 1 });
    await page.click(button('Stop recording'));
    await page.waitForText('It is still here.');
    await page.type('Good morning', field);
    await page.press('Enter');
    await wholeAnswer(page);
    await page.click(button('Try again'));
    await page.waitFor(text => document.querySelector('textarea')?.value === text, said);
  } finally {
    ferry.close();
  }
});
