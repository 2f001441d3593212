import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  mergeStableChatMessages,
  normalizeStableChatMessage,
  readStableChatTimestamp,
  sortStableChatMessages,
} from './messageStability.ts';

const merged = (...lists: object[][]) =>
  lists.reduce<ReturnType<typeof mergeStableChatMessages>>((list, next) => mergeStableChatMessages(list, next), []);
const ids = (list: readonly { id?: unknown }[]) => list.map(({ id }) => id);

test('the time of a message is found in what its source told', () => {
  const createdAt = '2024-02-29T08:00:00Z';
  const written = Date.parse(createdAt);
  const cases: [message: object | null, valueMs: number | null, source: string][] = [
    [{ timestamp: 1_767_072_000 }, 1_767_072_000_000, 'seconds'],
    [{ timestamp: 999_999_999_999 }, 999_999_999_999_000, 'seconds'],
    [{ timestamp: 1_000_000_000_000.4 }, 1_000_000_000_000, 'milliseconds'],
    [{ timestamp: 0, createdAt }, 0, 'milliseconds'],
    [{ timestamp: -1, createdAt }, written, 'iso'],
    [{ timestamp: Number.NaN, createdAt: '2024-02-29T16:00:00.000+08:00' }, written, 'iso'],
    [{ timestamp: 5, chatTimestampSource: 'iso' }, 5, 'iso'],
    [{ timestamp: 5, createdAt, chatTimestampSource: 'missing' }, null, 'missing'],
    ...['2023-02-29T08:00:00Z', '2024-04-31T08:00:00Z', '2024-04-30T24:00:00Z', '2024-04-30T08:00:60Z'].map(
      wrong => [{ createdAt: wrong }, null, 'missing'] as [object, null, string],
    ),
    [{ createdAt: '2024-04-30T08:00:00+24:00' }, null, 'missing'],
    [{ createdAt: '2024-04-30' }, null, 'missing'],
    [null, null, 'missing'],
  ];
  for (const [message, valueMs, source] of cases) {
    assert.deepEqual(readStableChatTimestamp(message), { valueMs, source }, JSON.stringify(message));
  }
});

test('a message is known by the best that it carries, also when it is read again', () => {
  const cases: [message: unknown, id: string, source: string][] = [
    [{ messageId: 'm', conversationSeq: 4, id: 'x' }, 'm', 'message'],
    [{ conversationSeq: 0, id: 'x' }, 'seq:0', 'sequence'],
    [{ role: 'user', id: 'c', clientMessageId: 'c', runId: 'r' }, 'c', 'optimistic-client'],
    [{ role: 'assistant', id: 'c', clientMessageId: 'c' }, 'c', 'record'],
    [{ role: 'assistant', runId: 'r', clientMessageId: 'c' }, 'run:r:assistant', 'run'],
    [{ role: 'user', clientMessageId: 'c', conversationSeq: -1 }, 'client:c:user', 'client'],
    [{ role: 'user', content: 'Hello' }, 'message:2c394ce6', 'fallback'],
  ];
  for (const [message, id, source] of cases) {
    const once = normalizeStableChatMessage(message);
    assert.deepEqual([once.id, once.chatIdentitySource], [id, source]);
    const twice = normalizeStableChatMessage(once);
    assert.deepEqual([twice.id, twice.timestamp], [id, once.timestamp]);
  }
  assert.equal(normalizeStableChatMessage('x').chatIdentitySource, 'fallback');
});

const question = { role: 'user', id: 'c', clientMessageId: 'c', content: 'Hello', timestamp: 1_767_072_000_000 };
const stored = { role: 'user', messageId: 'c', conversationSeq: 1, runId: 'r', content: 'Hello' };

test('the question that the window showed at once becomes the one that Core stored', () => {
  const list = merged([question], [stored], [question]);
  assert.equal(list.length, 1);
  const [only] = list;
  assert.equal(only?.id, 'c');
  assert.equal(only?.chatIdentitySource, 'message');
  // Core's copy came without a time, which costs nothing.
  assert.equal(only?.timestamp, question.timestamp);
});

test('copies of one message lose nothing to each other', () => {
  const reply = { role: 'assistant', messageId: 'm', runId: 'r', content: 'Half', note: 1 };
  const run = (...seqs: number[]) => ({ durableRun: { runId: 'r', events: seqs.map(seq => ({ seq })) } });
  const cases: [copy: object, expected: object][] = [
    [{ content: '' }, { content: 'Half' }],
    [{ content: 'Other' }, { content: 'Other' }],
    [{ content: ' ', runId: 'other' }, { content: ' ' }],
    [{ note: null }, { note: 1 }],
    [run(2, 3), { durableRun: { runId: 'r', events: [{ seq: 1 }, { seq: 2 }, { seq: 3 }], eventCount: 3 } }],
  ];
  for (const [copy, expected] of cases) {
    const [only, ...others] = merged([{ ...reply, ...run(1, 2) }], [{ ...reply, ...copy }]);
    assert.deepEqual(others, []);
    assert.deepEqual({ ...only, ...expected }, only, JSON.stringify(expected));
  }
  const [own] = merged([JSON.parse('{"messageId": "m", "__proto__": {"role": "user"}}')], [{ messageId: 'm' }]);
  assert.equal(own?.role, undefined);
});

