import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recordingLog } from '../../../shared/log.ts';
import { settle, TestClock } from '../../../shared/testClock.ts';
import type { DevicePollOutcome } from './devicePollOutcome.ts';
import { planNextDevicePoll } from './devicePollPlan.ts';
import { DevicePollScheduler } from './devicePollScheduler.ts';

const work: DevicePollOutcome = { kind: 'ok', idle: false, longPolled: false, hintMs: null };
const idle = (hintMs: number | null = null): DevicePollOutcome => ({ ...work, idle: true, hintMs });
const held = (hintMs: number | null = null): DevicePollOutcome => ({ ...work, idle: true, longPolled: true, hintMs });
const failed: DevicePollOutcome = { kind: 'failed', message: 'No.' };
const unreachable = (retryAfterMs: number | null = null): DevicePollOutcome => ({
  ...failed,
  reconnect: { retryAfterMs },
});
const limited = (retryAfterMs: number | null): DevicePollOutcome => ({
  kind: 'rate-limited',
  retryAfterMs,
  message: 'Slow.',
});
const skipped: DevicePollOutcome = { kind: 'skipped' };

test('the plan after each outcome', () => {
  const none = () => 0;
  const all = () => 1;
  const cases: [number, DevicePollOutcome, () => number, number, number, string, number?][] = [
    [4, work, none, 3000, 0, 'normal'],
    [0, skipped, none, 3000, 0, 'normal'],
    [2, skipped, none, 3000, 2, 'backoff:6000'],
    [0, failed, none, 3000, 1, 'backoff:3000'],
    [0, failed, all, 3600, 1, 'backoff:3000'],
    [3, failed, none, 24_000, 4, 'backoff:24000'],
    [50, failed, none, 300_000, 51, 'backoff:300000'],
    [0, limited(15_000), none, 15_000, 1, 'rate-limited:3000'],
    [0, limited(15_000), all, 17_000, 1, 'rate-limited:3000'],
    [0, limited(15_000), () => 7, 17_000, 1, 'rate-limited:3000'],
    [4, limited(15_000), none, 48_000, 5, 'rate-limited:48000'],
    [0, limited(3_600_000), none, 900_000, 1, 'rate-limited:3000'],
    [0, limited(null), none, 3000, 1, 'rate-limited:3000'],
    [0, unreachable(), none, 250, 1, 'reconnect:1'],
    [0, unreachable(2000), none, 2000, 1, 'reconnect:1'],
    [7, unreachable(), none, 3000, 8, 'reconnect:6'],
    [7, unreachable(), none, 10_000, 8, 'reconnect:6', 60_000],
  ];
  for (const [before, outcome, random, delayMs, failures, tier, outageMs] of cases) {
    assert.deepEqual(planNextDevicePoll(before, outcome, random, outageMs), { delayMs, failures, tier });
  }
});

/** A loop whose polls take no time, unless a test holds them; `at` tells when each began, from the start. */
function loop(outcomes: DevicePollOutcome[] = []) {
  const clock = new TestClock();
  const log = recordingLog();
  const facts = { pause: null as string | null, active: false, coolDownMs: 0, takesMs: 0 };
  const at: number[] = [];
  const signals: AbortSignal[] = [];
  const begun = clock.now();
  const scheduler = new DevicePollScheduler({
    async poll(signal) {
      at.push(clock.now() - begun);
      signals.push(signal);
      if (facts.takesMs > 0) {
        await new Promise<void>(resolve => {
          clock.after(facts.takesMs, resolve);
          signal.addEventListener('abort', () => resolve());
        });
      }
      return outcomes.shift() ?? idle();
    },
    pauseReason: () => facts.pause,
    active: () => facts.active,
    coolDownMs: () => facts.coolDownMs,
    random: () => 0,
    log,
    clock,
  });
  return { clock, log, facts, at, signals, scheduler };
}

test('idle polls slow down, Core decides when it has waited itself, and work is followed at once', async () => {
  const { clock, at, facts, scheduler } = loop([idle(), idle(), idle(), idle(), idle(), work, idle(30_000)]);
  scheduler.start(0);
  // The ladder's 5 s give way to the 10 s between two starts.
  await clock.advance(10_000 + 10_000 + 15_000 + 20_000 + 20_000 + 3000 + 29_999);
  assert.deepEqual(at, [0, 10_000, 20_000, 35_000, 55_000, 75_000, 78_000]);
  await clock.advance(1);
  assert.equal(at.at(-1), 108_000);

  facts.active = true;
  const busy = loop([idle(60_000), idle(), held(60_000)]);
  busy.facts.active = true;
  busy.scheduler.start(0);
  await busy.clock.advance(6250);
  assert.deepEqual(busy.at, [0, 3000, 6000, 6250]);
});

test('an idle device asks no more than three times a minute when Core holds its claims', async () => {
  const { clock, at, facts, scheduler } = loop(Array.from({ length: 500 }, () => held()));
  facts.takesMs = 20_000;
  scheduler.start();
  await clock.advance(3_600_000);
  assert.equal(at.length, Math.ceil((3_600_000 - 3000) / 20_250));

  const hinted = loop([held(60_000), held(600_000), held()]);
  hinted.scheduler.start(0);
  await hinted.clock.advance(360_000);
  assert.deepEqual(hinted.at, [0, 60_000, 360_000]);
});

