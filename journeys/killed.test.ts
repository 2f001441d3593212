import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { conversationRoutes } from '../core-contracts/conversations/routes.ts';
import { runRoutes } from '../core-contracts/run-stream/routes.ts';
import { until } from '../shared/testing/until.ts';
import { setUpDesk } from './testing/desk.ts';
import type { Page } from './testing/page.ts';
import { addFiles, isIn, openConversation, say, signIn, wholeAnswer } from './testing/person.ts';

const typed = 'A thought that took me a while';
const skillName = { role: 'textbox', name: 'Name' };
const memory = { role: 'textbox', name: 'What to remember' };

async function newSkill(page: Page) {
  await page.click('nav button[aria-haspopup="menu"]');
  await page.click({ role: 'menuitem', name: 'Settings' });
  await page.click({ role: 'button', name: 'Connectors and skills 2 waiting for you' });
  await page.click({ role: 'button', name: 'New skill' });
}

async function newMemory(page: Page) {
  await page.click({ role: 'button', name: 'Knowledge' });
  await page.click({ role: 'button', name: 'Add a memory' });
}
const memoryText = (page: Page) =>
  page.evaluate(() => document.querySelector<HTMLTextAreaElement>('.Knowledge-form textarea')?.value);

test('what was typed two seconds before a crash is still there, and a message on its way arrives', async () => {
  await using desk = await setUpDesk();
  const { core } = desk;
  const before = await desk.start();
  await signIn(before.page, core.people.user);
  await say(before.page, 'First');
  await wholeAnswer(before.page);
  core.steer(runRoutes.create, { until: new Promise(() => {}), times: 1 });
  await say(before.page, 'Second');
  await core.requestTo(runRoutes.create, ({ text }) => text.includes('Second'));
  await before.page.type(typed);
  await newSkill(before.page);
  await before.page.type('Half a skill', skillName);
  await before.page.click({ role: 'button', name: 'Back to the chat' });
  await newMemory(before.page);
  await before.page.type('Half a memory', memory);
  await new Promise(resolve => setTimeout(resolve, 2_000));
  before.kill();
  await before.ended;

  await using after = await desk.start();
  const { page } = after;
  await page.click({ role: 'button', name: 'New chat' });
  await isIn(page);
  await openConversation(page, 'First');
  await page.waitForText('Second');
  assert.ok((await wholeAnswer(page)).length > 0);
  assert.equal(await page.evaluate(() => document.querySelector('textarea')?.value), typed);
  const questions = await page.evaluate(() => document.querySelectorAll('article.Question').length);
  assert.equal(questions, 2);
  await newSkill(page);
  await page.waitFor(() => [...document.querySelectorAll('input')].some(({ value }) => value === 'Half a skill'));
  await page.click({ role: 'button', name: 'Back to the chat' });
  await newMemory(page);
  await page.click(memory);
  assert.equal(await memoryText(page), 'Half a memory');
  await page.click({ role: 'button', name: 'Cancel' });
  await page.click({ role: 'button', name: 'Add a memory' });
  await page.click(memory);
  assert.equal(await memoryText(page), '');
});

test('what was sent in a new chat is there after a crash within a second, with its file and what it may do', async () => {
  await using desk = await setUpDesk();
  const { core } = desk;
  const before = await desk.start();
  await signIn(before.page, core.people.user);
  await before.page.click('.ModelMenu-trigger');
  await before.page.click({ role: 'menuitemradio', name: 'Only plan' });
  const file = join(desk.folder, 'Notes.txt');
  writeFileSync(file, 'Boxes, van, keys');
  await addFiles(before.page, [file]);
  await before.page.waitForText('Notes.txt');
  core.steer(conversationRoutes.create, { until: new Promise(() => {}), times: 1 });
  await before.page.type('Plan my move', { role: 'textbox', name: 'Message' });
  await before.page.press('Enter');
  await new Promise(resolve => setTimeout(resolve, 500));
  before.kill();
  await before.ended;

  await using after = await desk.start();
  const { page } = after;
  await page.waitFor(() => document.querySelector('textarea')?.value === 'Plan my move');
  await page.waitForText('Add it again');
  await page.waitForText('· Only plan');
});

test('a message that was on its way at a crash arrives before the next one, though the service refuses for a while', async () => {
  await using desk = await setUpDesk();
  const { core } = desk;
  const before = await desk.start();
  await signIn(before.page, core.people.user);
  await say(before.page, 'First');
  await wholeAnswer(before.page);
  core.steer(runRoutes.create, { until: new Promise(() => {}), times: 1 });
  await say(before.page, 'Second');
  await core.requestTo(runRoutes.create, ({ text }) => text.includes('Second'));
  before.kill();
  await before.ended;

  const undo = core.steerAll({ status: 503, when: ({ path }) => /\/api\/(?:chat\/runs|conversations\/.)/.test(path) });
  await using after = await desk.start();
  const { page } = after;
  await isIn(page);
  await say(page, 'Third');
  await page.waitForText('Third');
  await new Promise(resolve => setTimeout(resolve, 4_000));
  undo();
  const said = () =>
    core.conversations
      .of(core.people.user.userId)
      .flatMap(({ conversationId }) => core.conversations.history(conversationId).messages)
      .flatMap(({ role, content }) => (role === 'user' && /^(?:First|Second|Third)$/.test(content) ? [content] : []));
  await until('Each message, once', () => said().length === 3);
  assert.deepEqual(said(), ['First', 'Second', 'Third']);
});
