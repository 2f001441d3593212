import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestClock } from '../../../shared/testClock.ts';
import { type RunnerClaimLane, RunnerClaimPacer } from './runnerClaimPacer.ts';

const empty = { status: 200, body: { ok: true, work: null }, retryAfterMs: null };
const work = { ...empty, body: { work: {} } };

function setUp() {
  const clock = new TestClock();
  const outside = { coolDownMs: 0, active: false };
  const pacer = new RunnerClaimPacer({
    clock,
    coolDownMs: () => outside.coolDownMs,
    externallyActive: () => outside.active,
  });
  /** A claim that goes on now, and as many answers without work. */
  const sent = async (lane: RunnerClaimLane, empties = 0, body: object = empty.body) => {
    await pacer.beforeClaim(lane);
    for (let count = 0; count < empties; count++) pacer.afterClaim(lane, { ...empty, body });
  };
  /** A claim whose end shows: when it went on, or the wait that it was refused with. */
  const begin = (lane: RunnerClaimLane = 'control', options?: { longPoll?: boolean; signal?: AbortSignal }) => {
    const begun = clock.now();
    const held: { end: string | null } = { end: null };
    pacer.beforeClaim(lane, options?.signal, options).then(
      () => (held.end = `sent ${clock.now() - begun}`),
      error => (held.end = `${error.code} ${error.retryAfterMs}: ${error.message}`),
    );
    return held;
  };
  return { clock, outside, pacer, sent, begin };
}

test('a claim tells its lane and how long Core may hold it', () => {
  const lanes = [{ runnerLane: 'control' }, { runnerLane: 'execution' }, { runnerLane: 'toString' }, null, []];
  assert.deepEqual(lanes.map(RunnerClaimPacer.laneOf), ['control', 'execution', 'default', 'default', 'default']);
  const waits = [25_000, 1, 0, 25_001, 2.5, '5'].map(waitMs => RunnerClaimPacer.waitMsOf({ waitMs }));
  assert.deepEqual(waits, [25_000, 1, 0, 0, 0, 0]);
});

test('an idle lane slows down, a busy one stays awake', async () => {
  const cases: [RunnerClaimLane, number, boolean, number][] = [
    ['control', 0, false, 0],
    ['control', 1, false, 10_000],
    ['control', 2, false, 10_000],
    ['control', 3, false, 20_000],
    ['control', 5, false, 20_000],
    ['control', 1, true, 5_000],
    ['control', 3, true, 5_000],
    ['execution', 1, true, 5_000],
    ['execution', 3, true, 10_000],
  ];
  for (const [lane, empties, busy, holdMs] of cases) {
    const { pacer, sent } = setUp();
    await sent(lane, empties);
    if (busy) pacer.noteRunnerActivity();
    assert.deepEqual(pacer.plan(lane), { holdMs, refuseMs: null }, `${lane} ${empties} ${busy}`);
  }
  const { clock, pacer, sent, outside } = setUp();
  await sent('control', 3);
  pacer.afterClaim('control', work);
  assert.deepEqual(pacer.state.lanes['control']?.emptyStreak, 0);
  assert.equal(pacer.state.busy, true);
  await clock.advance(60_000);
  assert.equal(pacer.state.busy, false);
  outside.active = true;
  assert.equal(pacer.state.busy, true);
  pacer.afterClaim('control', { ...empty, status: 500 });
  assert.equal(pacer.state.lanes['control']?.emptyStreak, 1, 'a failing Core slows it too');
});

test('a long poll waits for nothing but the pace of an idle lane', async () => {
  const { clock, pacer, sent } = setUp();
  await sent('default');
  await clock.advance(4_000);
  assert.equal(pacer.plan('default', { longPoll: true }).holdMs, 0);
  pacer.afterClaim('default', empty);
  assert.equal(pacer.plan('default', { longPoll: true }).holdMs, 6_000);
  pacer.afterClaim('default', { ...empty, body: { work: null, pollAfterMs: 30_000 } });
  assert.equal(pacer.plan('default', { longPoll: true }).holdMs, 20_000, 'what Core asks for, within the cap');
  pacer.noteRunnerActivity();
  assert.equal(pacer.plan('default', { longPoll: true }).holdMs, 0);
});

