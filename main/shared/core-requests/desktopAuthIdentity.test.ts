import assert from 'node:assert/strict';
import { test } from 'node:test';
import { authRoutes, webAuthRoutes } from '../../../core-contracts/account/routes.ts';
import {
  bearerTokenFromHeaders,
  buildDesktopPasswordAuthRequest,
  describeAuthFailurePayload,
  describeUnknownError,
  desktopAuthAccountUrl,
  desktopProductFormForPlatform,
  resolveDesktopAuthRealmMode,
} from './desktopAuthIdentity.ts';

const endpoints = { coreBaseUrl: ' https://core.test// ', bffBaseUrl: 'https://bff.test/' };
const web = { VESKBRELL_DESKTOP_AUTH_REALM: ' Web ' };

test('only the word "web" leaves the desktop realm', () => {
  assert.equal(resolveDesktopAuthRealmMode(web), 'web');
  for (const value of ['webview', '', undefined]) {
    assert.equal(
      resolveDesktopAuthRealmMode({ VESKBRELL_DESKTOP_AUTH_REALM: value }),
      'desktop',
      JSON.stringify(value),
    );
  }
});

test('the product form follows the platform unless a known one is named exactly', () => {
  const form = (platform: string, named?: string) =>
    desktopProductFormForPlatform(platform, { VESKBRELL_DESKTOP_PRODUCT_FORM: named });
  assert.equal(form('darwin'), 'veskbrell_desktop_macos');
  assert.equal(form('win32'), 'veskbrell_desktop_windows');
  assert.equal(form('freebsd'), 'veskbrell_desktop_shell');
  assert.equal(form('darwin', ' veskbrell_desktop_windows '), 'veskbrell_desktop_windows');
  assert.equal(form('linux', 'VESKBRELL_DESKTOP_MACOS'), 'veskbrell_desktop_shell');
});

test('a password sign-in names the desktop to Core, and nothing to the BFF', () => {
  const body = { email: 'a@b.test', password: 'p' };
  const input = { action: 'login', body, endpoints, platform: 'darwin' } as const;
  const atCore = buildDesktopPasswordAuthRequest({ ...input, env: {} });
  assert.equal(atCore.url, `https://core.test${authRoutes.login.path()}`);
  assert.deepEqual(atCore.init, {
    method: 'POST',
    headers: {
      Accept: 'application/json',
      'Content-Type': 'application/json',
      'X-Korrant-Client-Id': 'veskbrell-desktop',
      'X-Korrant-Product-Form': 'veskbrell_desktop_macos',
    },
    body: JSON.stringify(body),
  });
  const atBff = buildDesktopPasswordAuthRequest({ ...input, env: web });
  assert.equal(atBff.url, `https://bff.test${webAuthRoutes.login.path()}`);
  assert.deepEqual(Object.keys(atBff.init.headers), ['Accept', 'Content-Type']);
});

test('the account routes lie in the realm that signed in', () => {
  assert.equal(desktopAuthAccountUrl('logout-all', endpoints, {}), `https://core.test${authRoutes.logoutAll.path()}`);
  assert.equal(desktopAuthAccountUrl('sessions', endpoints, web), `https://bff.test${webAuthRoutes.sessions.path()}`);
  assert.equal(desktopAuthAccountUrl({ session: 'a/b' }, endpoints, {}), 'https://core.test/v1/auth/sessions/a%2Fb');
});

test('the presented token is found in any form of headers', () => {
  const cases: [unknown, string][] = [
    [[['AUTHORIZATION', 'bearer    tok-1 ']], 'tok-1'],
    [new Headers({ Authorization: 'Bearer tok-2' }), 'tok-2'],
    [{ authorization: 'Bearer old', Authorization: 'Bearer new' }, 'new'],
    [{ Authorization: 'Basic dXNlcg==' }, ''],
    [{ Authorization: 'Bearer ' }, ''],
    [{ Accept: 'x' }, ''],
    [undefined, ''],
  ];
  for (const [headers, token] of cases) assert.equal(bearerTokenFromHeaders(headers), token, JSON.stringify(headers));
});

test('a refusal reads as one line', () => {
  const cases: [number, unknown, string][] = [
    [401, { error: { code: 'auth_no', message: 'auth_no: wrong' } }, 'auth_no: wrong (HTTP 401)'],
    [400, { error: { code: 'auth_no' }, code: 'outer' }, 'auth_no: Request failed (HTTP 400)'],
    [500, { error: 'plain words', message: 'later' }, 'plain words (HTTP 500)'],
    [0, { detail: ' two\n lines ' }, 'two lines'],
    [-1, ['list'], 'Request failed'],
  ];
  for (const [status, data, text] of cases)
    assert.equal(describeAuthFailurePayload(status, data), text, JSON.stringify(status));
  assert.equal(describeUnknownError(new TypeError('')), 'TypeError');
  assert.equal(describeUnknownError({ message: 'from a record' }), 'from a record');
  assert.equal(describeUnknownError(Object.create(null)), 'Error');
  assert.equal(describeUnknownError([Object.create(null)]), 'Error');
  assert.equal(describeUnknownError(undefined), 'undefined');
  assert.equal(describeUnknownError('x'.repeat(500)).length, 400);
});

test('no description carries a credential', () => {
  const token = 'eyJhbGciOi.eyJzdWIiOi.c2lnbmF0dXJl';
  const cases: [string, string][] = [
    ['Refused: Authorization: Bearer abc.def', 'Refused: Authorization=[redacted] [redacted]'],
    [`token ${token} expired`, 'token [redacted] expired'],
    ['wrong password = hunter2 here', 'wrong password=[redacted] here'],
    ['api_key:k1 API-KEY=k2', 'api_key=[redacted] API-KEY=[redacted]'],
    ['bad refresh_token=abc', 'bad refresh_token=[redacted]'],
    ['{"password":"two words"}', '{"password=[redacted]}'],
  ];
  for (const [message, text] of cases) {
    assert.equal(describeUnknownError(new Error(message)), text);
    assert.equal(describeAuthFailurePayload(0, { error: { message } }), text);
  }
});
