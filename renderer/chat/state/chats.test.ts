import assert from 'node:assert/strict';
import test from 'node:test';
import { settle, TestClock } from '../../../shared/testClock.ts';
import type { EventPayloads } from '../../../window-contract/eventPayloads.ts';
import type { WindowMessage } from '../../../window-contract/requests/chat.ts';
import { createFakeApi, type FakeAnswers } from '../../testing/fakeApi.ts';
import { questionOf, runningIn } from './chatState.ts';
import { createChats } from './chats.ts';
import { liveReply } from './liveRun.ts';

const AT = '2026-01-01T10:00:00.000Z';
type Run = EventPayloads['runtime:run']['run'];

const run = (more: Partial<Run> = {}): Run => ({
  runId: 'r',
  conversationId: 'c',
  clientMessageId: 'q',
  assistantMessageId: 'a',
  status: 'executing',
  createdAt: AT,
  updatedAt: AT,
  lastSnapshotSeq: 0,
  lastSnapshotStatus: null,
  lastSnapshotTerminalEventType: null,
  lastSnapshotTerminalEventAt: null,
  lastContiguousSeq: 0,
  reconnectAfterSeq: 0,
  replayNeededAfterSeq: null,
  pending: true,
  terminalEventType: null,
  terminalEventAt: null,
  events: [],
  ...more,
});
const message = (messageId: string, more: object = {}) =>
  ({
    messageId,
    id: messageId,
    sessionId: 'c',
    role: 'user',
    content: messageId,
    runId: 'r',
    status: 'complete',
    createdAt: AT,
    timestamp: Date.parse(AT),
    ...more,
  }) as unknown as WindowMessage;
const question = message('q', { conversationSeq: 1 });

async function opened(answers: FakeAnswers = {}) {
  const clock = new TestClock();
  const fake = createFakeApi({ 'conversation:loadMessages': () => [question], ...answers });
  const chats = createChats({ api: fake.api, clock });
  chats.start();
  chats.open('c');
  await settle();
  const tellRun = (more?: Partial<Run>) =>
    fake.emit('runtime:run', { sessionId: 'c', runId: 'r', messageId: 'a', requestId: 'q', run: run(more) });
  const write = (text: string, offset: number) => {
    const segment = { segmentSeq: 1, kind: 'answer' as const, afterSeq: 1, startedAt: AT, endedAt: null };
    const segments = [{ ...segment, contentBytes: null, text, offset }];
    fake.emit('chat:textSegments', { sessionId: 'c', runId: 'r', segments });
  };
  const contents = () => chats.of('c').messages.map(({ role, content }) => `${role}: ${content}`);
  return {
    clock,
    fake,
    chats,
    tellRun,
    write,
    contents,
    loads: () => fake.asked.filter(([name]) => name.endsWith('loadMessages')).length,
  };
}

test('a reply has its place before its first word, and keeps it when Core has stored it', async () => {
  const { fake, chats, tellRun, write, contents } = await opened();
  tellRun();
  assert.deepEqual(contents(), ['user: q', 'assistant: ']);
  assert.ok(runningIn(chats.of('c')));
  const { messages } = chats.of('c');
  write('Hel', 0);
  write('lo', 3);
  write('Hello', 0);
  assert.equal(liveReply(runningIn(chats.of('c'))!), 'Hello');
  assert.equal(chats.of('c').messages, messages, 'words change no list');

  const [, before] = messages;
  fake.emit('chat:complete', {
    sessionId: 'c',
    runId: 'r',
    message: message('a', { role: 'assistant', content: 'Hello!' }),
  });
  tellRun({ pending: false, status: 'succeeded' });
  assert.deepEqual(contents(), ['user: q', 'assistant: Hello!']);
  assert.equal(chats.of('c').messages[1]?.id, before?.id);
  assert.equal(runningIn(chats.of('c')), null);
});

test('what a stopped answer had written is read again after a restart', async () => {
  const stopped = run({ pending: false, status: 'cancelled' });
  const segment = { segmentSeq: 1, kind: 'answer', afterSeq: 1, startedAt: AT, endedAt: null, content: 'Half an' };
  const payload = { ok: true, runId: 'r', terminal: true, segments: [segment] };
  let isDown = true;
  const { clock, chats, contents } = await opened({
    'conversation:loadMessages': () => [message('q', { conversationSeq: 1, durableRun: stopped })],
    'run:listEvents': () => ({ success: true, events: [] }),
    'run:textSegmentsRead': () => (isDown ? { success: false, status: 503 } : { success: true, payload }),
  });
  assert.deepEqual(contents(), ['user: q', 'assistant: ']);
  const read = chats.readRun('c', 'r');
  await settle();
  isDown = false;
  await clock.advance(2_000);
  await read;
  assert.equal(liveReply(chats.of('c').runs.get('r')!), 'Half an');
});

