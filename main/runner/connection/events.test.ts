import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recordingLog } from '../../../shared/log.ts';
import { settle, TestClock } from '../../../shared/testClock.ts';
import { RunnerEventIntake } from './eventIntake.ts';
import type { RunnerConnection } from './runnerLink.ts';

const LEDGER = 'runner_ledger_0123abcd';
type Answer = (params: Record<string, unknown>) => unknown;
const answered = (fromCursor: number, headSeq: number, ledgerId = LEDGER) => ({
  mode: 'cursor',
  cursor: { ledgerId, fromCursor, headSeq },
});
const unknown = (reason: string) => {
  throw Object.assign(new Error(), { code: 'cursor_unknown', data: { details: { reason } } });
};

function setUp() {
  const clock = new TestClock();
  const log = recordingLog();
  const asked: [method: string, params: unknown][] = [];
  const seen: string[] = [];
  const refreshed: string[] = [];
  const intake = new RunnerEventIntake({ log, clock, refresh: kind => refreshed.push(kind) });
  intake.on({
    'a.*': ({ kind }, { isHistory, refresh, afterHistory }) => {
      seen.push(isHistory ? `old ${kind}` : kind);
      refresh('bindings');
      afterHistory(() => seen.push(`after ${kind}`));
    },
  });
  const connect = (...subscriptions: Answer[]): RunnerConnection => {
    const request = async (method: string, params: Record<string, unknown>) => {
      asked.push([method, params]);
      return method === 'events.subscribe' ? subscriptions.shift()?.(params) : { cursor: params['cursor'] };
    };
    return { rpc: { request, closed: false }, connectedAt: clock.now() } as unknown as RunnerConnection;
  };
  const row = (to: RunnerConnection, sequence: number, kind = 'a.b', occurredAt = clock.now()) =>
    intake.take(to, 'events.event', { sequence, kind, occurredAt: new Date(occurredAt).toISOString(), payload: {} });
  const acks = () => asked.filter(([method]) => method === 'events.ack').map(([, params]) => params);
  return { clock, log, asked, seen, refreshed, intake, connect, row, acks };
}

test('a connection goes on where the last one stopped, and acknowledges in batches', async () => {
  const { clock, asked, seen, refreshed, intake, connect, row, acks } = setUp();
  const first = connect(() => answered(3, 5));
  const subscribed = intake.subscribe(first, 100);
  row(first, 4, 'a.b', 0);
  row(first, 5, 'a.c', 0);
  await subscribed;
  assert.deepEqual(seen, ['a.b', 'after a.b', 'a.c', 'after a.c'], 'missed while away: handled as usual');
  assert.deepEqual(refreshed, []);
  intake.take(first, 'events.replayed', { ledgerId: LEDGER, replayed: 2 });
  await settle();
  assert.deepEqual(refreshed, ['bindings'], 'once for all rows of the replay');
  assert.deepEqual(acks(), [{ consumer: 'desktop', cursor: 5 }]);

  row(first, 6);
  row(first, 7);
  await clock.advance(249);
  assert.equal(acks().length, 1);
  await clock.advance(1);
  assert.deepEqual(acks()[1], { consumer: 'desktop', cursor: 7 });
  row(first, 207);
  await settle();
  assert.equal(acks().length, 3);

  intake.detach(first);
  row(first, 208);
  await intake.subscribe(
    connect(() => answered(207, 207)),
    100,
  );
  assert.deepEqual(asked.at(-1), [
    'events.subscribe',
    { consumer: 'desktop', afterSeq: 0, resume: true, fromCursor: 207, ledgerId: LEDGER },
  ]);
});

test('history that comes again is remembered, and acts only once all of it is there', async () => {
  const { clock, log, seen, intake, connect, row } = setUp();
  const again = connect(
    () => unknown('ledger_changed'),
    () => answered(0, 2),
  );
  await intake.subscribe(again, 100);
  row(again, 1, 'a.b', clock.now() - 1);
  row(again, 2, 'a.c', clock.now() + 1);
  await clock.advance(2_000);
  assert.deepEqual(seen, ['old a.b', 'a.c', 'after a.c']);
  intake.take(again, 'events.replayed', {});
  await clock.advance(0);
  assert.equal(seen.at(-1), 'after a.b');
  assert.match(log.lines.join(), /not usable \(ledger_changed\)/);
});

test('an older Runner replays everything, without an end or acknowledgements', async () => {
  const { clock, seen, refreshed, intake, connect, row, acks } = setUp();
  const older = connect(() => ({}));
  const subscribed = intake.subscribe(older, 100);
  row(older, 1, 'a.b', 1);
  await subscribed;
  await clock.advance(900);
  row(older, 2, 'a.c', 2);
  await clock.advance(999);
  assert.deepEqual(seen, ['old a.b', 'old a.c']);
  await clock.advance(1);
  assert.deepEqual(seen.slice(2), ['after a.b', 'after a.c']);
  assert.ok(refreshed.length > 0);
  assert.deepEqual(acks(), []);
});

test('nothing of an earlier connection counts', async () => {
  const { clock, intake, connect, row, acks, seen } = setUp();
  let answer = (_: unknown) => {};
  const slow = connect(() => new Promise(resolve => (answer = resolve)));
  const subscribed = intake.subscribe(slow, 100);
  row(slow, 1);
  const next = connect(() => answered(0, 0));
  await intake.subscribe(next, 100);
  answer(answered(0, 9));
  await subscribed;
  await clock.advance(1_000);
  assert.deepEqual([acks(), seen], [[], []]);
});
