import assert from 'node:assert/strict';
import { test } from 'node:test';
import { coreErrorCode, coreErrorMessage } from './coreErrorBody.ts';
import { parseRetryAfterMs, retryAfterMsFromCoreBody } from './retryAfter.ts';

test('the code and the words of a refusal', () => {
  const cases: [unknown, string | null, string | null][] = [
    [{ code: 'a_b', error: { code: 'inner' } }, 'a_b', null],
    [{ code: ' ', error: { code: 'inner', message: 'Inner.' } }, 'inner', 'Inner.'],
    [{ code: 7, error: 'feature_disabled' }, 'feature_disabled', 'feature_disabled'],
    [{ error: 'Not now.' }, null, 'Not now.'],
    [{ error: `a${'b'.repeat(96)}` }, null, `a${'b'.repeat(96)}`],
    [{ message: '', error: { detail: 'Deep.' }, detail: 'Top.' }, null, 'Top.'],
    [{ error: { detail: 'Deep.' } }, null, 'Deep.'],
    [{ error: null, message: 'Top.' }, null, 'Top.'],
    [Object.create({ code: 'inherited', message: 'inherited' }), null, null],
    ['<html>', null, null],
    [[{ code: 'x' }], null, null],
    [null, null, null],
    [undefined, null, null],
  ];
  for (const [body, code, message] of cases) {
    assert.equal(coreErrorCode(body), code, JSON.stringify(body));
    assert.equal(coreErrorMessage(body), message, JSON.stringify(body));
  }
});

test('a Retry-After header', () => {
  const now = Date.parse('1994-11-06T08:49:00Z');
  const cases: [unknown, number | null][] = [
    ['5', 5000],
    [' 1.2345 ', 1235],
    [0, 0],
    [2.5, 2500],
    ['Sun, 06 Nov 1994 08:49:37 GMT', 37_000],
    ['Sunday, 06-Nov-94 08:49:37 GMT', 37_000],
    ['Sun Nov  6 08:49:37 1994', 37_000],
    ['Sun, 06 Nov 1994 08:00:00 GMT', 0],
    ['Sun, 99 Nov 1994 08:00:00 GMT', null],
    ['9'.repeat(400), null],
    ...['', '-5', '1e3', '5s', 'soon', '2024-01-01', Number.NaN, -1, null, undefined, {}, ['5']].map(
      (value): [unknown, null] => [value, null],
    ),
  ];
  for (const [value, ms] of cases) assert.equal(parseRetryAfterMs(value, now), ms, String(value));
});

test('the wait that a body names', () => {
  const cases: [unknown, number | null][] = [
    [{ retryAfterMs: 1500.5, error: { retryAfterMs: 1 } }, 1500.5],
    [{ retryAfterMs: -1, error: { retryAfterMs: 0 } }, 0],
    [{ retryAfterMs: 1e12 }, 900_000],
    [{ retryAfterMs: '5', error: { message: 'Busy, retry after 15s.' } }, 15_000],
    [{ message: 'Retry after 250 ms' }, 250],
    [{ message: 'retry after 2 seconds', error: { message: 'nothing' } }, 2000],
    [{ error: 'Please retry after 1.5' }, 1500],
    [{ error: 'retry after 99999999' }, 900_000],
    [{ error: 'retry after a while' }, null],
    ['retry after 5', null],
    [null, null],
  ];
  for (const [body, ms] of cases) assert.equal(retryAfterMsFromCoreBody(body), ms, JSON.stringify(body));
});
