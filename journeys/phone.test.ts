import assert from 'node:assert/strict';
import { test } from 'node:test';
import { conversationRoutes } from '../core-contracts/conversations/routes.ts';
import { runRoutes } from '../core-contracts/run-stream/routes.ts';
import { nodeIdOf } from '../stand-ins/core/runner/agentRuns.ts';
import type { WindowApi } from '../window-contract/api.ts';
import { setUpDesk } from './testing/desk.ts';
import type { Page } from './testing/page.ts';
import { decide, isIn, say, signIn, wholeAnswer } from './testing/person.ts';

declare const veskBrell: WindowApi;

const questionsIn = (page: Page) =>
  page.evaluate(() => [...document.querySelectorAll('article.Question')].map(one => one.textContent ?? ''));
const count = (page: Page, wanted: number) =>
  page.waitFor(many => document.querySelectorAll('article.Question').length === many, wanted);

test('what is written on the phone runs on this computer, once, also after a kill and with a Core that is late', async () => {
  await using desk = await setUpDesk();
  const { core } = desk;
  const { userId } = core.people.user;
  const before = await desk.start();
  const { page } = before;
  await signIn(page, core.people.user);
  await say(page, 'Hello');
  await wholeAnswer(page);
  const [conversation] = core.conversations.of(userId);
  const { conversationId } = conversation!;
  const write = (userText: string) =>
    core.deviceQueue.add({ conversationId, nodeId: nodeIdOf(core.devices.of(userId)[0]!.deviceId), userText });

  // In sight it comes as if it were written here.
  write('From the train');
  await count(page, 2);
  await wholeAnswer(page);
  assert.match((await questionsIn(page)).at(-1) ?? '', /From the train/);

  // Core takes its time with the claim.
  core.steer(conversationRoutes.deviceQueueClaim, { delayMs: 3_000, times: 1 });
  write('With a late Core');
  await count(page, 3);
  await wholeAnswer(page);

  core.steer(runRoutes.create, { until: new Promise(() => {}), times: 1 });
  write('Just before the crash');
  await core.requestTo(runRoutes.create, ({ text }) => text.includes('Just before the crash'));
  before.kill();
  await before.ended;

  await using after = await desk.start();
  await isIn(after.page);
  await after.page.waitForText('Just before the crash');
  await wholeAnswer(after.page);
  const runs = core.requests(runRoutes.create).filter(({ text }) => text.includes('Just before'));
  assert.equal(new Set(runs.map(({ text }) => JSON.parse(text).runId)).size, 1);
  const { messages } = core.conversations.history(conversationId);
  assert.deepEqual(
    messages.filter(({ role }) => role === 'user').map(({ content }) => content),
    ['Hello', 'From the train', 'With a late Core', 'Just before the crash'],
  );

  // Where nothing may be started from elsewhere it waits in sight, also before a page that loads later.
  await after.page.waitFor(async () => (await veskBrell.localRunner.getStatus()).lifecycle === 'running');
  await after.page.evaluate(() => veskBrell.localRunner.setRemoteSettings({ allowRemoteTaskStart: false }));
  write('Not by itself');
  await after.page.waitForText('Not by itself');
  await after.page.evaluate(() => location.reload());
  await decide(after.page, 'Send here');
  await after.page.waitFor(() =>
    [...document.querySelectorAll('article.Question')].at(-1)?.textContent?.includes('Not by itself'),
  );
});

test('a picture from the phone comes back with its message, and goes along when that is sent again', async () => {
  await using desk = await setUpDesk();
  const { core } = desk;
  await using application = await desk.start();
  const { page } = application;
  await signIn(page, core.people.user);
  await say(page, 'Hello');
  await wholeAnswer(page);
  const { userId } = core.people.user;
  const { conversationId } = core.conversations.of(userId)[0]!;
  const nodeId = nodeIdOf(core.devices.of(userId)[0]!.deviceId);
  const attachmentId = `assistant_attachment_${'a'.repeat(32)}`;
  const picture = { attachmentId, fileName: 'harbour.png', mimeType: 'image/png', contentHash: 'b'.repeat(64) };
  core.steer(conversationRoutes.deviceQueueClaim, { lose: 'cut', times: 1 });
  core.deviceQueue.add({ conversationId, nodeId, userText: 'What is this?', attachments: [picture] });
  await page.waitFor(() => document.querySelector('textarea')?.value === 'What is this?');
  await page.waitFor(() => document.querySelector('.FileChip')?.textContent?.includes('harbour.png'));
  core.forgetRequests();
  await page.click({ role: 'textbox', name: 'Message' });
  await page.press('Enter');
  assert.match((await core.requestTo(runRoutes.create)).text, new RegExp(attachmentId));
});
