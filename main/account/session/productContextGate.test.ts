import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ProductContextRefreshGate } from './productContextGate.ts';

const SECOND = 1_000;

function gateAt(now: number) {
  const clock = { now };
  const gate = new ProductContextRefreshGate({ now: () => clock.now, minIntervalMs: 10 * SECOND });
  const waits = () => (gate.nextAllowedAt() - clock.now) / SECOND;
  const due = (change = {}) => gate.due({ visible: true, hasContext: true, coolDownMs: 0, ...change });
  return { clock, gate, waits, due };
}

test('failures make the next background read wait longer, until one succeeds', () => {
  const { gate, waits } = gateAt(1_000_000);
  gate.noteAttempt();
  assert.equal(waits(), 30);
  const steps = [30, 60, 120, 240, 480, 600, 600].map(() => {
    gate.noteFailure({ status: 500 });
    return waits();
  });
  assert.deepEqual(steps, [30, 60, 120, 240, 480, 600, 600]);
  gate.noteSuccess();
  assert.equal(waits(), 30);
});

test('a Retry-After holds it back, for a quarter of an hour at most', () => {
  for (const [failure, seconds] of [
    [{ status: 429, retryAfterMs: 120 * SECOND }, 120],
    [{ status: 429 }, 30],
    [{ status: 503, retryAfterMs: 3_600 * SECOND }, 900],
    [{ status: 503, retryAfterMs: Number.NaN }, 30],
  ] as const) {
    const { gate, waits } = gateAt(1_000_000);
    gate.noteAttempt();
    gate.noteFailure(failure);
    assert.equal(waits(), seconds);
  }
});

test('without a context the wait stays short, and ends with the outage', () => {
  const { clock, gate, due } = gateAt(1_000_000);
  gate.noteAttempt();
  for (let failures = 0; failures < 5; failures++) gate.noteFailure({ status: 503 });
  clock.now += 30 * SECOND;
  assert.deepEqual([due(), due({ hasContext: false })], [false, true]);
  gate.noteAttempt();
  assert.equal(due({ hasContext: false }), false);
  gate.noteRecovery();
  assert.equal(due({ hasContext: false }), true);
  gate.noteFailure({ status: 429 });
  gate.noteRecovery();
  assert.equal(due({ hasContext: false }), false, 'Core asked for a pause');
});

test('it reads for a window that is seen, and once for a hidden one', () => {
  const { clock, gate, due } = gateAt(1_000_000);
  assert.equal(due({ visible: false, hasContext: false }), true);
  assert.equal(due({ visible: false }), false);
  assert.equal(due({ coolDownMs: 1 }), false);
  gate.noteAttempt();
  assert.equal(due(), false);
  clock.now += 30 * SECOND;
  assert.equal(due(), true);
  assert.equal(due({ visible: false, hasContext: false }), false);
  gate.noteAttempt();
  clock.now -= 3_600 * SECOND;
  assert.equal(due(), true, 'a clock set back must not stop it for an hour');
  gate.reset();
  assert.equal(due({ visible: false, hasContext: false }), true);
});