test('a reply without an id of its own joins the one of its run, unless there are several', () => {
  const reply = (messageId: string) => ({ role: 'assistant', messageId, runId: 'r', content: messageId });
  const streamed = { role: 'assistant', runId: 'r', content: 'streamed' };
  assert.deepEqual(ids(merged([streamed], [reply('a')])), ['a']);
  assert.deepEqual(ids(merged([reply('a'), reply('b')], [streamed])), ['a', 'b', 'run:r:assistant']);
  // What was taken for two messages is known to be one.
  const [byId, bySequence] = [
    { messageId: 'm', first: 1 },
    { conversationSeq: 5, second: 2 },
  ];
  const [only, ...others] = merged([bySequence, byId], [{ messageId: 'm', conversationSeq: 5 }]);
  assert.deepEqual(others, []);
  assert.deepEqual([only?.id, only?.first, only?.second], ['m', 1, 2]);
});

test('a key that is taken gets a number, and keeps it', () => {
  const notice = (role: string, timestamp: number) => ({ role, id: 'x', timestamp });
  const all = merged([notice('user', 1), notice('assistant', 2), notice('system', 3)]);
  assert.deepEqual(ids(all), ['x', 'x:2', 'x:3']);
  assert.deepEqual(ids(merged([...all], [notice('assistant', 2), notice('system', 3)])), ['x', 'x:2', 'x:3']);
  // A message whose new key is taken keeps the one under which it is shown.
  assert.deepEqual(ids(merged([notice('user', 1), { role: 'user', runId: 'r' }], [{ ...stored, messageId: 'x' }])), [
    'run:r:user',
    'x',
  ]);
});

test('notices of the window stay single, and stay apart', () => {
  const notice = (at: number) => ({ role: 'system', id: `send-failed:${at}`, content: 'Not sent.' });
  const both = [notice(1_767_072_000_000), notice(1_767_072_000_001)];
  assert.deepEqual(ids(merged(both, both, both)), ids(both));
});

test('messages stand where their run stands', () => {
  const message = (id: string, more: object) => ({ id, role: 'assistant', ...more });
  const ordered = [
    message('first', { conversationSeq: 1, runId: 'a' }),
    message('asked', { role: 'user', clientMessageId: 'asked', chatPresentationRunId: 'b', timestamp: 9e12 }),
    message('second', { conversationSeq: 3, runId: 'b' }),
    message('third', { conversationSeq: 4, runId: 'b' }),
    message('cancelled', { durableRun: { runId: 'b' }, timestamp: 2e12 }),
    message('notice', { chatPresentationRunId: 'b' }),
    message('last', { conversationSeq: 5, runId: 'c' }),
    message('early', { timestamp: 1e12 }),
    message('user of r', { role: 'user', runId: 'r' }),
    message('reply of r', { runId: 'r' }),
    message('\u{ff5e}', {}),
    message('\u{1f600}', {}),
    message('same', { role: 'user', runId: 'z', more: 1 }),
    message('same', { role: 'user', runId: 'z', more: 2 }),
  ];
  // Requests come before what belongs to none.
  const expected = [...ordered.slice(0, 10), ...ordered.slice(12), ...ordered.slice(10, 12)];
  assert.deepEqual(ids(sortStableChatMessages([...ordered].reverse())), ids(expected));
  assert.deepEqual(sortStableChatMessages([...ordered].reverse()), expected);
});

test('nothing new leaves the list as it is, and something new the other messages', () => {
  const list = [{ conversationSeq: 2 }, { conversationSeq: 1 }].map(normalizeStableChatMessage);
  assert.equal(mergeStableChatMessages(list, []), list);
  const run = { runId: 'r', status: 'succeeded', events: [{ seq: 1 }] };
  const told = () => [{ messageId: 'a', role: 'user', runId: 'r', durableRun: structuredClone(run) }, stored];
  const all = merged(told());
  assert.equal(mergeStableChatMessages(all, told()), all);
  assert.equal(mergeStableChatMessages(all, [{ role: 'user', messageId: 'a', content: null }]), all);
  const [first, second] = mergeStableChatMessages(list, [{ conversationSeq: 1, note: 1 }]);
  assert.equal(first?.note, 1);
  assert.equal(second, list[0]);
  assert.deepEqual(ids(mergeStableChatMessages([], [null, 7])).length, 2);
});

test('a chat that grew message by message is the one that is merged anew each time', () => {
  let seed = 7;
  const random = (below: number) => {
    seed = (seed * 1_103_515_245 + 12_345) & 0x7fffffff;
    return (seed >> 8) % below;
  };
  /** Half of the time nothing, else one of a few, so that the messages meet. */
  const some = <Value>(key: string, values: readonly Value[]) => {
    const value = values[random(values.length * 2)];
    return value === undefined ? {} : { [key]: value };
  };
  const message = () => ({
    role: ['user', 'assistant'][random(2)],
    ...some('messageId', ['a', 'b', 'c', 'd', 'e']),
    ...some('conversationSeq', [1, 2, 3, 4, 5]),
    ...some('runId', ['r', 's', 't']),
    ...some('id', ['a', 'b', 'x']),
    ...some('clientMessageId', ['a', 'b', 'x']),
    ...some('chatPresentationRunId', ['r', 's']),
    ...some('timestamp', [1e12, 2e12]),
    ...some('content', ['', 'Hello', 'Hello there']),
  });
  for (let chat = 0; chat < 300; chat++) {
    let grown: ReturnType<typeof mergeStableChatMessages> = [];
    let anew = grown;
    for (let step = 0; step < 8; step++) {
      const incoming = Array.from({ length: 1 + random(3) }, message);
      grown = mergeStableChatMessages(grown, incoming);
      // A copy of the list has no past.
      anew = mergeStableChatMessages([...anew], incoming);
      assert.deepEqual(grown, anew, `chat ${chat}, step ${step}`);
    }
  }
});
