import assert from 'node:assert/strict';
import test from 'node:test';
import {
  projectConversationSummary,
  UNTITLED_CONVERSATION,
} from '../../core-adapter/conversation-facts/messages/conversationMetadata.ts';
import { settle, TestClock } from '../../shared/testClock.ts';
import type { ConversationSession } from '../../window-contract/requests/chat.ts';
import { createFakeApi, type FakeAnswers } from '../testing/fakeApi.ts';
import { madeUpConversation } from '../testing/madeUp.ts';
import { createConversations, type OwnView } from './conversations.ts';

const one = madeUpConversation('1', { updatedAt: 10 });
const two = madeUpConversation('2', { updatedAt: 20 });

async function loaded(answers: FakeAnswers = {}) {
  const clock = new TestClock();
  const fake = createFakeApi({ 'conversation:list': () => [one, two], ...answers });
  const reached: boolean[] = [];
  const conversations = createConversations({ api: fake.api, clock, reached: did => reached.push(did) });
  conversations.start();
  await conversations.load();
  const labels = () => conversations.get().list?.map(({ label }) => label);
  return { clock, fake, conversations, reached, labels };
}

/** An answer that comes when the test says so. */
function held<T>() {
  const { promise, resolve } = Promise.withResolvers<T>();
  return { answer: () => promise, give: resolve };
}

test('the newest stands first, and reading the same again changes nothing', async () => {
  const { conversations } = await loaded();
  const { list } = conversations.get();
  assert.deepEqual(
    list?.map(({ id }) => id),
    ['2', '1'],
  );
  await conversations.load();
  assert.equal(conversations.get().list, list);
});

test('a change shows at once, and stays although an older list comes later', async () => {
  const { fake, conversations, labels } = await loaded();
  const list = held<ConversationSession[]>();
  fake.answers['conversation:list'] = list.answer;
  const reading = conversations.load();
  fake.answers['conversation:updateMetadata'] = (_, { title }) => ({
    success: true,
    session: { ...one, label: title! },
  });
  fake.answers['conversation:delete'] = () => ({ success: true });
  const renaming = conversations.rename('1', 'Taxes');
  assert.deepEqual(labels(), ['Conversation 2', 'Taxes']);
  await renaming;
  await conversations.remove('2');
  list.give([one, two]);
  await reading;
  assert.deepEqual(labels(), ['Taxes']);
});

test('a refused change is taken back', async () => {
  const refusal = { success: false, error: 'Version conflict' } as const;
  const { conversations, labels } = await loaded({
    'conversation:updateMetadata': () => refusal,
    'conversation:delete': () => refusal,
  });
  assert.deepEqual(await conversations.rename('1', 'Taxes'), refusal);
  assert.deepEqual(await conversations.remove('2'), refusal);
  assert.deepEqual(labels(), ['Conversation 2', 'Conversation 1']);
  assert.equal(conversations.get().leaving.size, 0);
});

test('a change whose answer got lost is told as what is so', async () => {
  const lost = { success: false, unclear: true } as const;
  let isDeleted = false;
  const { fake, conversations, labels } = await loaded({
    'conversation:updateMetadata': () => lost,
    'sessionPlacement:request': () => ({ ok: false, status: 503, data: null, unclear: true }),
    'conversation:get': () => ({ ...one, label: 'Taxes', pinned: true }),
    'conversation:delete': () => (isDeleted ? { success: true } : lost),
  });
  assert.deepEqual([await conversations.rename('1', 'Taxes'), await conversations.pin('1', true)], [null, null]);
  assert.deepEqual([labels(), conversations.get().list?.[1]?.pinned], [['Conversation 2', 'Taxes'], true]);
  assert.deepEqual(await conversations.rename('1', 'Else'), { success: false });
  assert.deepEqual(await conversations.remove('2'), lost, 'nobody knows');
  fake.answers['conversation:delete'] = () => {
    const answer = isDeleted ? ({ success: true } as const) : lost;
    isDeleted = true;
    return answer;
  };
  assert.equal(await conversations.remove('2'), null);

  const next = { ...madeUpConversation('3', { updatedAt: 30 }), projectId: one.projectId };
  fake.answers['conversation:list'] = () => [{ ...one, label: 'Taxes' }, next];
  const made = await conversations.carryOver('1', 'en');
  assert.equal(made && 'id' in made && made.id, '3');
  assert.deepEqual(await conversations.carryOver('1', 'en'), { success: false, status: 503 }, 'no other one is new');
});

