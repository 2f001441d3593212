import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { AccountSessionsAnswer } from '../../../core-contracts/account/answers.ts';
import { authRoutes } from '../../../core-contracts/account/routes.ts';
import { deviceBffRoutes } from '../../../core-contracts/device-node/routes.ts';
import { settle } from '../../../shared/testClock.ts';
import { until } from '../../../shared/testing/until.ts';
import { accountOnCore } from '../testing/accountOnCore.ts';

async function signedIn(t: TestContext) {
  const on = await accountOnCore(t);
  const { user } = on.core.people;
  const signIn = (person = user) => on.account.passwordSignIn.handleAuthLogin(person.email, person.password);
  await signIn();
  on.told.length = on.done.length = on.log.lines.length = 0;
  const token = on.account.session.token();
  /** What Core tells whoever still presents the token. */
  const endedWith = () => on.core.accounts.byToken(token)?.endedWith ?? null;
  /** No answer to a sign-out, as from a Core out of reach. */
  const loseCore = () => on.core.steer(authRoutes.logout, { until: new Promise(() => {}) });
  return { ...on, signIn, token, endedWith, loseCore };
}

test('a sign-out ends the session here and at Core, and is no alarm', async t => {
  const { account, core, disk, told, done, log, system, token, endedWith } = await signedIn(t);
  core.steer(deviceBffRoutes.unlink, { status: 401, body: { code: 'auth_token_revoked' }, times: 1 });
  assert.deepEqual(await account.signOut.handleAuthLogout(), { success: true });
  assert.equal(endedWith(), 'auth_token_revoked');
  assert.deepEqual(done, [
    'hidden starts forgotten',
    'runs stopped for auth_logout',
    'attachments forgotten',
    'runs forgotten',
    'ended logout',
  ]);
  assert.deepEqual([told.length, told[0]?.user, told[0]?.sessionInvalid], [1, null, undefined]);
  assert.deepEqual([system.badge, system.notifications, account.pendingSignOut.pending()], ['', [], 0]);
  assert.deepEqual(log.lines, [
    'warn: Desktop device unlink skipped during logout: Unlink failed (HTTP 401)',
    'info: User logged out',
  ]);
  assert.equal(disk.open().secrets.getStoredSecret('userToken'), '');
  assert.equal((await account.signOut.handleAuthLogout()).success, true, 'also when nobody is signed in');
  assert.equal(core.accounts.byToken(token)?.endedWith, 'auth_token_revoked');
});

test('a sign-out while Core is out of reach survives a restart, and is told as soon as Core answers', async t => {
  const first = await signedIn(t);
  const { account, core, clock, disk, log, runs, token, endedWith } = first;
  runs.success = false;
  const findCore = first.loseCore();
  const leaving = account.signOut.handleAuthLogout();
  await core.requestTo(authRoutes.logout);
  assert.equal(account.session.token(), token);
  await clock.advance(4_000);
  assert.deepEqual([await leaving, account.session.token()], [{ success: true }, '']);
  assert.deepEqual(log.lines, [
    'warn: Logout continues without Assistant Run reconciliation (Core unreachable?): A running answer could not be stopped.',
    'warn: Core session revocation deferred during logout: timed out after 4000 ms',
    'info: Sign-out: Core revocation queued (1 pending); it is sent when the network is back.',
    'info: User logged out',
  ]);
  account.stop();
  assert.equal(`${disk.filesAsText()}${log.lines}`.includes(token), false);

  findCore();
  core.forgetRequests();
  core.steer(authRoutes.logout, { status: 429, headers: { 'retry-after': '20' }, times: 1 });
  core.steer(authRoutes.logout, { status: 503, body: {}, times: 1 });
  const next = await accountOnCore(t, { restarts: first });
  const sent = () => core.requests(authRoutes.logout).length;
  assert.equal(await next.account.pendingSignOut.flush(), 1);
  next.system.wake();
  assert.equal(await next.account.pendingSignOut.flush(), 1);
  assert.deepEqual([sent(), endedWith()], [2, null], 'neither a 503 nor a 429 is an answer');
  next.system.wake();
  assert.equal(await next.account.pendingSignOut.flush(), 1);
  assert.equal(sent(), 2, 'the pause that Core asked for holds');

  await clock.advance(20_000);
  next.system.isOnline = false;
  await clock.advance(2_000);
  next.system.isOnline = true;
  await clock.advance(2_000);
  await until('Core has heard of each sign-out', () => next.account.pendingSignOut.pending() === 0);
  assert.equal(endedWith(), 'auth_token_revoked');
});

test('whoever quits in the middle of a sign-out does not come back signed in', async t => {
  const first = await signedIn(t);
  const { account, core, endedWith, loseCore } = first;
  const findCore = loseCore();
  void account.signOut.handleAuthLogout();
  await core.requestTo(authRoutes.logout);
  account.stop();
  findCore();

  const next = await accountOnCore(t, { restarts: first });
  assert.deepEqual([next.account.session.token(), next.account.session.user()], ['', null]);
  assert.equal(await next.account.pendingSignOut.flush(), 0);
  assert.ok(next.done.includes('ended logout'), 'what it allowed may have outlived the process');
  assert.equal(endedWith(), 'auth_token_revoked');
});

