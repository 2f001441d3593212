import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  decodeUser,
  parseDesktopAuthCallback,
  readAdminSsoReturn,
  returnToWithState,
  sanitizeDesktopAuthCallbackSource,
} from './callbackAddress.ts';

const LINK = 'veskbrell://auth/callback';
const CODE = 'c'.repeat(43);
const STATE = 's'.repeat(16);

test('only the callback of a sign-in is read, and only values that can be right', () => {
  const cases: [string, object | null][] = [
    [`  ${LINK}?code=${CODE}&state=${STATE}&provider=apple `, { provider: 'apple', code: CODE, state: STATE }],
    [`${LINK}?code=&provider=Apple#code=${CODE}&state=${STATE}`, { code: CODE, state: STATE }],
    [`${LINK}?code=${CODE}#code=${'d'.repeat(43)}`, { code: CODE }],
    [`${LINK}?code=${'c'.repeat(42)}&state=${STATE.slice(1)}`, { codeInvalid: true, state: '!invalid' }],
    [`${LINK}?state=${'s'.repeat(20)}.`, { state: '!invalid' }],
    [`${LINK}?authToken=late&token=first&user=nobody`, { token: 'first' }],
    [`${LINK}?auth_error=x&oauth_error=${'e'.repeat(201)}`, { error: 'e'.repeat(200) }],
    [LINK, {}],
    [`${LINK}?a=${'a'.repeat(16_384 - LINK.length - 3)}`, {}],
    [`${LINK}?a=${'a'.repeat(16_384 - LINK.length - 2)}`, null],
    ['veskbrell://auth/other?code=x', null],
    ['veskbrell://auth:1/callback', null],
    ['veskbrell://x@auth/callback', null],
    ['https://auth/callback', null],
    ['no address', null],
    ['', null],
  ];
  for (const [address, read] of cases) assert.deepEqual(parseDesktopAuthCallback(address), read, address.slice(0, 80));
});

test('a user comes as JSON in several wrappings', () => {
  const json = '{"id":"ü?"}';
  const base64url = Buffer.from(json).toString('base64url');
  for (const raw of [json, encodeURIComponent(json), base64url, Buffer.from(json).toString('base64')]) {
    assert.deepEqual(decodeUser(raw), { id: 'ü?' }, JSON.stringify(raw));
  }
  for (const raw of ['', '{', '%', '[]', 'nobody', Buffer.from('[1]').toString('base64')]) {
    assert.equal(decodeUser(raw), undefined, JSON.stringify(raw));
  }
});

test('what is logged and shown of the address holds no secret', () => {
  const secrets = `code=1&state=2&token=3&User=4&admin_grant=5&refresh_token=6&invite_code=7`;
  const cases: [string, string][] = [
    [`${LINK}?provider=google&${secrets}&error=no#${secrets}`, `${LINK}?provider=google&error=no`],
    [`${LINK}?${secrets}#${secrets}&page=1`, `${LINK}#page=1`],
    ['no address', ''],
  ];
  for (const [address, safe] of cases)
    assert.equal(sanitizeDesktopAuthCallbackSource(address).replace('?#', '#'), safe, JSON.stringify(address));
});

test('the state and the grant of an administrator travel in the query', () => {
  assert.equal(returnToWithState(LINK, STATE), `${LINK}?state=${STATE}`);
  assert.equal(returnToWithState('http://127.0.0.1:1/a?b=c', STATE), `http://127.0.0.1:1/a?b=c&state=${STATE}`);
  const grant = `vag_${'g'.repeat(43)}`;
  const none = { grant: '', error: '' };
  const cases: [string, object][] = [
    [`${LINK}?admin_grant=${grant}`, { grant, error: '' }],
    [
      `${LINK}?admin_grant=${grant}g&admin_grant_error=admin_role_required`,
      { grant: '', error: 'admin_role_required' },
    ],
    [`${LINK}?admin_grant_error=Admin`, none],
    [`${LINK}#admin_grant=${grant}`, none],
    ['no address', none],
  ];
  for (const [address, read] of cases) assert.deepEqual(readAdminSsoReturn(address), read, JSON.stringify(address));
});
