import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestClock } from '../../shared/testClock.ts';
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
  /** Sends a claim on and answers it. */
  const claim = async (lane: RunnerClaimLane, answer: Parameters<typeof pacer.afterClaim>[1]) => {
    const sent = pacer.beforeClaim(lane);
    await clock.advance(clock.nextIn ?? 0);
    await sent;
    pacer.afterClaim(lane, answer);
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
  return { clock, outside, pacer, claim, begin };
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
    const { pacer, claim } = setUp();
    await claim(lane, work);
    for (let count = 0; count < empties; count++) await claim(lane, empty);
    // Each empty claim was sent on at the end of its hold.
    if (busy) pacer.noteRunnerActivity();
    else if (empties > 0) await setBusyOver(pacer);
    assert.deepEqual(pacer.plan(lane), { holdMs, refuseMs: null }, `${lane} ${empties} ${busy}`);
  }
});
