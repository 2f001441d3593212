import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { attachmentRoutes } from '../core-contracts/attachments/routes.ts';
import { setUpDesk } from './testing/desk.ts';
import type { Page } from './testing/page.ts';
import { isIn, say, signIn, wholeAnswer } from './testing/person.ts';

const MB = 1024 * 1024;
const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAIAAAACCAIAAAD91JpzAAAAFklEQVR4nGNk+M/AwMDAxAADDAwMDAAAD/4BA/uQNqUAAAAASUVORK5CYII=',
  'base64',
);

async function add(page: Page, files: string[]) {
  await page.click({ role: 'button', name: 'Add' });
  await page.click({ role: 'menuitem', name: 'Files…' });
  await page.chooseFiles('input[type=file]', files);
}

test('files go along with a message, and are found in the conversation again', async () => {
  await using desk = await setUpDesk();
  const folder = join(desk.folder, 'mine');
  mkdirSync(folder);
  const file = (name: string, bytes: Uint8Array | string) => {
    writeFileSync(join(folder, name), bytes);
    return join(folder, name);
  };
  const report = randomBytes(6 * MB);
  const files = [
    file('Kitchen.png', PICTURE),
    file('Report.pdf', report),
    file('notes', 'Where the plants stand'),
    file('nothing.txt', ''),
    file('engine.obj', randomBytes(100)),
  ];
  await using application = await desk.start();
  const { page } = application;
  await signIn(page, desk.core.people.user);
  await add(page, files);
  await page.waitForText('The file is empty');
  await page.waitForText('This kind of file can’t be added');
  await say(page, 'What are these?');
  await wholeAnswer(page);
  assert.equal(desk.core.requests(attachmentRoutes.uploadContent).length, 1, 'only the large one by itself');
  assert.equal(desk.core.requests(attachmentRoutes.register).length, 2);

  await page.evaluate(() => location.reload());
  await page.waitFor(() => document.readyState === 'complete');
  await isIn(page);
  await page.waitForText('Report.pdf');
  await page.click({ role: 'button', name: 'Download “Report.pdf”' });
  await page.click({ role: 'button', name: 'Show in folder' });
  const [shown] = await application.electron.calls('shell.showItemInFolder');
  assert.ok(report.equals(readFileSync(String(shown?.args[0]))));
});