test('what a run is at is asked for after a restart, and while its subtasks go on behind the reply', async () => {
  const line = (state: string, rev: number) => ({
    runId: 'r',
    state,
    rev,
    text: { zh: state, en: state },
    fallbackText: state,
  });
  const lines = [line('running', 0), line('running', 1), line('delivered_background', 2), line('completed', 3)];
  const { clock, chats, tellRun, fake } = await opened({
    'run:statusLineRead': () => ({
      success: true,
      payload: { ok: true, runId: 'r', terminal: false, statusLine: lines.shift() },
    }),
  });
  const shown = () => chats.of('c').runs.get('r')?.statusLine?.state;
  tellRun();
  await chats.load('c');
  await settle();
  assert.equal(shown(), 'running');
  fake.emit('chat:statusLine', {
    sessionId: 'c',
    runId: 'r',
    statusLine: { ...chats.of('c').runs.get('r')!.statusLine!, state: 'delivered_background' },
  });
  tellRun({ pending: false, status: 'succeeded' });
  assert.equal(shown(), 'delivered_background');
  await clock.advance(10_000);
  assert.equal(shown(), 'delivered_background');
  await clock.advance(10_000);
  assert.deepEqual([shown(), lines.length, clock.waiting], [undefined, 0, 0]);
});

test('a chat that does not load is tried again, and one whose run is lost is read again', async () => {
  let isDown = true;
  const { clock, fake, chats, tellRun, loads } = await opened({
    'conversation:loadMessages': () => (isDown ? { success: false, error: 'fetch failed' } : [question]),
  });
  assert.ok(chats.of('c').failure);
  isDown = false;
  await clock.advance(2_000);
  assert.deepEqual([chats.of('c').failure, chats.of('c').isLoaded, loads()], [null, true, 2]);

  tellRun();
  const line = { sessionId: 'c', runId: 'r', code: 'core_unreachable' };
  fake.emit('chat:error', { ...line, reconnecting: true });
  assert.ok(runningIn(chats.of('c'))?.outage);
  fake.emit('chat:error', { ...line, reconnecting: false });
  assert.equal(runningIn(chats.of('c'))?.outage, null);
  assert.equal(clock.waiting, 0);
  fake.emit('chat:error', { ...line, reconnecting: false, lost: true });
  await clock.advance(2_000);
  assert.equal(loads(), 3);
});

test('older messages that are refused are not asked for again and again', async () => {
  const { clock, fake, chats } = await opened({ 'conversation:loadOlderMessages': () => ({ success: false }) });
  fake.emit('conversation:history', { sessionId: 'c', hasMoreMessages: true, beforeConversationSeq: 1 });
  // As who looks at the first message does, with each change.
  const asksOn = () => chats.of('c').isLoadingOlder || void chats.loadOlder('c');
  chats.subscribe(asksOn);
  asksOn();
  await settle();
  const asked = () => fake.asked.filter(([name]) => name === 'conversation:loadOlderMessages').length;
  assert.equal(asked(), 1);
  await clock.advance(2_000);
  assert.equal(asked(), 2);
});

test('what is asked again is the question, and not what was added to its answer', async () => {
  const origin = { kind: 'interjection', clientMessageId: 'x', targetRunId: 'r' };
  const { chats } = await opened({
    'conversation:loadMessages': () => [question, message('x', { conversationSeq: 2, origin })],
  });
  assert.equal(questionOf(chats.of('c'), 'r'), 'q');
});

test('of many chats that were looked at the first ones are let go, but for those at work', async () => {
  const { chats, tellRun, loads } = await opened({ 'conversation:loadMessages': () => [] });
  chats.open('idle')();
  await settle();
  tellRun();
  for (let number = 0; number < 30; number++) {
    chats.open(`later ${number}`)();
    await settle();
  }
  assert.deepEqual([chats.get().has('idle'), chats.get().has('c'), chats.get().size], [false, true, 21]);
  tellRun({ pending: false, status: 'succeeded' });
  const before = loads();
  chats.open('idle');
  await settle();
  assert.deepEqual([chats.of('idle').isLoaded, loads(), chats.get().has('c')], [true, before + 1, false]);
});
