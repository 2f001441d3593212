import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  classifyAuthSessionFailure,
  normalizeAuthSessionInvalidation,
  readPushedSessionRevocation,
} from './authSessionFailure.ts';

const LEGACY = 'The Gateway token is invalid.';

test('only a 401 that names the end of the session proves it', () => {
  const rows: [number, unknown, object | null][] = [
    [401, { error: { code: ' AUTH_JWT_EXPIRED ' } }, { code: 'auth_jwt_expired', reason: 'expired' }],
    [401, { code: 'auth_token_revoked' }, { code: 'auth_token_revoked', reason: 'signed_out_elsewhere' }],
    [401, { error_code: 'invalid_token' }, { code: 'invalid_token', reason: 'invalid' }],
    [401, { error: LEGACY }, { code: 'auth_gateway_token_invalid', reason: 'invalid' }],
    [401, { error: { code: ' ', detail: LEGACY } }, { code: 'auth_gateway_token_invalid', reason: 'invalid' }],
    [401, { error: { code: 'admin_login_invalid', message: LEGACY } }, null],
    [401, { error: { code: 'constructor' } }, null],
    [401, { message: 'Sign in first.' }, null],
    [401, [{ code: 'auth_token_revoked' }], null],
    [401, 'auth_token_revoked', null],
    [403, { code: 'auth_token_revoked' }, null],
    [200, { code: 'auth_token_revoked' }, null],
    [0, null, null],
  ];
  for (const [status, body, expected] of rows) {
    assert.deepEqual(classifyAuthSessionFailure(status, body), expected, JSON.stringify(body));
  }
});

test('a revocation is found wherever Core puts it into an answer', () => {
  const revoked = { type: 'session.revoked' };
  const told = (code: string, reason: string, byDeviceModel: string | null = null) => ({ code, reason, byDeviceModel });
  const plain = told('auth_product_session_revoked', 'signed_out_elsewhere');
  const model = 'MacBook Pro M3 Pro';
  const named = told(plain.code, plain.reason, model);
  const filler = (count: number) => Array(count).fill({ type: 'other' });
  const rows: [unknown, object | null][] = [
    [revoked, plain],
    [{ type: ' Session.Expired ' }, told('auth_product_session_expired', 'expired')],
    [{ ...revoked, reason: 'expired' }, plain],
    [{ ...revoked, reason: 'expired', code: 'Other_Code' }, told('other_code', 'expired')],
    [{ ...revoked, code: 'two words' }, plain],
    [{ event: { ...revoked, byDevice: { deviceModel: ` MacBook\n Pro  M3 Pro ` } } }, named],
    [{ ...revoked, byDevice: { deviceModel: null, device_model_coarse: model }, deviceModel: 'Other' }, named],
    [{ ...revoked, deviceModelCoarse: model }, named],
    [{ ...revoked, deviceModel: 'a@b' }, plain],
    [{ ...revoked, deviceModel: 'M'.repeat(41) }, plain],
    [{ session_revoked: { deviceModel: model } }, named],
    [{ sessionRevoked: { type: 'other' }, events: [revoked] }, null],
    [{ events: [...filler(49), revoked] }, plain],
    [{ events: [...filler(50), revoked] }, null],
    [{ ok: true, generation: 'dq_1' }, null],
    [[revoked], null],
  ];
  for (const [body, expected] of rows) {
    assert.deepEqual(readPushedSessionRevocation(body), expected, JSON.stringify(body));
  }
});

test('an end that came over a border keeps what reads', () => {
  const end = { code: ' Token_Expired ', reason: 'expired' };
  assert.deepEqual(normalizeAuthSessionInvalidation({ ...end, byDeviceModel: 'a@b', token: 'x' }), {
    code: 'token_expired',
    reason: 'expired',
  });
  assert.deepEqual(normalizeAuthSessionInvalidation({ reason: 'invalid', byDeviceModel: 'Mac  mini' }), {
    code: '',
    reason: 'invalid',
    byDeviceModel: 'Mac mini',
  });
  for (const value of [{ ...end, reason: 'tired' }, { ...end, code: 'two words' }, [end], null]) {
    assert.equal(normalizeAuthSessionInvalidation(value), null, JSON.stringify(value));
  }
});
