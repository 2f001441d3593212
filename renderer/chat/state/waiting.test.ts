import assert from 'node:assert/strict';
import test from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { TestClock } from '../../../shared/testClock.ts';
import type { ChatSendAnswer } from '../../../window-contract/requests/chat.ts';
import type { Refusal } from '../../state/bridge.ts';
import type { Conversation } from '../../state/conversations.ts';
import { createFakeApi } from '../../testing/fakeApi.ts';
import { fakeDrafts } from '../../testing/fakeDrafts.ts';
import { madeUpConversation } from '../../testing/madeUp.ts';
import { createChats } from './chats.ts';
import { createDrafts } from './drafts.ts';
import { createSending } from './sending.ts';
import { createWaiting } from './waiting.ts';

function ready() {
  const clock = new TestClock();
  const sends: { text: string; chat: string; answer(answer: ChatSendAnswer): void }[] = [];
  const made: ((answer: Conversation | Refusal) => void)[] = [];
  const added: { text: string; answer(isTaken: boolean): void }[] = [];
  const fake = createFakeApi({
    ...fakeDrafts(),
    'chat:send': (text, chat) => new Promise(answer => void sends.push({ text, chat: chat ?? '', answer })),
  });
  const chats = createChats({ api: fake.api, clock });
  chats.start();
  const drafts = createDrafts({ api: fake.api, clock });
  drafts.enter('lena');
  const opened: string[] = [];
  const place = { at: 0 };
  const sending = createSending({
    api: fake.api,
    chats,
    drafts,
    clock,
    conversations: {
      create: () => new Promise(answer => void made.push(answer)),
      touch() {},
      remove: async () => null,
    },
    markPlace() {
      const { at } = place;
      return () => at === place.at;
    },
    onCreated: id => opened.push(id),
  });
  const files = { going: false };
  const waiting = createWaiting({
    chats,
    drafts,
    sending,
    clock,
    add: (_, { text }) => new Promise(answer => void added.push({ text, answer })),
    along: { isThere: () => files.going, waits: () => files.going, stops: () => false, subscribe() {} },
  });
  waiting.start();
  return {
    sends,
    made,
    added,
    opened,
    place,
    files,
    chats,
    drafts,
    sending,
    waiting,
    /** Types it, and presses Enter. */
    enter(chat: string, text: string) {
      drafts.write(chat, drafts.textOf(chat) + text);
      waiting.send(chat);
    },
    run(chat: string, pending: boolean, turnLive?: object) {
      const run = { runId: 'r', pending, events: [] } as never;
      fake.emit('runtime:run', { sessionId: chat, runId: 'r', messageId: 'a', requestId: 'q', run });
      if (turnLive) fake.emit('chat:turnLive', { sessionId: chat, runId: 'r', ...turnLive } as never);
    },
    async moment() {
      await turn();
      await clock.advance(300);
      await turn();
    },
    sent: () => sends.map(({ text, chat }) => [text, chat]),
  };
}

test('what follows the first message of a new chat goes where that went, in its order', async () => {
  const { enter, made, sends, sent, added, drafts, run, moment, place, opened } = ready();
  enter('', 'First');
  enter('', 'Second');
  enter('', 'Third');
  drafts.write('', 'Half a');
  place.at++;
  made[0]!(madeUpConversation('c'));
  await moment();
  assert.deepEqual([sent(), opened, drafts.textOf('c')], [[['First', 'c']], [], 'Half a']);
  sends[0]!.answer({ success: true, runId: 'r' });
  await turn();
  run('c', true);
  added[0]!.answer(true);
  await turn();
  assert.deepEqual(
    added.map(one => one.text),
    ['Second', 'Third'],
  );
  run('c', false);
  added[1]!.answer(false);
  await moment();
  assert.deepEqual([sent().length, drafts.textOf('c')], [1, 'Third\n\nHalf a'], 'nothing goes that is half written');
});

test('an addition leaves the field at once, and waits there for the end of the answer when it is refused', async () => {
  const { enter, added, sent, drafts, chats, run, moment } = ready();
  chats.change('c', () => ({ isLoaded: true }));
  run('c', true);
  enter('c', 'And this');
  assert.equal(drafts.textOf('c'), '');
  added[0]!.answer(false);
  await moment();
  assert.deepEqual([drafts.textOf('c'), sent()], ['And this', []]);
  run('c', false);
  await moment();
  assert.deepEqual([drafts.textOf('c'), sent()], ['', [['And this', 'c']]]);
});

test('what waits comes back when what it follows fails, when the answer is stopped, and when it asks something', async () => {
  const failed = ready();
  failed.enter('c', 'First');
  failed.enter('c', 'Second');
  failed.drafts.write('c', 'Half a');
  await turn();
  failed.sends[0]!.answer({ success: false, errorCode: 'core_unreachable' });
  await failed.moment();
  assert.deepEqual([failed.drafts.textOf('c'), failed.sent().length], ['First\n\nSecond\n\nHalf a', 1]);

  for (const cause of ['stopped', 'asks'] as const) {
    const { enter, sends, drafts, chats, run, sent, moment } = ready();
    enter('c', 'First');
    enter('c', 'Second');
    if (cause === 'stopped') chats.change('c', () => ({ isStopping: true }));
    run('c', true, { waitingUser: { question: 'How many?' } });
    await turn();
    sends[0]!.answer({ success: true, runId: 'r' });
    await moment();
    assert.deepEqual([drafts.textOf('c'), sent().length], ['Second', 1], cause);
  }
});

test('a message with files waits in its own chat, and is no message any more once somebody writes on', async () => {
  const { enter, files, chats, drafts, sent, moment } = ready();
  files.going = true;
  enter('a', 'With a file');
  enter('b', 'With another');
  drafts.write('b', 'With another, and');
  files.going = false;
  chats.change('other', () => ({}));
  await moment();
  assert.deepEqual([sent(), drafts.textOf('b')], [[['With a file', 'a']], 'With another, and']);
});

test('another new chat can be begun before the first has its conversation, and each keeps its words', async () => {
  const { enter, made, sent, drafts, chats, sending, moment } = ready();
  enter('', 'One');
  drafts.write('', 'and more of it');
  sending.setAside();
  assert.deepEqual([drafts.textOf(''), chats.of('').messages], ['', []]);
  enter('', 'Two');
  sending.setAside();
  drafts.write('', 'Three');
  made[1]!(madeUpConversation('two'));
  await moment();
  made[0]!({ success: false, code: 'core_unreachable' });
  await moment();
  assert.deepEqual([sent(), drafts.textOf('')], [[['Two', 'two']], 'One\n\nand more of it\n\nThree']);
  assert.equal(chats.of('').problem?.errorCode, 'core_unreachable');
});

test('a message of whoever was here before takes nothing from the one that is written now', async () => {
  const { enter, made, sent, drafts, chats, moment } = ready();
  enter('', 'Of Lena');
  chats.reset();
  drafts.enter('bo');
  enter('', 'Of Bo');
  made[0]!({ success: false });
  await moment();
  assert.equal(chats.of('').problem, null);
  made[1]!(madeUpConversation('c'));
  await moment();
  assert.deepEqual(sent(), [['Of Bo', 'c']]);
});
