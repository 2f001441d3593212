import assert from 'node:assert/strict';
import { test } from 'node:test';
import { conversationRoutes } from '../../core-contracts/conversations/routes.ts';
import { runRoutes } from '../../core-contracts/run-stream/routes.ts';
import type { WindowMessage } from '../../window-contract/requests/chat.ts';
import { followingLoss } from '../shared/platform/lostAnswers.ts';
import { startTestChat } from './testing/testChat.ts';

const bodyOf = ({ text }: { text: string }) => JSON.parse(text);

test('a conversation is made, renamed, pinned, found and deleted', async t => {
  const { core, chat, handlers, on, account } = await startTestChat(t);
  const made = await handlers['conversation:create'](null, '  ', '');
  const [asked] = core.requests(conversationRoutes.create).map(bodyOf);
  assert.match(made.id, /^conversation-/);
  assert.deepEqual(asked, { conversationId: made.id, idempotencyKey: `create-${made.id}`, projectId: null });

  const changes = { title: 'Plans', expectedVersion: 99 };
  const { session } = await handlers['conversation:updateMetadata'](null, made.id, changes);
  assert.deepEqual([session.label, on('conversation:metadata')], ['Plans', [{ session }]]);
  await handlers['conversation:updateMetadata'](null, made.id, { pinned: true });
  const listed = await handlers['conversation:list']();
  assert.deepEqual([listed[0]?.id, listed[0]?.pinned, listed.length], [made.id, true, 100]);
  assert.deepEqual(
    listed,
    listed.toSorted((a, b) => b.updatedAt - a.updatedAt),
  );
  assert.equal((await handlers['conversation:get'](null, made.id))?.label, 'Plans');

  const deleted: string[] = [];
  chat.onConversationDeleted(() => {
    throw new Error('broken');
  });
  chat.onConversationDeleted(id => deleted.push(id));
  // What Core no longer has is deleted, too.
  for (let times = 0; times < 2; times++) await handlers['conversation:delete'](null, made.id);
  assert.deepEqual([deleted, await handlers['conversation:get'](null, made.id)], [[made.id, made.id], null]);

  account.token = '';
  assert.deepEqual([await handlers['conversation:list'](), await handlers['conversation:get'](null, 'c')], [[], null]);
  await assert.rejects(
    async () => handlers['conversation:create'](null, null, null),
    /^Error: Sign in before starting/,
  );
});

test('a conversation whose making was not answered is the same one for who asks with the same key', async t => {
  const { core, handlers } = await startTestChat(t);
  const create = async (key: string) => handlers['conversation:create'](null, 'Trip', null, key);
  const ids = () => new Set(core.requests(conversationRoutes.create).map(one => bodyOf(one).conversationId));
  core.steer(conversationRoutes.create, { lose: 'cut', times: 3 });
  const first = await create('one').catch(() => null);
  // Somebody begins another one meanwhile, with the same name.
  const other = await create('two');
  const made = await create('one');
  assert.deepEqual([first, made.id, other.id], [null, 'conversation-one', 'conversation-two']);
  assert.deepEqual([...ids()], [made.id, other.id]);
  const listed = await handlers['conversation:list']();
  assert.equal(listed.filter(({ label }) => label === 'Trip').length, 2);
});

test('a version that does not read stops the change, and a conflict is told', async t => {
  const { core, handlers } = await startTestChat(t);
  const { id } = await handlers['conversation:create'](null, 'x', null);
  const rename = async () => handlers['conversation:updateMetadata'](null, id, { title: 'y' });
  for (const version of [-1, 1.5, undefined]) {
    core.steer(conversationRoutes.metadata, { body: { ok: true, conversation: { version } }, times: 1 });
    await assert.rejects(rename, /^Error: VeskBrell metadata version is unavailable\.$/);
  }
  assert.ok(core.requests(conversationRoutes.metadata).every(({ method }) => method === 'GET'));
  core.steer(conversationRoutes.metadata, { body: { ok: true, conversation: { version: 9 } }, times: 1 });
  await assert.rejects(rename, /^Error: The conversation has changed\.$/);
  core.steer(conversationRoutes.metadata, { body: { ok: true }, times: 1, when: ({ method }) => method === 'PATCH' });
  const unread = followingLoss(rename);
  await assert.rejects(unread.answer);
  assert.ok(unread.isLost(), 'it may have its name');
});

