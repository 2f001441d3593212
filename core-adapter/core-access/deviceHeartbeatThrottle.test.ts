import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { test } from 'node:test';
import { recordingLog } from '../../shared/log.ts';
import { TestClock } from '../../shared/testClock.ts';
import { DeviceHeartbeatThrottle, type HeartbeatAnswer } from './deviceHeartbeatThrottle.ts';

const MINUTE = 60_000;
const sha256Hex = (text: string) => createHash('sha256').update(text).digest('hex');
const ok: HeartbeatAnswer = { ok: true, status: 200 };

function setUp() {
  const clock = new TestClock();
  const log = recordingLog();
  return { clock, log, throttle: new DeviceHeartbeatThrottle({ sha256Hex, clock, log }) };
}

test('failures back off, and each streak is logged once', async () => {
  const { clock, log, throttle } = setUp();
  const script: [HeartbeatAnswer | Error, string, number][] = [
    [new Error('offline'), 'failed', MINUTE],
    [{ ok: false, status: 500 }, 'failed', 2 * MINUTE],
    [{ ok: false, status: 429 }, 'rate-limited', MINUTE],
    [{ ok: false, status: 429, retryAfter: '90' }, 'rate-limited', 1.5 * MINUTE],
    [{ ok: false, status: 429, retryAfter: '5' }, 'rate-limited', MINUTE],
    [{ ok: false, status: 500 }, 'failed', 4 * MINUTE],
    [{ ok: false, status: 500 }, 'failed', 8 * MINUTE],
    [{ ok: false, status: 500 }, 'failed', 10 * MINUTE],
    [ok, 'sent', MINUTE],
    [ok, 'sent', MINUTE],
    [{ ok: false, status: 503 }, 'failed', MINUTE],
  ];
  for (const [answer, result, wait] of script) {
    const send = async () => {
      if (answer instanceof Error) throw answer;
      return answer;
    };
    assert.equal(await throttle.run('token', send), result);
    await clock.advance(wait - 1);
    assert.equal(await throttle.run('token', async () => assert.fail('too early')), 'skipped');
    await clock.advance(1);
  }
  assert.deepEqual(log.lines, [
    'warn: Desktop device heartbeat skipped: offline; retrying in 60s.',
    'warn: Desktop device heartbeat rate limited (HTTP 429); pausing 60s.',
    'info: Desktop device heartbeat recovered.',
    'warn: Desktop device heartbeat skipped: HTTP 503; retrying in 60s.',
  ]);
});

test('callers share a heartbeat, and an answer for an old token changes nothing', async () => {
  const { clock, throttle } = setUp();
  const answers: ((answer: HeartbeatAnswer) => void)[] = [];
  const send = () => new Promise<HeartbeatAnswer>(resolve => answers.push(resolve));
  assert.equal(await throttle.run('', send), 'skipped');
  const [first, second] = [throttle.run('old', send), throttle.run('old', send)];
  const other = throttle.run('new', send);
  assert.equal(answers.length, 2);
  answers[0]?.(ok);
  assert.deepEqual(await Promise.all([first, second]), ['skipped', 'skipped']);
  assert.equal(throttle.lastSentAt(), 0);
  answers[1]?.(ok);
  assert.equal(await other, 'sent');
  assert.equal(throttle.lastSentAt(), clock.now());
  throttle.reset();
  assert.equal(throttle.lastSentAt(), 0);
});

test('a heartbeat sent elsewhere counts, also before the first own one', async () => {
  const { clock, throttle } = setUp();
  throttle.noteSentElsewhere();
  assert.equal(throttle.lastSentAt(), clock.now());
  assert.equal(await throttle.run('token', async () => ok), 'skipped');
  await clock.advance(MINUTE);
  assert.equal(await throttle.run('token', async () => ok), 'sent');
});
