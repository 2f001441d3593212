import assert from 'node:assert/strict';
import { createHash, randomBytes } from 'node:crypto';
import { test } from 'node:test';
import { parseVeskBrellProductContextResponse } from '../../../core-adapter/core-access/productContext.ts';
import {
  AccountSessionsAnswer,
  BetaPolicyAnswer,
  SignupEmailCodeSent,
} from '../../../core-contracts/account/answers.ts';
import { accountRoutes, authRoutes, webAuthRoutes } from '../../../core-contracts/account/routes.ts';
import { DEVICE_CODE, DEVICE_CODE_REQUEST_ID, SIGN_IN_DEEP_LINK } from '../../../core-contracts/account/values.ts';
import { recordingLog } from '../../../shared/log.ts';
import { createLocalCore } from '../localCore.ts';
import { createTestDesktop } from '../testDesktop.ts';
import { signInAtPage } from './signInPage.ts';

test('a password opens a session, with its context, until it is signed out', async t => {
  const core = await createLocalCore();
  t.after(core.close);
  const desktop = createTestDesktop(core);
  const { email, password } = core.people.user;
  assert.equal((await desktop.login({ email, password: `${password}x` })).status, 401);
  assert.equal((await desktop.login({ email: ` ${email.toUpperCase()} `, password })).body.user.email, email);

  const context = () => desktop.ask(accountRoutes.productContext, accountRoutes.productContext.path());
  const first = await context();
  assert.equal(parseVeskBrellProductContextResponse(first.body).productForm, 'veskbrell_desktop_shell');
  const again = await desktop.ask(accountRoutes.productContext, accountRoutes.productContext.path(), {
    headers: { 'if-none-match': first.headers.get('etag')! },
  });
  assert.deepEqual([again.status, again.body], [304, '']);

  const sessions = await desktop.ask(authRoutes.sessions, authRoutes.sessions.path());
  const read = AccountSessionsAnswer(sessions.body)!.sessions;
  assert.deepEqual([read.length, read.filter(one => one.current).length], [4, 1]);

  assert.equal((await desktop.ask(authRoutes.logout, authRoutes.logout.path())).status, 200);
  const after = await context();
  assert.deepEqual([after.status, after.body.error.code], [401, 'auth_token_revoked']);
});

test('an account is opened with the code that the log shows, and an invite where one is needed', async t => {
  const log = recordingLog();
  const core = await createLocalCore({ log });
  t.after(core.close);
  const desktop = createTestDesktop(core);
  const { register, signupEmailCode, betaPolicy } = authRoutes;
  const email = 'new@example.test';

  assert.ok(
    SignupEmailCodeSent((await desktop.ask(signupEmailCode, signupEmailCode.path(), { body: { email } })).body),
  );
  const emailCode = /new@example\.test: your sign-up code is (\d{6})/.exec(log.lines.join('\n'))![1];
  const open = async (body: object) =>
    (await desktop.ask(register, register.path(), { body: { email, password: 'long enough', ...body } })).body;
  assert.equal((await open({ emailCode: 'wrong' })).error.code, 'signup_email_code_invalid');

  core.admin.set('beta', { inviteRequired: true });
  const policy = await desktop.ask(betaPolicy, betaPolicy.path());
  assert.equal(BetaPolicyAnswer(policy.body)?.policy.inviteRequired, true);
  assert.equal((await open({ emailCode })).error.code, 'signup_invite_invalid');
  core.admin.invites.put('ABCD1234', { code: 'ABCD1234', used: false, createdAt: '' });
  assert.equal((await open({ emailCode, inviteCode: 'abcd1234' })).user.name, 'new');
  assert.equal((await open({ emailCode })).error.code, 'signup_email_taken');
});

test('a browser brings back a code that only the starting device can exchange, once', async t => {
  const core = await createLocalCore();
  t.after(core.close);
  const desktop = createTestDesktop(core);
  const { deviceCodeStart, deviceCodeExchange } = authRoutes;
  const state = randomBytes(32).toString('base64url');
  const codeVerifier = randomBytes(48).toString('base64url');
  const codeChallenge = createHash('sha256').update(codeVerifier).digest('base64url');
  const { deviceId } = desktop;

  const start = { state, codeChallenge, codeChallengeMethod: 'S256', deviceId, provider: 'google' };
  const started = await desktop.ask(deviceCodeStart, deviceCodeStart.path(), { body: start });
  assert.match(started.body.requestId, DEVICE_CODE_REQUEST_ID);

  const config = async (return_to: string) =>
    (
      await desktop.ask(
        webAuthRoutes.providerConfig,
        webAuthRoutes.providerConfig.path({ provider: 'google', return_to }),
      )
    ).body;
  assert.equal((await config('https://elsewhere.test/')).error.code, 'auth_return_invalid');
  const { authUrl } = await config(`${SIGN_IN_DEEP_LINK}?state=${state}`);
  assert.match(await (await fetch(authUrl)).text(), /<input name="email"/);
  assert.equal(await signInAtPage(authUrl, 'cancels'), `${SIGN_IN_DEEP_LINK}?state=${state}&error=access_denied`);
  const back = new URL(await signInAtPage(authUrl, core.people.user));
  const code = back.searchParams.get('code')!;
  assert.match(code, DEVICE_CODE);
  assert.equal(back.searchParams.get('state'), state);

  const exchange = async (changes: object) => {
    const body = { code, codeVerifier, deviceId, state, ...changes };
    return (await desktop.ask(deviceCodeExchange, deviceCodeExchange.path(), { body })).body;
  };
  const forged = await exchange({ codeVerifier: randomBytes(48).toString('base64url') });
  assert.match(forged.error.message, /PKCE/);
  assert.match((await exchange({ deviceId: 'another' })).error.message, /device/);
  const session = await exchange({});
  assert.deepEqual([session.authenticated, session.user.email], [true, core.people.user.email]);
  assert.equal((await exchange({})).error.code, 'auth_code_used');
});
