import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  buildDeviceCodeExchangeRequest,
  buildDeviceCodeStartRequest,
  createPkcePair,
  deviceCodeFailureMessage,
  interpretDeviceCodeExchange,
  interpretDeviceCodeStart,
  pkceChallengeForVerifier,
} from './desktopDeviceCodeLogin.ts';

const state = 's'.repeat(43);
const of = { coreBaseUrl: ' https://core.test// ', state, deviceId: 'device:1', platform: 'darwin', env: {} };

test('the challenge is the one of the standard', () => {
  // The example of RFC 7636.
  const verifier = 'dBjftJeZ4CVP-mB92K27uhbUJU1p1r_wW1gFWFOEjXk';
  assert.equal(pkceChallengeForVerifier(verifier), 'E9Melhoa2OwvFrEMTJguCHaoeK1t8URWbuGJSstw-cM');
  assert.equal(createPkcePair().verifier.length, 64);
  assert.throws(() => createPkcePair(() => 'v'.repeat(42)), { message: 'PKCE verifier has an invalid shape.' });
});

test('both requests name the desktop, and malformed values are never sent', () => {
  const codeChallenge = 'c'.repeat(43);
  const start = buildDeviceCodeStartRequest({ ...of, codeChallenge, provider: 'google' });
  assert.equal(start.url, 'https://core.test/v1/auth/device-code/start');
  assert.equal(
    start.init.body,
    JSON.stringify({ state, codeChallenge, codeChallengeMethod: 'S256', deviceId: 'device:1', provider: 'google' }),
  );
  const exchange = { ...of, code: 'd'.repeat(43), codeVerifier: 'v'.repeat(43) };
  const model = (deviceModel: string | null) =>
    buildDeviceCodeExchangeRequest({ ...exchange, deviceModel }).init.headers['X-Vesk-Device-Model'];
  assert.equal(model(' Mac mini M4 '), 'Mac mini M4');
  for (const none of [null, 'M'.repeat(41), 'Mac, mini', ''])
    assert.equal(model(none), undefined, JSON.stringify(none));
  const refused: [() => unknown, string][] = [
    [() => buildDeviceCodeStartRequest({ ...of, codeChallenge: '', state: 'x' }), 'Sign-in state'],
    [() => buildDeviceCodeStartRequest({ ...of, codeChallenge: 'x' }), 'PKCE challenge'],
    [() => buildDeviceCodeExchangeRequest({ ...exchange, code: 'x' }), 'Sign-in code'],
    [() => buildDeviceCodeExchangeRequest({ ...exchange, codeVerifier: 'x' }), 'PKCE verifier'],
    [() => buildDeviceCodeExchangeRequest({ ...exchange, deviceId: 'a b' }), 'Device id'],
  ];
  for (const [build, name] of refused) assert.throws(build, { message: `${name} has an invalid shape.` });
});

test("Core's answers are read to the letter", () => {
  const requestId = `dlr_${'0'.repeat(32)}`;
  const realm = 'auth_device_login_realm_required';
  const starts: [boolean, number, unknown, object][] = [
    [true, 200, { ok: true, requestId }, { kind: 'started', requestId }],
    [true, 200, { ok: true, requestId: requestId.toUpperCase() }, { code: 'auth_device_code_start_malformed' }],
    [true, 200, { ok: 1, requestId }, { code: 'auth_device_code_start_malformed' }],
    [false, 404, { message: 'Not found.' }, { kind: 'legacy' }],
    [false, 404, { error: { code: realm } }, { code: realm }],
    [false, 503, null, { code: '' }],
  ];
  for (const [ok, status, data, outcome] of starts) {
    const expected = 'kind' in outcome ? outcome : { kind: 'failed', status, ...outcome };
    assert.deepEqual(interpretDeviceCodeStart(ok, status, data), expected, JSON.stringify(ok));
  }
  const exchanges: [boolean, unknown, object][] = [
    [true, { authenticated: true, token: ' t ', user: [] }, { kind: 'session', token: 't', user: null }],
    [true, { authenticated: 'true', token: 't' }, { code: 'auth_device_code_exchange_malformed' }],
    [true, { authenticated: true, token: ' ' }, { code: 'auth_device_code_exchange_malformed' }],
    [false, { code: 'auth_code_used' }, { code: 'auth_code_used' }],
  ];
  for (const [ok, data, outcome] of exchanges) {
    const expected = 'kind' in outcome ? outcome : { kind: 'failed', status: 200, ...outcome };
    assert.deepEqual(interpretDeviceCodeExchange(ok, 200, data), expected, JSON.stringify(ok));
  }
  const words: [string, string, number, string][] = [
    ['auth_code_expired', 'en', 429, 'The sign-in timed out. Please sign in again.'],
    ['', 'en', 429, 'Too many sign-in attempts. Please try again shortly.'],
    ['constructor', 'zh-TW', 0, '登录没有完成，请从应用内重新登录。'],
  ];
  for (const [code, locale, status, text] of words)
    assert.equal(deviceCodeFailureMessage(code, locale, status), text, JSON.stringify(code));
});
