import assert from 'node:assert/strict';
import test from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { TestClock } from '../../../shared/testClock.ts';
import type { ChatSendAnswer } from '../../../window-contract/requests/chat.ts';
import { createFakeApi } from '../../testing/fakeApi.ts';
import { fakeDrafts } from '../../testing/fakeDrafts.ts';
import { madeUpConversation } from '../../testing/madeUp.ts';
import { problemOf } from './chatState.ts';
import { createChats } from './chats.ts';
import { createDrafts } from './drafts.ts';
import { createSending, type SendingOptions } from './sending.ts';

function ready(answers: (ChatSendAnswer | Promise<ChatSendAnswer>)[], more: Partial<SendingOptions> = {}) {
  const clock = new TestClock();
  const fake = createFakeApi({ ...fakeDrafts(), 'chat:send': () => answers.shift()! });
  const chats = createChats({ api: fake.api, clock });
  const drafts = createDrafts({ api: fake.api, clock });
  drafts.enter('lena');
  const opened: string[] = [];
  const removed: string[] = [];
  let ids = 0;
  const sending = createSending({
    api: fake.api,
    chats,
    drafts,
    clock,
    makeId: () => `m${++ids}`,
    conversations: {
      create: async () => madeUpConversation('made'),
      touch() {},
      async remove(id) {
        removed.push(id);
        return null;
      },
    },
    onCreated: id => opened.push(id),
    ...more,
  });
  const sent = () =>
    fake.asked.filter(([name]) => name === 'chat:send').map(([, text, id, , options]) => [text, id, options]);
  return {
    removed,
    fake,
    chats,
    drafts,
    sending,
    opened,
    sent,
    shown: (id: string) => chats.of(id).messages.map(one => one.content),
  };
}

test('a refused text keeps its id as long as it stays as it was', async () => {
  const refusal = { success: false, preflightFailed: true, errorCode: 'credit_week_exhausted', quotaRefusal: {} };
  const { chats, drafts, sending, sent, shown } = ready([refusal, refusal, { success: true, runId: 'r' }]);
  await sending.send('c', 'Hello');
  assert.deepEqual([drafts.textOf('c'), shown('c')], ['Hello', []]);
  assert.equal(chats.of('c').problem?.errorCode, 'credit_week_exhausted');
  await sending.send('c', 'Hello');
  await sending.send('c', 'Hello again');
  assert.deepEqual(
    sent().map(([text, , options]) => [text, (options as { clientMessageId: string }).clientMessageId]),
    [
      ['Hello', 'm1'],
      ['Hello', 'm1'],
      ['Hello again', 'm2'],
    ],
  );
  assert.deepEqual([chats.of('c').problem, shown('c')], [null, ['Hello again']]);
});

test('what is being written stays when a button sends its words', async () => {
  const { drafts, sending, sent } = ready([
    { success: true, runId: 'r' },
    { success: false, errorCode: 'core_busy' },
  ]);
  drafts.write('c', 'Half a thou');
  await sending.say('c', 'Plan it');
  assert.deepEqual([sent().length, drafts.textOf('c')], [1, 'Half a thou']);
  await sending.say('c', 'Plan it');
  assert.equal(drafts.textOf('c'), 'Plan it\n\nHalf a thou');
});

test('a new chat goes on in its conversation, with what was written meanwhile', async () => {
  const { promise, resolve } = Promise.withResolvers<ChatSendAnswer>();
  const { chats, drafts, sending, opened, sent, shown } = ready([promise]);
  const done = sending.send(null, 'Hello');
  assert.deepEqual(shown(''), ['Hello'], 'at once');
  drafts.write('', 'Next');
  await new Promise(setImmediate);
  assert.deepEqual([opened, shown(''), shown('made'), drafts.textOf('made')], [['made'], [], ['Hello'], 'Next']);
  resolve({ success: true, runId: 'r' });
  await done;
  assert.deepEqual([sent().length, chats.of('made').isSending], [1, false]);
});

test('a message that was stopped before it left needs no excuse', async () => {
  const { chats, drafts, sending } = ready([{ success: false, errorCode: 'stopped' }]);
  await sending.send('c', ' Hello ');
  assert.deepEqual([drafts.textOf('c'), chats.of('c').problem], [' Hello ', null]);
  await sending.send('c', '  ');
  assert.equal(chats.of('c').isSending, false);
});

