import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DesktopAuthCallback } from './callbackAddress.ts';
import { pkceChallengeForVerifier } from './desktopDeviceCodeLogin.ts';
import {
  AUTH_CALLBACK_MAX_PENDING,
  AUTH_CALLBACK_STATE_TTL_MS,
  authCallbackAction,
  authCallbackRejectionMessage,
  CONSUMED_MEMORY,
  DesktopLoginStates,
} from './desktopLoginStates.ts';

function statesAt(now = 1_000) {
  const clock = { now };
  const states = new DesktopLoginStates({ now: () => clock.now });
  const reason = (state?: string) => {
    const verdict = states.consume(state);
    return verdict.ok ? 'ok' : verdict.reason;
  };
  return { clock, states, reason };
}

test('a state is taken once, by the callback that brings it', () => {
  const { states, reason } = statesAt();
  assert.equal(reason(), 'no_pending_login');
  const { state, codeChallenge, expiresAt } = states.begin('google');
  assert.match(state, /^[\w-]{43}$/);
  assert.equal(expiresAt, 1_000 + AUTH_CALLBACK_STATE_TTL_MS);
  assert.equal(reason(), 'state_missing');
  for (const foreign of ['!invalid', 'x'.repeat(43)])
    assert.equal(reason(foreign), 'state_unknown', JSON.stringify(foreign));
  assert.equal(states.modeOf(state), 'device_code');
  states.markLegacy(state);
  states.markLegacy('unknown');
  const verdict = states.consume(state);
  assert.ok(verdict.ok);
  assert.deepEqual([verdict.provider, verdict.mode], ['google', 'legacy']);
  assert.equal(pkceChallengeForVerifier(verdict.codeVerifier), codeChallenge);
  assert.deepEqual([reason(state), states.modeOf(state)], ['state_used', null]);

  for (let more = 0; more < CONSUMED_MEMORY; more++) states.consume(states.begin('apple').state);
  assert.equal(reason(state), 'no_pending_login');
});

test('a state ends with its time, its cancellation, or too many later ones', () => {
  const { clock, states, reason } = statesAt();
  const first = states.begin('google').state;
  clock.now += 1;
  const others = Array.from({ length: AUTH_CALLBACK_MAX_PENDING - 1 }, () => states.begin('apple').state);
  assert.equal(states.nextExpiry(), 1_000 + AUTH_CALLBACK_STATE_TTL_MS);
  states.begin('apple');
  assert.equal(reason(first), 'state_unknown');
  states.cancel(others[0]!);
  assert.equal(reason(others[0]), 'state_unknown');
  clock.now += AUTH_CALLBACK_STATE_TTL_MS;
  assert.deepEqual([states.modeOf(others[1]), reason(others[1])], [null, 'state_expired']);
  assert.deepEqual([states.hasPending(), states.nextExpiry(), reason(others[2])], [false, null, 'no_pending_login']);
});

test('a callback asks for what its sign-in allows', () => {
  const code = 'c'.repeat(43);
  const cases: [DesktopAuthCallback, string, string][] = [
    [{ code }, 'exchange', 'code_in_legacy_callback'],
    [{ token: 't' }, 'token_in_code_callback', 'legacy_token'],
    [{ user: {}, error: 'e' }, 'token_in_code_callback', 'error'],
    [{ token: 't', error: 'e' }, 'token_in_code_callback', 'error'],
    [{ code, error: 'e' }, 'error', 'error'],
    [{ codeInvalid: true }, 'code_missing', 'code_in_legacy_callback'],
    [{ user: {} }, 'token_in_code_callback', 'token_missing'],
    [{}, 'code_missing', 'token_missing'],
  ];
  for (const [parsed, withCodes, legacy] of cases) {
    const asked = (['device_code', 'legacy'] as const).map(mode => {
      const action = authCallbackAction(parsed, mode);
      return action.kind === 'drop' ? action.reason : action.kind;
    });
    assert.deepEqual(asked, [withCodes, legacy]);
  }
  assert.match(authCallbackRejectionMessage('state_used', 'zh-CN').detail, /已经使用/);
  assert.match(authCallbackRejectionMessage('state_used', 'de').detail, /already used/);
});
