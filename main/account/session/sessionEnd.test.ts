import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { webAuthRoutes } from '../../../core-contracts/account/routes.ts';
import { accountOnCore } from '../testing/accountOnCore.ts';

async function signedIn(t: TestContext) {
  const on = await accountOnCore(t);
  const { email, password } = on.core.people.user;
  await on.account.passwordSignIn.handleAuthLogin(email, password);
  on.told.length = on.done.length = on.log.lines.length = 0;
  const token = on.account.session.token();
  /** A request like many others. */
  const ask = () => on.account.profile.fetchUserProfile(token);
  return { ...on, token, ask };
}

test('a session that Core has ended is told once, with its reason, and ends what it allowed', async t => {
  const { account, core, disk, told, done, log, system, views, token, ask } = await signedIn(t);
  views.push(
    { close: async reason => void done.push(`view closed: ${reason}`) },
    { close: () => Promise.reject(new Error('stuck')) },
  );
  core.revoke(token);
  await Promise.all([ask(), ask(), ask()]);

  assert.deepEqual(told, [
    {
      user: null,
      productContext: null,
      productContextFacts: told[0]?.productContextFacts,
      sessionInvalid: { code: 'auth_token_revoked', reason: 'signed_out_elsewhere' },
    },
  ]);
  assert.deepEqual(done, ['view closed: signed_out', 'attachments forgotten', 'runs forgotten', 'ended logout']);
  assert.deepEqual([system.badge, system.notifications.length], ['!', 1]);
  assert.deepEqual(log.lines, [
    'warn: Sign-in is no longer valid (auth_token_revoked); cleared the local session.',
    'info: Sign-in ended (signed_out_elsewhere): system notification shown.',
  ]);
  const { secrets, store } = disk.open();
  for (const key of ['userToken', 'desktopDeviceToken'])
    assert.equal(secrets.getStoredSecret(key), '', JSON.stringify(key));
  assert.deepEqual([store.has('userInfo'), account.productContext.currentProductContext()], [false, null]);
});

test('an answer that only looks like the end of the session leaves it alone', async t => {
  const { account, core, told, system, token, ask } = await signedIn(t);
  const answers: [number, unknown][] = [
    [401, { error: { code: 'admin_login_invalid', message: 'Gateway token is invalid' } }],
    [401, { error: { message: 'Sign in first.' } }],
    [401, '<html>auth_token_revoked</html>'],
    [403, { code: 'auth_token_revoked' }],
    [503, { code: 'session_expired' }],
    [200, { code: 'auth_token_revoked' }],
  ];
  for (const [status, body] of answers) {
    core.steer(webAuthRoutes.profile, { status, body, times: 1 });
    await ask();
  }
  const end = { code: 'auth_token_revoked', reason: 'signed_out_elsewhere', byDeviceModel: 'Mac mini' } as const;
  account.handlePushedRevocation('another', end);
  await account.session.whileSigningOut(async () => account.handlePushedRevocation(token, end));
  assert.deepEqual([account.session.token(), told, system.badge], [token, [], '']);

  account.handlePushedRevocation(token, end);
  assert.deepEqual(told[0]?.sessionInvalid, end);
  assert.match(system.notifications[0]?.body ?? '', /\(Mac mini\)/);
  await account.signOut.handleAuthLogout();
  assert.equal(system.badge, '');
});

test('the end of an older session is none of the one that is there now', async t => {
  const { account, core, told, token, ask } = await signedIn(t);
  const { email, password } = core.people.user;
  await account.passwordSignIn.handleAuthLogin(email, password);
  core.revoke(token);
  await ask();
  assert.notEqual(account.session.token(), '');
  assert.equal(told.length, 1);
});