test('changes of one conversation are asked for one after the other, and the last wish shows', async () => {
  const first = held<{ success: true; session: ConversationSession }>();
  const { fake, conversations, labels } = await loaded({
    'conversation:updateMetadata': first.answer,
    'sessionPlacement:request': () => ({ ok: true, status: 200, data: {} }),
  });
  const changes = () => fake.asked.length - 1;
  const renaming = [conversations.rename('1', 'A'), conversations.rename('1', 'B'), conversations.pin('1', true)];
  await settle();
  assert.equal(changes(), 1);
  const renamed = { ...one, label: 'B' };
  fake.answers['conversation:updateMetadata'] = () => ({ success: true, session: renamed });
  first.give({ success: true, session: { ...one, label: 'A' } });
  await settle();
  assert.equal(labels()?.[1], 'B');
  await Promise.all(renaming);
  assert.equal(changes(), 3);
  assert.deepEqual(conversations.get().list?.[1], { ...renamed, pinned: true });
});

test('one that Core has no more leaves the list, also where that is too short to say so', async () => {
  const { fake, conversations, labels } = await loaded({ 'conversation:get': () => ({ success: false }) });
  await conversations.lookUp('1');
  assert.equal(labels()?.length, 2);
  fake.answers['conversation:get'] = () => null;
  await conversations.lookUp('1');
  assert.deepEqual([labels(), conversations.get().unlisted.get('1')], [['Conversation 2'], null]);
  fake.answers['conversation:get'] = () => madeUpConversation('9');
  await conversations.lookUp('9');
  assert.deepEqual([labels()?.length, conversations.get().unlisted.get('9')?.id], [1, '9']);
});

test('one that is not listed can be named, pinned and deleted like the others, and has its project', async () => {
  const old = madeUpConversation('9', { projectId: 'boat' });
  const { fake, conversations, labels } = await loaded({
    'conversation:get': () => old,
    'conversation:updateMetadata': (_, { title }) => ({ success: true, session: { ...old, label: title! } }),
    'conversation:delete': () => ({ success: true }),
    'sessionPlacement:request': () => ({ ok: true, status: 200, data: {} }),
  });
  await conversations.lookUp('9');
  assert.equal(await conversations.rename('9', 'The boat'), null);
  assert.equal(await conversations.pin('9', true), null);
  assert.deepEqual(conversations.find('9'), { ...old, label: 'The boat', pinned: true });
  fake.emit('conversation:metadata', { session: { ...old, label: 'The old boat' } });
  assert.equal(conversations.find('9')?.label, 'The old boat');
  await conversations.remove('9');
  assert.deepEqual([conversations.find('9'), labels()?.length], [null, 2]);
});

