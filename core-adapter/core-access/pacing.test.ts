import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestClock } from '../../shared/testClock.ts';
import { createCoreActivity } from './coreActivity.ts';
import { coreReconnectDelayMs, readCoreUnavailable } from './coreReconnect.ts';
import { createCoreRequestMeter, noteCoreUrl } from './coreRequestMeter.ts';
import { createCoreUserCooldown } from './coreUserCooldown.ts';
import { RateLimitCircuit } from './rateLimitCircuit.ts';

test('a 429 pauses its origin and path alone', async () => {
  const clock = new TestClock();
  const warnings: string[] = [];
  const circuit = new RateLimitCircuit(message => warnings.push(message), clock);
  const url = 'https://core.test/api/x';
  assert.equal(circuit.trip(`${url}?a=1`, '5'), 5_000);
  assert.equal(circuit.blockedForMs(`${url}?b=2#c`), 5_000);
  assert.equal(circuit.blockedForMs('https://other.test/api/x'), 0);
  assert.equal(circuit.blockedForMs(`${url}/y`), 0);
  assert.equal(circuit.trip(url, '1'), 5_000, 'never shortened');
  assert.equal(circuit.trip(url, '7.5'), 7_500);
  assert.deepEqual(warnings, ['HTTP 429 from /api/x; pausing requests to it for 5s.']);
  await clock.advance(7_500);
  assert.equal(circuit.blockedForMs(url), 0);
  for (const [header, pause] of [
    [null, 60_000],
    ['soon', 60_000],
    ['0', 1_000],
  ] as const) {
    circuit.clear();
    assert.equal(circuit.trip(url, header), pause, JSON.stringify(header));
  }
  assert.equal(warnings.length, 4);
  assert.equal(circuit.trip('no address?x', '2'), 2_000);
  assert.equal(circuit.blockedForMs('no address#y'), 2_000);
  clock.set(clock.now() - 3_600_000);
  assert.equal(circuit.blockedForMs(url), 0, 'a clock set back');
});

test('the cool-down of a user only grows', async () => {
  const clock = new TestClock();
  const cooldown = createCoreUserCooldown(clock);
  assert.equal(cooldown.remainingMs(), 0);
  for (const [asked, pause] of [
    [0, 1_000],
    [30_000, 30_000],
    [3_600_000, 900_000],
    [null, 15_000],
    [Number.NaN, 15_000],
    [-1, 15_000],
    [Number.POSITIVE_INFINITY, 15_000],
  ] as const) {
    assert.equal(cooldown.trip(asked), pause, JSON.stringify(asked));
  }
  assert.equal(cooldown.remainingMs(), 900_000);
  await clock.advance(899_999);
  assert.equal(cooldown.remainingMs(), 1);
  cooldown.clear();
  assert.equal(cooldown.remainingMs(), 0);
});

test('the pulse of activity', async () => {
  const clock = new TestClock();
  const activity = createCoreActivity(clock);
  let heard = 0;
  const stop = activity.subscribe(() => {
    heard++;
    stop();
    throw new Error('a listener fails');
  });
  activity.subscribe(() => heard++);
  assert.equal(activity.active(), false);
  activity.note();
  activity.note();
  assert.equal(heard, 3);
  await clock.advance(89_999);
  assert.equal(activity.active(), true);
  assert.equal(activity.active(1_000), false);
  await clock.advance(1);
  assert.equal(activity.active(), false);
});

test('requests are counted only where that is switched on', async () => {
  const clock = new TestClock();
  const meter = createCoreRequestMeter(clock);
  const bases = { bff: 'https://bff.test', gateway: 'https://gateway.test' };
  meter.note('device');
  assert.deepEqual(meter.summary(), { enabled: false });
  meter.enable();
  meter.note('device');
  await clock.advance(60_000);
  for (const url of ['https://bff.test/a', 'https://gateway.test/a', 'https://gateway.test/b', 'https://else.test']) {
    noteCoreUrl(url, bases, meter);
  }
  assert.deepEqual(meter.summary(), {
    enabled: true,
    perMinute: 3,
    bySource: { bff: 1, gateway: 2, device: 0, runner: 0 },
  });
});

test('the wait before a reconnect', () => {
  const cases: [number, Parameters<typeof coreReconnectDelayMs>[1], number][] = [
    [1, { random: 0.5 }, 250],
    [1, { retryAfterMs: 4_000, random: 0.5 }, 4_000],
    [1, { retryAfterMs: 60_000 }, 10_000],
    [2, { random: 0 }, 1_000],
    [2, { random: 0.5 }, 900],
    [2, { random: 7 }, 800],
    [3, { random: 0 }, 2_000],
    [4, { random: 0, outageMs: 19_999 }, 3_000],
    [4, { random: 0, outageMs: 20_000 }, 4_000],
    [9, { random: -1, outageMs: 60_000 }, 10_000],
    [9, { random: 0.999, outageMs: 60_000 }, 8_002],
    [5_000, { random: 0, outageMs: 60_000 }, 10_000],
    [2, { retryAfterMs: 2_500, random: 0 }, 2_500],
  ];
  for (const [attempt, options, ms] of cases) {
    assert.equal(coreReconnectDelayMs(attempt, options), ms, `${attempt} ${JSON.stringify(options)}`);
  }
});

test('a Core that restarts or is away', () => {
  const cases: [number, unknown, string | null, ReturnType<typeof readCoreUnavailable>][] = [
    [503, { code: 'CORE_RESTARTING', retryAfterMs: 2_000 }, '9', { restarting: true, retryAfterMs: 2_000 }],
    [
      502,
      { code: 'x', error: { code: 'core_restarting', retryAfterMs: 700 } },
      null,
      { restarting: true, retryAfterMs: 700 },
    ],
    [200, { code: 'core_restarting' }, '60', { restarting: true, retryAfterMs: 10_000 }],
    [503, {}, '1.5', { restarting: false, retryAfterMs: 1_500 }],
    [503, null, 'Sun, 06 Nov 1994 08:49:37 GMT', { restarting: false, retryAfterMs: null }],
    [503, { retryAfterMs: -1 }, null, { restarting: false, retryAfterMs: null }],
    [502, { retryAfterMs: 5 }, '5', { restarting: false, retryAfterMs: null }],
    [0, undefined, null, { restarting: false, retryAfterMs: null }],
    [504, '<html>', '5', { restarting: false, retryAfterMs: null }],
    [500, { code: 'internal' }, '5', null],
    [429, {}, '5', null],
  ];
  for (const [status, body, header, expected] of cases) {
    assert.deepEqual(readCoreUnavailable(status, body, header), expected, `${status} ${JSON.stringify(body)}`);
  }
});
