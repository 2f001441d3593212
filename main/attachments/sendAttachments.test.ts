// Sends of the whole chat to the local Core over real connections.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { attachmentRoutes } from '../../core-contracts/attachments/routes.ts';
import { runRoutes } from '../../core-contracts/run-stream/routes.ts';
import { TestClock } from '../../shared/testClock.ts';
import type { WindowMessage } from '../../window-contract/requests/chat.ts';
import { startTestChat, type TestChat } from '../chat/testing/testChat.ts';

const long = '# Ein langer Text\n\n'.concat('größer '.repeat(60_000));
const file = (name: string, content = name) => ({
  id: name,
  name,
  size: content.length,
  base64: Buffer.from(content).toString('base64'),
});
const folder = { id: 'dir', type: 'folder', name: 'docs', rootPath: '/home/me/docs', entryCount: 3 };
const send = ({ handlers }: TestChat, text: string, attachments: unknown[], options = {}) =>
  handlers['chat:send'](null, text, 'conversation-1', attachments, options);
const bodies = ({ core }: TestChat, route: Parameters<typeof core.requests>[0]) =>
  core.requests(route).map(({ text }) => JSON.parse(text));

test('a long message with a file and a folder arrives whole, and is shown again as it was sent', async t => {
  const hub = await startTestChat(t);
  hub.core.runs.pace(2_000);
  const { success, attachments = [], runId } = await send(hub, long, [file('notes.txt'), folder]);
  assert.equal(success, true);
  const [asked] = bodies(hub, runRoutes.create);
  assert.equal(asked.attachments.length, 4);
  assert.ok(asked.userText.startsWith('[Long Markdown attached in 3 Core-managed parts.]\n\nLocal folder references'));
  assert.ok(!JSON.stringify(bodies(hub, attachmentRoutes.register).concat(asked)).includes('/home/me'));
  assert.ok(
    hub.log.lines.some(line => /registered its attachments .*attachments=1, registered=4, .*chunks=3/.test(line)),
  );

  await hub.heard('chat:terminal', one => one.runId === runId);
  const open = async () => {
    const messages = (await hub.handlers['conversation:loadMessages'](null, 'conversation-1')) as WindowMessage[];
    return messages.find(({ role }) => role === 'user')!;
  };
  const shown = await open();
  assert.ok(shown.content === long.trim() || shown.content === long);
  const named = (all: unknown) =>
    (all as { name: string; markdownPartIndex?: number }[]).map(({ name, markdownPartIndex }) => [
      name,
      markdownPartIndex,
    ]);
  assert.deepEqual(named(shown['attachments']), named(attachments));
  assert.deepEqual(named(attachments).at(-1), ['docs', undefined]);
  const reads = hub.core.requests(attachmentRoutes.get).length;
  await open();
  assert.deepEqual([reads, hub.core.requests(attachmentRoutes.get).length], [4, 4]);
});

test('a part that Core refuses ends the send, and what went before is taken back', async t => {
  const hub = await startTestChat(t);
  const body = { ok: false, error: { code: 'assistant_attachment_too_large', message: 'Too large.' } };
  hub.core.steer(attachmentRoutes.register, { status: 413, body, when: ({ text }) => text.includes('part-02-of-03') });
  const { success, error, markdownChunk, attachment } = await send(hub, long, [file('notes.txt')]);
  assert.deepEqual([success, error, attachment], [false, 'Too large.', undefined]);
  assert.deepEqual(markdownChunk, { code: 'assistant_attachment_too_large', chunks: 3 });
  assert.equal(hub.core.requests(runRoutes.create).length, 0);
  await hub.core.requestTo(attachmentRoutes.delete, () => hub.core.requests(attachmentRoutes.delete).length === 2);
  assert.ok(!hub.log.lines.some(line => line.includes('notes')));
});

test('what is wrong with files is said before any of them goes', async t => {
  const hub = await startTestChat(t);
  const { errorCode, issues } = await send(hub, 'Hi', [file('a.txt'), file('b.txt', ''), 'nonsense']);
  assert.equal(errorCode, 'assistant_attachment_invalid');
  assert.deepEqual(issues, [
    { id: 'b.txt', name: 'b.txt', code: 'empty' },
    { id: 'attachment-2', name: '', code: 'empty' },
  ]);
  assert.equal(hub.core.requests(attachmentRoutes.register).length, 0);
});

test('documents of a strictly local conversation never leave this computer, its long texts do', async t => {
  const hub = await startTestChat(t);
  const facts = { attachmentParsing: 'not_sent', contentToCloudModel: 'no', notice: null };
  const dataHandling = {
    ...facts,
    conversationId: 'conversation-1',
    dataPolicyId: 'strict_local',
    policySource: 'bound_folder',
  };
  hub.core.steer(attachmentRoutes.dataHandling, { body: { ok: true, dataHandling } });
  hub.core.steer(attachmentRoutes.dataHandling, { status: 503, times: 1 });
  assert.equal((await send(hub, 'Hi', [file('a.txt')])).errorCode, 'core_unreachable', 'nobody knows yet');
  hub.core.forgetRequests();
  const { errorCode } = await send(hub, long, [file('a.txt')]);
  assert.equal(errorCode, 'assistant_attachment_upload_refused_strict_local');
  assert.equal(hub.core.requests(attachmentRoutes.register).length, 0);
  assert.equal((await send(hub, long, [])).success, true);
  assert.equal(hub.core.requests(attachmentRoutes.dataHandling).length, 1);
});

test('a file goes along on a slow line, too', async t => {
  const clock = new TestClock();
  const hub = await startTestChat(t, { clock });
  const { dataHandling } = attachmentRoutes;
  const answers = Promise.withResolvers<void>();
  hub.core.steer(dataHandling, { until: answers.promise, times: 1 });
  const sent = send(hub, 'Hi', [file('a.txt')]);
  await hub.core.requestTo(dataHandling);
  await clock.advance(15_000);
  answers.resolve();
  assert.equal((await clock.runUntil(sent)).success, true);
});

test('a message that is sent again with another file brings that one', async t => {
  const hub = await startTestChat(t);
  const options = { clientMessageId: 'm' };
  const refused = { ok: false, error: { code: 'quota_exhausted', message: 'No.' } };
  hub.core.steer(runRoutes.create, { status: 402, body: refused, times: 1 });
  assert.equal((await send(hub, 'Hi', [file('first.txt')], options)).preflightFailed, true);
  const { success, attachments } = await send(hub, 'Hi', [file('second.txt')], options);
  assert.deepEqual([success, (attachments as { name: string }[]).map(({ name }) => name)], [true, ['second.txt']]);
});