test('a service that keeps neither pins nor what was seen leaves both to this window', async () => {
  const own = new Map<string, OwnView>();
  const fake = createFakeApi({ 'conversation:list': () => [one, two] });
  const start = async () => {
    const started = createConversations({
      api: fake.api,
      clock: new TestClock(),
      ownView: { of: id => own.get(id), set: (id, view) => void (view ? own.set(id, view) : own.delete(id)) },
    });
    await started.load();
    return started;
  };
  let conversations = await start();
  const pinned = () => conversations.get().list?.flatMap(({ id, pinned }) => (pinned ? id : []));
  const answer = (status: number) => {
    fake.answers['sessionPlacement:request'] = () => ({ ok: status === 200, status, data: {} });
  };
  answer(400);
  assert.equal(await conversations.pin('1', true), null);
  await conversations.load();
  assert.deepEqual(pinned(), ['1']);
  answer(503);
  assert.equal((await conversations.pin('1', false))?.status, 503);
  assert.deepEqual(pinned(), ['1']);
  answer(200);
  assert.equal(await conversations.pin('1', false), null);
  assert.deepEqual([pinned(), own.size], [[], 0]);

  const stop = conversations.start();
  answer(404);
  for (const [sessionId, status] of [
    ['1', 'executing'],
    ['2', 'executing'],
    ['1', 'succeeded'],
  ] as const) {
    fake.emit('runtime:run', { sessionId, runId: 'r', messageId: '', requestId: '', run: { status } } as never);
  }
  conversations.see('1');
  await settle();
  fake.emit('runtime:run', { sessionId: '2', runId: 'r', run: { status: 'succeeded' } } as never);
  // After a restart it is still new.
  stop();
  conversations = await start();
  const unread = () => conversations.get().list?.flatMap(({ id, unread }) => (unread ? id : []));
  assert.deepEqual(unread(), ['2']);
  conversations.see('2');
  assert.deepEqual([unread(), own.size], [[], 0]);
});

test('a list that cannot be read is read again by itself, more and more rarely', async () => {
  const { clock, fake, conversations, reached } = await loaded({
    'conversation:list': () => ({ success: false, error: 'fetch failed' }),
  });
  assert.equal(conversations.get().failure?.error, 'fetch failed');
  assert.equal(conversations.get().list, null);
  await clock.advance(5_000);
  assert.equal(clock.nextIn, 10_000);
  fake.answers['conversation:list'] = () => [one];
  await clock.advance(10_000);
  assert.deepEqual(conversations.get(), { ...conversations.get(), failure: null, list: [one] });
  assert.deepEqual(reached, [false, false, true]);
  assert.equal(clock.waiting, 0);
});

test('the list is read again for who comes back, also after the clock was set back', async () => {
  const { clock, fake, conversations, labels } = await loaded();
  fake.answers['conversation:list'] = () => [one];
  await clock.advance(10_000);
  await conversations.refresh();
  assert.equal(labels()?.length, 2, 'it is new enough');
  clock.set(clock.now() - 8 * 3_600_000);
  await conversations.refresh();
  assert.equal(labels()?.length, 1);
});

test('a conversation runs from the first to the last of its runs', async () => {
  const { fake, conversations } = await loaded();
  const run = (runId: string, status: string) =>
    fake.emit('runtime:run', { sessionId: '1', runId, messageId: '', requestId: '', run: { status } as never });
  run('a', 'executing');
  run('b', 'queued');
  const { running } = conversations.get();
  run('a', 'succeeded');
  assert.equal(conversations.get().running, running);
  assert.deepEqual([...running], ['1']);
  run('b', 'cancelled');
  assert.equal(conversations.get().running.size, 0);
});

test('a conversation without a title gets one after its first answer', async () => {
  const { fake, labels } = await loaded({ 'conversation:list': () => [{ ...one, label: UNTITLED_CONVERSATION }] });
  fake.answers['conversation:list'] = () => [{ ...one, label: 'Taxes' }];
  for (const status of ['executing', 'succeeded']) {
    fake.emit('runtime:run', { sessionId: '1', runId: 'a', messageId: '', requestId: '', run: { status } as never });
  }
  await settle();
  assert.deepEqual(labels(), ['Taxes']);
});

test("Core's title is taken while there is none", async () => {
  const { fake, labels } = await loaded({
    'conversation:list': () => [{ ...two, label: 'New conversation' }, one],
  });
  for (const sessionId of ['1', '2']) {
    fake.emit('conversation:autoTitle', { sessionId, autoTitle: { value: 'Holiday plans' } });
  }
  assert.deepEqual(labels(), ['Holiday plans', 'Conversation 1']);
});