test('no claim reaches Core in its pause', async () => {
  const limited = (retryAfterMs: number | null) => ({ status: 429, body: null, retryAfterMs });
  const cases: [number | null, { holdMs: number; refuseMs: number | null }][] = [
    [12_000, { holdMs: 12_000, refuseMs: null }],
    [null, { holdMs: 15_000, refuseMs: null }],
    [-1, { holdMs: 15_000, refuseMs: null }],
    [60_000, { holdMs: 0, refuseMs: 60_000 }],
    [1_200_000, { holdMs: 0, refuseMs: 900_000 }],
  ];
  for (const [retryAfterMs, plan] of cases) {
    const { pacer } = setUp();
    pacer.afterClaim('control', limited(retryAfterMs));
    assert.deepEqual(pacer.plan('execution', { longPoll: true }), plan);
  }

  const refused = (ms: number) =>
    `core_rate_limited ${ms}: VeskBrell rate limit: retry after ${Math.ceil(ms / 1000)}s.`;
  const { clock, outside, pacer, begin } = setUp();
  pacer.noteRateLimited(60_000);
  pacer.noteRateLimited(1_000);
  const long = begin();
  await clock.advance(0);
  assert.equal(long.end, refused(60_000));
  await clock.advance(45_000);

  // The person sends three times: the pause goes on.
  const hurried = begin();
  for (let sends = 0; sends < 4; sends++) {
    await clock.advance(1_000);
    pacer.wake();
  }
  await clock.advance(0);
  assert.equal(hurried.end, refused(12_000));

  // Another reader meets a new pause in the meantime.
  const overtaken = begin();
  await clock.advance(5_000);
  outside.coolDownMs = 9_000;
  await clock.advance(6_000);
  assert.equal(overtaken.end, refused(9_000));

  // What is left of the 20 s does not last until the end of a pause that came later.
  outside.coolDownMs = 0;
  pacer.noteRateLimited(15_000);
  const late = begin();
  await clock.advance(14_000);
  pacer.noteRateLimited(10_000);
  pacer.wake();
  await clock.advance(0);
  assert.equal(late.end, refused(10_000));
  assert.equal(pacer.state.waiting, 0);
  assert.equal(clock.waiting, 0);
});

test('held claims go on at the end of the hold, with activity, or when nobody waits any more', async () => {
  const { clock, pacer, sent, begin } = setUp();
  await sent('control', 3, { pollAfterMs: 30_000 });
  await sent('execution', 3);
  const { signal, abort } = ((controller = new AbortController()) => ({
    signal: controller.signal,
    abort: () => controller.abort(),
  }))();
  const [whole, left] = [begin('control'), begin('execution', { signal })];
  await clock.advance(5_000);
  assert.equal(pacer.state.waiting, 2);
  abort();
  await clock.advance(15_000);
  assert.deepEqual([whole.end, left.end], ['sent 20000', 'sent 5000']);

  const woken = [begin('control'), begin('execution')];
  await clock.advance(1_000);
  pacer.wake();
  await clock.advance(0);
  assert.deepEqual(
    woken.map(one => one.end),
    ['sent 1000', 'sent 1000'],
  );
  assert.equal(clock.waiting, 0);
});

test('a clock set back holds nothing for longer', async () => {
  const { clock, pacer, sent } = setUp();
  await sent('control', 3, { pollAfterMs: 30_000 });
  pacer.noteRateLimited(15_000);
  clock.set(clock.now() - 3_600_000);
  assert.deepEqual(pacer.plan('control'), { holdMs: 0, refuseMs: null });
});