test('an answer that does not read says neither that there are no conversations, nor that one is deleted', async t => {
  const { core, handlers } = await startTestChat(t);
  for (const conversations of [{}, [{ id: { new: 1 } }]]) {
    core.steer(conversationRoutes.list, { body: { ok: true, conversations }, times: 1 });
    await assert.rejects(async () => handlers['conversation:list'](), /did not return conversation/);
  }
  core.steer(conversationRoutes.metadata, { body: { ok: true }, times: 1 });
  await assert.rejects(async () => handlers['conversation:get'](null, 'c'), /did not return conversation/);
});

test('a long conversation opens with its newest messages, and goes back page by page to its first', async t => {
  const { core, handlers, on } = await startTestChat(t);
  const all = await handlers['conversation:list']();
  const { id, messageCount } = all.reduce((longest, one) => (one.messageCount > longest.messageCount ? one : longest));
  assert.ok(messageCount > 150);
  let messages: WindowMessage[] = await handlers['conversation:loadMessages'](null, id);
  assert.equal(messages.length, 50);
  const [first] = messages;
  assert.deepEqual([first?.sessionId, first?.status, first?.timestamp], [id, 'complete', Date.parse(first!.createdAt)]);
  for (let more = true; more; ) {
    const older = await handlers['conversation:loadOlderMessages'](null, id);
    assert.deepEqual(older.messages.slice(-messages.length), messages);
    ({ messages, hasMoreMessages: more } = older);
  }
  assert.equal(messages.length, messageCount);
  assert.deepEqual(on('conversation:history').at(-1), {
    sessionId: id,
    hasMoreMessages: false,
    beforeConversationSeq: null,
  });
  const { length } = core.requests();
  assert.equal((await handlers['conversation:loadOlderMessages'](null, id)).messages.length, messageCount);
  assert.equal(core.requests().length, length);
});

test('runs that go on are told and followed again when their conversation is opened', async t => {
  const { core, handlers, on, heard, told, log } = await startTestChat(t);
  core.runs.pace(0);
  const ids: string[] = [];
  for (const text of ['One', 'Two']) {
    const { runId = '' } = await handlers['chat:send'](null, text, 'c', [], {});
    ids.push(runId);
    await core.requestTo(runRoutes.stream, ({ path }) => path.includes(runId));
    core.runs.play(runId, 12);
    await heard('chat:textSegments', one => one.runId === runId);
  }
  // A page that opens anew knows nothing: it gets what was written so far, whole.
  told.length = 0;
  const [messages] = await Promise.all([
    handlers['conversation:loadMessages'](null, 'c'),
    handlers['conversation:loadMessages'](null, 'c'),
  ]);
  assert.deepEqual(
    messages.map(({ role, content }) => [role, content]),
    [
      ['user', 'One'],
      ['user', 'Two'],
    ],
  );
  assert.deepEqual(new Set(on('runtime:run').map(({ runId }) => runId)), new Set(ids));
  for (const runId of ids) {
    const [whole] = on('chat:textSegments').find(one => one.runId === runId)?.segments ?? [];
    assert.ok(whole?.text && !('offset' in whole));
    assert.equal(core.requests(runRoutes.stream).filter(({ path }) => path.includes(runId)).length, 1, runId);
    core.runs.play(runId);
    assert.equal((await heard('chat:terminal', one => one.runId === runId)).status, 'succeeded', runId);
  }
  assert.ok(log.lines.some(line => line.includes('resume stream reused')));
});

test('a page that contradicts what is held changes nothing, and a stream that Core refuses leaves the history', async t => {
  const { core, chat, handlers, heard, on, log } = await startTestChat(t);
  core.runs.pace(0);
  core.steer(runRoutes.stream, { status: 403, body: { ok: false, error: { code: 'no_stream' } } });
  const { runId = '' } = await handlers['chat:send'](null, 'Hello', 'c', [], {});
  const lost = await heard('chat:error');
  assert.deepEqual([lost.runId, lost.code, lost.lost, lost.reconnecting], [runId, 'no_stream', true, false]);
  assert.equal((await handlers['conversation:loadMessages'](null, 'c')).length, 1);
  const before = chat.held.find('c')?.state;
  core.steer(conversationRoutes.hydrate, { body: { ok: true, conversationId: 'other' }, times: 1 });
  await assert.rejects(async () => handlers['conversation:loadMessages'](null, 'c'));
  assert.equal(chat.held.find('c')?.state, before);
  // The history does not wait for the streams that it picks up.
  await t.waitFor(() => assert.ok(log.lines.some(line => line.startsWith('warn: Assistant Run reconnect paused:'))));
  // It ends while nobody follows it, and a page that still shows it at work hears of that.
  core.runs.play(runId);
  await handlers['conversation:loadMessages'](null, 'c');
  assert.equal(on('runtime:run').at(-1)?.run.pending, false);
});