test('chats beyond those that Core lists at first come page by page, and stay', async () => {
  const make = (at: number) => ({
    conversationId: `c${at}`,
    metadata: { title: `Chat ${at}` },
    createdAt: new Date(Date.UTC(2026, 0, 1) - at).toISOString(),
  });
  const all = Array.from({ length: 231 }, (_, at) => make(at));
  const there = { kind: 'device', nodeId: `device_node_${'a'.repeat(32)}` };
  const groups = [{ placement: 'cloud' }, { placement: there }, { placement: 'elsewhere' }];
  const fake = createFakeApi({
    'conversation:list': () => all.slice(0, 100).map(one => projectConversationSummary(one)!),
    'conversation:delete': id => {
      all.splice(Number(id.slice(1)), 1);
      return { success: true };
    },
    'sessionPlacement:request': (operation, { placement, before = '0' } = {}) => {
      if (operation === 'groups.get') return { ok: true, status: 200, data: { groups } };
      if (placement !== 'cloud') {
        return { ok: true, status: 200, data: { conversations: [make(500)], nextCursor: null } };
      }
      const from = Number(before);
      const nextCursor = from + 100 < all.length ? String(from + 100) : null;
      const data = { conversations: all.slice(from, from + 100), nextCursor };
      return { ok: operation === 'conversations.list', status: 200, data };
    },
  });
  const conversations = createConversations({ api: fake.api, clock: new TestClock() });
  const shown = () => [conversations.get().list?.length, conversations.get().hasOlder];
  await conversations.load();
  assert.deepEqual(shown(), [100, true]);
  await conversations.remove('c3');
  assert.deepEqual(shown(), [99, true]);
  await conversations.loadOlder();
  assert.deepEqual(shown(), [100, true]);
  await conversations.loadOlder();
  assert.deepEqual(shown(), [200, true]);
  await conversations.loadOlder();
  assert.deepEqual(shown(), [230, true]);
  await conversations.loadOlder();
  assert.deepEqual(shown(), [231, false], 'those of another computer');
  await conversations.load();
  assert.deepEqual(shown(), [231, false]);

  const renamed = { ...projectConversationSummary(make(150))!, label: 'Another name' };
  conversations.start();
  fake.emit('conversation:metadata', { session: renamed });
  all.unshift(make(-1));
  await conversations.load();
  const list = conversations.get().list!;
  assert.equal(list.length, 232, 'one more, which pushed another off the list');
  assert.equal(list.find(({ id }) => id === 'c150')?.label, 'Another name');
});

test('an answer that ends while the person is elsewhere is new until they have looked, and Core knows it', async () => {
  let looksAt = '1';
  const clock = new TestClock();
  const fake = createFakeApi({
    'conversation:list': () => [one, { ...two, unread: true }],
    'sessionPlacement:request': () => ({ ok: true, status: 200, data: {} }),
  });
  const conversations = createConversations({ api: fake.api, clock, isInSight: id => id === looksAt });
  conversations.start();
  await conversations.load();
  const run = (sessionId: string, status: string) =>
    fake.emit('runtime:run', { sessionId, runId: 'r', messageId: '', requestId: '', run: { status } } as never);
  const seen = () => fake.asked.filter(([channel]) => channel === 'sessionPlacement:request').map(([, , of]) => of);
  for (const id of ['1', '2']) {
    run(id, 'executing');
    run(id, 'failed');
  }
  assert.deepEqual([...conversations.get().ended], ['2']);
  assert.deepEqual(seen(), [{ conversationId: '1' }]);
  looksAt = '2';
  conversations.see('2');
  assert.equal(conversations.get().ended.size, 0);
  assert.equal(conversations.get().list?.[0]?.unread, undefined);
  conversations.see('2');
  assert.deepEqual(seen().at(-1), { conversationId: '2' });
  assert.equal(seen().length, 2);
});