test('nothing shortens a wait that Core asked for, and a person shortens only an idle one', async () => {
  const { clock, at, facts, scheduler } = loop([idle(), limited(30_000), failed, work]);
  scheduler.start(5000);
  scheduler.wake();
  await clock.advance(0);
  assert.deepEqual(at, [], 'a window that comes up waits for the first poll');
  scheduler.accelerate();
  await clock.advance(1000);
  scheduler.wake();
  await clock.advance(0);
  assert.deepEqual(at, [0]);
  scheduler.accelerate();
  await clock.advance(0);
  assert.deepEqual(at, [0, 1000]);

  // A 429.
  for (const hurry of ['wake', 'accelerate', 'resetBackoff'] as const) scheduler[hurry]();
  await clock.advance(29_999);
  assert.equal(at.length, 2);
  await clock.advance(1);
  assert.deepEqual(at, [0, 1000, 31_000]);

  // A failure: another account begins anew.
  scheduler.accelerate();
  await clock.advance(0);
  assert.equal(at.length, 3);
  scheduler.resetBackoff();
  facts.coolDownMs = 7000;
  await clock.advance(0);
  assert.equal(at.length, 3, 'the pause of another reader');
  await clock.advance(6999);
  facts.coolDownMs = 0;
  await clock.advance(1);
  assert.deepEqual(at, [0, 1000, 31_000, 38_000]);
  assert.equal(scheduler.state.failures, 0);
});

test('a pause sends nothing and ends at once', async () => {
  const { clock, at, facts, scheduler } = loop();
  facts.pause = 'hidden';
  scheduler.start(0);
  await clock.advance(3_601_000);
  assert.deepEqual(at, []);
  facts.pause = null;
  scheduler.wake();
  await clock.advance(0);
  assert.deepEqual(at, [3_601_000]);
});

test('an abandoned poll says nothing about Core, except that it asked for a pause', async () => {
  const { clock, at, facts, signals, scheduler } = loop([failed, work, limited(20_000), work]);
  scheduler.start(0);
  await clock.advance(0);
  facts.takesMs = 20_000;
  await clock.advance(3000);
  assert.equal(scheduler.state.running, true);
  assert.equal(scheduler.interrupt('paused'), false, 'something still waits for this device');
  facts.pause = 'hidden';
  assert.equal(scheduler.interrupt('paused'), true);
  assert.equal(signals[1]?.aborted, true);
  assert.equal(scheduler.interrupt('sleep'), false);
  await settle();
  assert.deepEqual([scheduler.state.running, scheduler.state.failures], [false, 1]);

  facts.pause = null;
  await clock.advance(3000);
  assert.equal(scheduler.interrupt('sleep'), true);
  facts.takesMs = 0;
  await clock.advance(19_999);
  assert.deepEqual(at, [0, 3000, 6000]);
  await clock.advance(1);
  assert.deepEqual(at, [0, 3000, 6000, 26_000]);
});

test('another account does not wait for the answer to the last one', async () => {
  const { clock, at, facts, signals, scheduler } = loop([failed]);
  facts.takesMs = 20_000;
  scheduler.start(0);
  await clock.advance(0);
  scheduler.resetBackoff();
  assert.equal(signals[0]?.aborted, true);
  await clock.advance(3000);
  assert.deepEqual([at, scheduler.state.failures], [[0, 3000], 0]);
});

test('a stop ends the poll in flight, and a new start goes on', async () => {
  const { clock, at, facts, signals, scheduler } = loop();
  facts.takesMs = 20_000;
  scheduler.start(0);
  scheduler.start(0);
  await clock.advance(0);
  scheduler.stop();
  scheduler.stop();
  assert.equal(signals[0]?.aborted, true);
  scheduler.accelerate();
  await clock.advance(100_000);
  assert.deepEqual(at, [0]);
  assert.equal(clock.waiting, 0);
  scheduler.start(0);
  await clock.advance(0);
  assert.equal(at.length, 2);
});

test('neither a clock set back nor an hour of sleep keeps the loop still', async () => {
  const { clock, at, scheduler } = loop([idle(300_000), idle(300_000)]);
  scheduler.start(0);
  await clock.advance(0);
  clock.set(clock.now() - 86_400_000);
  scheduler.wake();
  await clock.advance(0);
  assert.equal(at.length, 2);
  clock.set(clock.now() + 3_600_000);
  scheduler.wake();
  await clock.advance(0);
  assert.equal(at.length, 3);
});

test('the log tells of a new cadence once', async () => {
  const { clock, log, scheduler } = loop([unreachable(), unreachable(), limited(9000), limited(null), failed, failed]);
  scheduler.start(0);
  await clock.advance(600_000);
  assert.deepEqual(log.lines, [
    'warn: Core desktop device poll failed (No.); backing off, next attempt in 0s.',
    'warn: Core desktop device poll failed (No.); backing off, next attempt in 1s.',
    'warn: Core desktop device poll rate-limited (Slow.); honoring Retry-After, next attempt in 12s.',
    'warn: Core desktop device poll rate-limited (Slow.); next attempt in 24s.',
    'warn: Core desktop device poll failed (No.); backing off, next attempt in 48s.',
    'warn: Core desktop device poll failed (No.); backing off, next attempt in 96s.',
    'info: Core desktop device poll recovered; polling every 3s.',
  ]);
});

test('a poll that throws has failed', async () => {
  const clock = new TestClock();
  const log = recordingLog();
  const poll = () => Promise.reject(new Error('Broken.'));
  const scheduler = new DevicePollScheduler({ poll, pauseReason: () => null, coolDownMs: () => 0, log, clock });
  scheduler.start(0);
  await clock.advance(0);
  assert.equal(scheduler.state.failures, 1);
  assert.match(log.lines[0] ?? '', /failed \(Broken\.\)/);
});