test('nobody is signed in before what the last one allowed has ended', async t => {
  const { account, core, ends, done, signIn } = await signedIn(t);
  const heard = Promise.withResolvers<void>();
  ends.heard = heard.promise;
  await account.signOut.handleAuthLogout();
  core.forgetRequests();
  const next = signIn();
  await core.requestTo(authRoutes.login);
  done.splice(0);
  await new Promise(resolve => setTimeout(resolve, 50));
  assert.deepEqual([account.session.token(), done], ['', []]);
  heard.resolve();
  assert.equal((await next).success, true);
  assert.equal(done[0], 'ended logout');
});

test('a sign-in during a sign-out stands, and what the session before allowed still ends', async t => {
  const { account, core, clock, told, done, system, signIn, token, endedWith, loseCore } = await signedIn(t);
  const findCore = loseCore();
  const leaving = account.signOut.handleAuthLogout();
  await core.requestTo(authRoutes.logout);
  findCore();
  assert.equal((await signIn()).success, true);
  const stands = account.session.token();
  await clock.advance(4_000);
  await leaving;
  assert.deepEqual([account.session.token() === stands, stands === token], [true, false]);
  assert.equal(done.includes('ended account_switch'), true);
  assert.equal(done.includes('ended logout'), false);
  assert.deepEqual([told.length, told[0]?.user?.id, endedWith()], [1, core.people.user.userId, 'auth_token_revoked']);
  assert.equal(system.badge, '');
});

test('who is back while their work from before is still being stopped keeps their views and this computer', async t => {
  const { account, core, runs, views, signIn, endedWith } = await signedIn(t);
  const stopped = Promise.withResolvers<void>();
  runs.stopped = stopped.promise;
  const leaving = account.signOut.handleAuthLogout();
  runs.stopped = Promise.resolve();
  assert.equal((await signIn()).success, true);
  const closed: string[] = [];
  views.push({ close: async reason => closed.push(reason) });
  stopped.resolve();
  await leaving;
  assert.deepEqual([closed, core.requests(deviceBffRoutes.unlink)], [[], []]);
  assert.equal(endedWith(), 'auth_token_revoked');
});

test('the devices of the account are listed, and one of them signed out', async t => {
  const { account, core, token } = await signedIn(t);
  const { handleAuthSessions, handleAuthRevokeSession } = account.signOut;
  const listed = await handleAuthSessions();
  const sessions = AccountSessionsAnswer(listed.payload)!.sessions;
  const other = sessions.find(one => !one.current)!;
  core.forgetRequests();
  for (const id of ['psess_12', other.sessionId.toUpperCase(), `${other.sessionId}0`, null, '../logout']) {
    assert.deepEqual(
      await handleAuthRevokeSession(id),
      { success: false, status: 400, error: 'Invalid session id' },
      JSON.stringify(id),
    );
  }
  assert.deepEqual(core.requests(), []);
  assert.equal((await handleAuthRevokeSession(` ${other.sessionId} `)).success, true);
  const left = AccountSessionsAnswer((await handleAuthSessions()).payload)!.sessions;
  assert.equal(left.length, sessions.length - 1);
  assert.equal(account.session.token(), token);

  for (const [status, unavailable] of [
    [404, true],
    [405, true],
    [501, true],
    [500, false],
  ] as const) {
    core.steer(authRoutes.sessions, { status, body: '<html>', times: 1 });
    const { error: _, ...answer } = await handleAuthSessions();
    assert.deepEqual(answer, { success: false, status, unavailable });
  }
});

test('signing out everywhere needs the word of Core', async t => {
  const { account, core, told, runs, token, done, endedWith, signIn } = await signedIn(t);
  const { handleAuthLogoutAllSessions } = account.signOut;
  runs.success = false;
  assert.equal((await handleAuthLogoutAllSessions()).status, 0);
  assert.deepEqual(core.requests(authRoutes.logoutAll), []);
  runs.success = true;
  core.steer(authRoutes.logoutAll, { status: 503, body: { error: { message: 'Later.' } }, times: 1 });
  assert.deepEqual(await handleAuthLogoutAllSessions(), {
    success: false,
    status: 503,
    unavailable: false,
    error: 'Later. (HTTP 503)',
  });
  assert.deepEqual([account.session.token(), told, endedWith()], [token, [], null]);

  const stopped = Promise.withResolvers<void>();
  runs.stopped = stopped.promise;
  const meantBefore = handleAuthLogoutAllSessions();
  runs.stopped = Promise.resolve();
  core.forgetRequests();
  await signIn(core.people.admin);
  stopped.resolve();
  assert.equal((await meantBefore).status, 401);
  assert.deepEqual(core.requests(authRoutes.logoutAll), [], 'the devices of another account are not meant');
  await signIn();
  told.length = 0;

  assert.equal((await handleAuthLogoutAllSessions()).success, true);
  assert.deepEqual([account.session.token(), told.length, told[0]?.sessionInvalid], ['', 1, undefined]);
  assert.deepEqual([done.at(-1), core.accounts.sessionsOf(core.people.user.userId)], ['ended logout', []]);
  await settle();
  assert.deepEqual(await handleAuthLogoutAllSessions(), { success: false, status: 401, error: 'Not signed in' });

  await signIn();
  core.steer(authRoutes.logoutAll, { lose: 'error', times: 1 });
  assert.equal(
    (await handleAuthLogoutAllSessions()).success,
    true,
    'what Core did counts, also when its answer is lost',
  );
  assert.equal(account.session.token(), '');
});
