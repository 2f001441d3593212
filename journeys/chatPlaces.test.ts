import assert from 'node:assert/strict';
import { test } from 'node:test';
import { conversationRoutes } from '../core-contracts/conversations/routes.ts';
import { nodeIdOf } from '../stand-ins/core/runner/agentRuns.ts';
import { createTestDesktop } from '../stand-ins/core/testDesktop.ts';
import { setUpDesk } from './testing/desk.ts';
import { signIn } from './testing/person.ts';

test('the chats of another computer are found, what waits in them for it is taken back, and none is missed that is gone', async () => {
  await using desk = await setUpDesk();
  const { core } = desk;
  const { userId } = core.people.user;
  const there = createTestDesktop(core);
  await there.login();
  await there.register();
  const nodeId = nodeIdOf(core.devices.of(userId).at(-1)!.deviceId);
  const chat = core.conversations.of(userId)[30]!;
  const { conversationId } = chat;
  core.conversations.keepOn(conversationId, `device:${nodeId}`);
  core.deviceQueue.add({ conversationId, nodeId, userText: 'Water the plants' });

  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, core.people.user);
  await page.click({ role: 'button', name: 'Where chats are kept' });
  await page.click({ role: 'menuitemcheckbox', name: 'test' });
  await page.waitFor(() => document.querySelectorAll('[data-conversation]').length === 1);
  await page.click('[data-conversation]');
  await page.waitForText('Waits for your other computer: “Water the plants”');
  await page.click('.NowLine button');
  await page.waitFor(() => !document.body.textContent?.includes('Water the plants'));
  assert.equal(core.deviceQueue.waitingIn(conversationId).length, 0);

  await electron.answerMenu('Pin');
  await page.click('.ConversationRow-more');
  await page.waitForText('Pinned');
  // It shows before Core has it.
  const pinning = await core.requestTo(conversationRoutes.metadata, ({ method }) => method === 'PATCH');
  await pinning.end;
  const pinned = core.conversations.get(conversationId, userId);
  assert.deepEqual([pinned?.pinnedAt !== null, pinned?.version], [true, chat.version]);

  await page.click({ role: 'button', name: 'All chats' });
  await page.waitFor(() => document.querySelectorAll('[data-conversation]').length > 50);

  // Somebody deletes it there while it is open here.
  core.conversations.delete(conversationId);
  await page.evaluate(() => location.reload());
  await page.waitForText('This chat was deleted');
});
