import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestClock } from './testClock.ts';
import { type EndpointOutcome, UnavailableEndpointBackoff } from './unavailableEndpointBackoff.ts';

const MINUTE = 60_000;

test('each refusal in a row closes the route for longer', async () => {
  const clock = new TestClock();
  const gate = new UnavailableEndpointBackoff(clock);
  const left = (fresh = false) => gate.check({ scope: 'me', fresh })?.retryAfterMs ?? 0;
  assert.equal(left(), 0);
  for (const minutes of [1, 2, 4, 8, 10, 10]) {
    gate.record({ ok: false, status: 404, code: 'gone', error: 'Not here.' });
    assert.equal(left(), minutes * MINUTE);
    assert.equal(left(true), 0);
    await clock.advance(minutes * MINUTE - 1);
    assert.deepEqual(gate.check({ scope: 'me' }), { status: 404, code: 'gone', error: 'Not here.', retryAfterMs: 1 });
    await clock.advance(1);
    assert.equal(left(), 0);
  }
  gate.record({ ok: true, status: 200 });
  gate.record({ ok: false, status: 501 });
  assert.equal(left(), MINUTE);
  gate.record({ ok: true, status: 200 });
  assert.equal(left(), 0);
});

test('what an answer closes', () => {
  const cases: [Partial<EndpointOutcome>, number, number][] = [
    [{ status: 429, retryAfterMs: 5_000 }, 5_000, 5_000],
    [{ status: 429 }, MINUTE, 0],
    [{ status: 503, retryAfterMs: 5_000 }, MINUTE, 5_000],
    [{ status: 503, retryAfterMs: 5 * MINUTE }, 5 * MINUTE, 5 * MINUTE],
    [{ status: 429, retryAfterMs: 60 * MINUTE }, 15 * MINUTE, 15 * MINUTE],
    [{ status: 500, retryAfterMs: 5_000 }, 0, 0],
    [{ status: 401 }, 0, 0],
    [{ status: 0 }, 0, 0],
  ];
  for (const [outcome, wait, whenFresh] of cases) {
    const gate = new UnavailableEndpointBackoff(new TestClock());
    gate.check({ scope: 'me' });
    gate.record({ ok: false, status: 0, ...outcome });
    assert.equal(gate.check({ scope: 'me' })?.retryAfterMs ?? 0, wait, JSON.stringify(outcome));
    assert.equal(gate.check({ scope: 'me', fresh: true })?.retryAfterMs ?? 0, whenFresh, JSON.stringify(outcome));
    assert.equal(gate.check({ scope: null }), null);
    assert.equal(gate.check({ scope: 'me' }), null);
  }
});

test('a clock set back does not keep a route closed', () => {
  const clock = new TestClock();
  const gate = new UnavailableEndpointBackoff(clock);
  gate.check({ scope: 'me' });
  gate.record({ ok: false, status: 404 });
  clock.set(clock.now() - 24 * 60 * MINUTE);
  assert.equal(gate.check({ scope: 'me' }), null);
});