test('a message that the last page left on its way is shown, and comes back when it is refused', async () => {
  const { promise, resolve } = Promise.withResolvers<ChatSendAnswer>();
  const { chats, drafts, sending, sent, shown } = ready([promise]);
  chats.change('c', () => ({ isLoaded: true }));
  drafts.write('c', 'Next');
  const done = sending.resume('c', { id: 'old', text: 'Left' });
  await new Promise(setImmediate);
  assert.deepEqual([shown('c'), drafts.textOf('c'), chats.of('c').isSending], [['Left'], 'Next', true]);
  await sending.resume('c', { id: 'old', text: 'Left' });
  resolve({ success: false, errorCode: 'credit_week_exhausted' });
  await done;
  assert.deepEqual([shown('c'), drafts.textOf('c')], [[], 'Left\n\nNext']);
  assert.deepEqual(sent(), [['Left', 'c', { clientMessageId: 'old' }]]);
});

test('a run that the main process has let go of is stopped all the same', async () => {
  const { fake, chats, sending } = ready([]);
  chats.start();
  chats.change('c', () => ({ isLoaded: true }));
  const run = { runId: 'r', pending: true, events: [] } as never;
  fake.emit('runtime:run', { sessionId: 'c', runId: 'r', messageId: 'a', requestId: 'q', run });
  fake.answers['chat:cancel'] = () => ({ success: true, cancelled: 0, results: [] });
  fake.answers['run:cancel'] = () => ({ success: false, error: 'No' });
  await sending.stop('c');
  assert.equal(problemOf(chats.of('c'))?.errorCode, 'not_stopped');
  fake.answers['run:cancel'] = () => ({ success: true });
  await sending.stop('c');
  assert.deepEqual(
    fake.asked.filter(([name]) => name === 'run:cancel').map(([, runId]) => runId),
    ['r', 'r'],
  );
  fake.answers['run:cancel'] = () => ({ success: false, error: 'It has ended' });
  fake.answers['conversation:loadMessages'] = () => {
    const ended = { runId: 'r', pending: false, events: [] } as never;
    fake.emit('runtime:run', { sessionId: 'c', runId: 'r', messageId: 'a', requestId: 'q', run: ended });
    return [];
  };
  await sending.stop('c');
  assert.deepEqual([problemOf(chats.of('c')), chats.of('c').isStopping], [null, false], 'nothing was left to stop');
});

test('a refused first message leaves no conversation behind, and can be sent again from the new chat', async () => {
  const refusal = { success: false, preflightFailed: true, errorCode: 'credit_week_exhausted' };
  const { removed, chats, drafts, sending } = ready([refusal, { success: false, unsettled: true }]);
  await sending.send(null, 'Hello');
  assert.deepEqual([removed, drafts.textOf(''), drafts.textOf('made')], [['made'], 'Hello', '']);
  assert.deepEqual([chats.of('').problem?.errorCode, chats.get().has('made')], ['credit_week_exhausted', false]);
  await sending.send(null, 'Hello');
  assert.deepEqual([removed, drafts.textOf('made')], [['made'], 'Hello'], 'it may have arrived there');
});

test('a message that Core had taken before its run was stopped stands in its chat, and its text in the field', async () => {
  const { fake, removed, chats, drafts, sending, shown } = ready([
    { success: false, errorCode: 'core_unreachable', wasStopped: true },
  ]);
  const stored = { id: 'q', conversationSeq: 1, clientMessageId: 'm1', role: 'user', content: 'Hello', runId: 'r' };
  fake.answers['conversation:loadMessages'] = () => [stored] as never;
  await sending.send(null, 'Hello');
  await turn();
  assert.deepEqual([removed, drafts.textOf('made'), shown('made')[0]], [[], 'Hello', 'Hello']);
  assert.equal(chats.of('made').problem?.wasStopped, true);
});

test('nothing is sent to a chat that was deleted elsewhere, and the text stays', async () => {
  const { chats, drafts, sending, sent, shown } = ready([], { isThere: async () => false });
  await sending.send('c', 'Hello');
  assert.deepEqual([sent(), shown('c'), drafts.textOf('c'), chats.of('c').isSending], [[], [], 'Hello', false]);
});

test('what was about to leave is not sent by who is signed in next', async () => {
  for (const name of ['isThere', 'choose'] as const) {
    const leave = async () => {
      chats.reset();
      drafts.enter('mia');
    };
    const { chats, drafts, sending, sent } = ready([{ success: true, runId: 'r' }], {
      ...(name === 'isThere' && { isThere: () => leave().then(() => true) }),
      ...(name === 'choose' && { choose: () => () => leave().then(() => ({})) }),
    });
    await sending.send('c', 'Of Lena');
    assert.deepEqual([sent(), drafts.textOf('c')], [[], ''], name);
  }
});
