import assert from 'node:assert/strict';
import { test } from 'node:test';
import { accountRoutes, authRoutes } from '../../../core-contracts/account/routes.ts';
import { deviceRoutes } from '../../../core-contracts/device-node/routes.ts';
import { accountOnCore } from '../testing/accountOnCore.ts';

test('a password signs in, and again after a restart nobody is asked', async t => {
  const { account, core, disk, told, log, done, lifetime } = await accountOnCore(t);
  const { email, password, userId } = core.people.user;
  const answer = await account.passwordSignIn.handleAuthLogin(` ${email} `, password);
  assert.deepEqual([answer.success, answer.user?.id, answer.user?.tier], [true, userId, 'pro']);
  assert.deepEqual([told.length, told[0]?.user?.id, told[0]?.productContext?.product], [1, userId, 'veskbrell']);
  assert.equal(told[0]?.productContextFacts?.activationLimits?.skills, 16);
  assert.deepEqual([done, lifetime.generation], [['registered 200'], 1]);
  assert.equal(disk.store.get('agentId'), 'default');

  const restarted = disk.open();
  const token = restarted.secrets.getStoredSecret('userToken');
  assert.ok(core.accounts.byToken(token));
  const everything = [disk.filesAsText(), log.lines, JSON.stringify([told, answer])].join('\n');
  for (const secret of [token, password]) assert.equal(everything.includes(secret), false, JSON.stringify(secret));
});

test('a refused password leaves the one who is signed in alone', async t => {
  const { account, core, told, log } = await accountOnCore(t);
  const { email, password } = core.people.user;
  await account.passwordSignIn.handleAuthLogin(email, password);
  const token = account.session.token();
  log.lines.length = 0;
  const refused = await account.passwordSignIn.handleAuthLogin(email, 'wrong');
  assert.deepEqual(refused, {
    success: false,
    error: 'E-mail or password is wrong.',
    code: 'auth_credentials_invalid',
    status: 401,
  });
  assert.deepEqual(log.lines, ['warn: Password sign-in refused by Core: auth_credentials_invalid (HTTP 401).']);
  core.steer(authRoutes.register, { status: 503, body: { error: { code: 'two words' } }, times: 1 });
  const registration = { email: 'new@b.test', password: 'long enough' };
  const { code } = await account.passwordSignIn.handleAuthRegister(registration);
  assert.equal(code, 'auth_service_error');
  assert.deepEqual([account.session.token(), told.length], [token, 1]);
});

test('an account is opened under a name, be it from its address', async t => {
  const { account, core, disk, log, told } = await accountOnCore(t);
  core.admin.set('beta', { emailCodeRequired: false });
  const opened = await account.passwordSignIn.handleAuthRegister({ email: 'new@b.test', password: ' long enough ' });
  assert.deepEqual([opened.success, opened.user?.name], [true, 'new']);
  const [request] = core.requests(authRoutes.register);
  assert.equal(request?.text, '{"email":"new@b.test","password":" long enough ","name":"new"}');
  assert.equal(request?.headers['x-korrant-client-id'], 'veskbrell-desktop');

  const secrets = { password: 'another long one', emailCode: '314159', inviteCode: 'INVITE-1234' };
  const other = await account.passwordSignIn.handleAuthRegister({ email: 'other@b.test', ...secrets });
  core.steer(authRoutes.register, { status: 502, body: '<html>', times: 1 });
  const failed = await account.passwordSignIn.handleAuthRegister({ email: 'third@b.test', ...secrets });
  assert.deepEqual([other.success, failed.success], [true, false]);
  const everything = [disk.filesAsText(), log.lines, JSON.stringify([told, other, failed])].join('\n');
  for (const secret of Object.values(secrets)) assert.equal(everything.includes(secret), false, JSON.stringify(secret));
});

test('what Core accepted and could not complete leaves nobody signed in', async t => {
  const { account, core, disk, told, done, log } = await accountOnCore(t);
  const { email, password } = core.people.user;
  await account.passwordSignIn.handleAuthLogin(email, password);
  core.steer(accountRoutes.productContext, { status: 402, body: { code: 'x', message: 'No credits.' }, times: 1 });
  assert.deepEqual(await account.passwordSignIn.handleAuthLogin(email, password), {
    success: false,
    error: 'No credits.',
    code: 'signin_quota_exhausted',
    status: 402,
    afterCoreAccepted: true,
  });
  assert.equal(
    log.lines.at(-1),
    'warn: Sign-in (login) accepted by Core but not completed: signin_quota_exhausted (HTTP 402); local session cleared.',
  );
  assert.deepEqual(
    [account.session.token(), account.session.user(), account.productContext.currentProductContext()],
    ['', null, null],
  );
  assert.equal(disk.secrets.getStoredSecret('desktopDeviceToken'), '');
  assert.deepEqual([told.at(-1)?.user, told.at(-1)?.productContext], [null, null]);
  assert.equal(done.at(-1), 'ended logout');

  const { admin } = core.people;
  const next = () => account.passwordSignIn.handleAuthLogin(admin.email, admin.password);
  assert.equal((await next()).success, true, 'this computer does not stay with the account before');
  core.steer(deviceRoutes.register, { status: 500, times: 1 });
  assert.equal((await next()).success, true, 'a registration may wait');
});

test("another account ends the session of the one before, and takes over this computer's link", async t => {
  const { account, core, done, runs } = await accountOnCore(t);
  const { user, admin } = core.people;
  await account.passwordSignIn.handleAuthLogin(user.email, user.password);
  const before = account.session.token();
  done.length = 0;
  assert.equal((await account.passwordSignIn.handleAuthLogin(admin.email, admin.password)).success, true);
  assert.deepEqual(done, [
    'runs stopped for auth_login',
    'attachments forgotten',
    'runs forgotten',
    'ended account_switch',
    'registered 200',
  ]);
  assert.equal(core.accounts.byToken(before)?.endedWith, 'auth_token_revoked');
  assert.equal(account.session.user()?.id, admin.userId);

  runs.success = false;
  const kept = account.session.token();
  const stuck = await account.passwordSignIn.handleAuthLogin(user.email, user.password);
  assert.deepEqual([stuck.success, stuck.code, account.session.token()], [false, 'signin_network', kept]);
});

test('a desktop of another account refuses the sign-in with its own code, and the window never goes in', async t => {
  const { account, core, told, holdRegistration } = await accountOnCore(t);
  const { user, admin } = core.people;
  await account.passwordSignIn.handleAuthLogin(user.email, user.password);
  account.session.forget();
  account.productContext.clearProductContext();
  told.length = 0;
  core.forgetRequests();
  const release = holdRegistration();
  const entering = account.passwordSignIn.handleAuthLogin(admin.email, admin.password);
  await core.requestTo(deviceRoutes.register);
  // As the device's poll does, which needs it.
  await account.productContext.refreshProductContext(account.session.token());
  account.productContext.announceProductContext();
  release();
  const answer = await entering;
  assert.deepEqual(
    told.map(update => update.user),
    [null],
  );
  assert.deepEqual(
    [answer.code, answer.status, answer.afterCoreAccepted],
    ['desktop_device_owner_conflict', undefined, undefined],
  );
  assert.equal(account.session.token(), '');
});

test('of two sign-ins at once the later one stands, whichever answer comes last', async t => {
  const { account, core, told } = await accountOnCore(t);
  const { user, admin } = core.people;
  const held = Promise.withResolvers<void>();
  core.steer(authRoutes.login, { until: held.promise, times: 1 });
  const first = account.passwordSignIn.handleAuthLogin(user.email, user.password);
  await core.requestTo(authRoutes.login);
  assert.equal((await account.passwordSignIn.handleAuthLogin(admin.email, admin.password)).success, true);
  held.resolve();
  assert.equal((await first).code, 'signin_overtaken');
  assert.deepEqual([account.session.user()?.id, told.length], [admin.userId, 1]);
});

test('a sign-in that fails late does not sign out the one that took its place', async t => {
  const { account, core, told, holdRegistration } = await accountOnCore(t);
  const { user } = core.people;
  const release = holdRegistration();
  const first = account.passwordSignIn.handleAuthLogin(user.email, user.password);
  await core.requestTo(deviceRoutes.register);
  const second = await account.passwordSignIn.handleAuthLogin(user.email, user.password);
  const token = account.session.token();
  core.steer(accountRoutes.productContext, { status: 500, times: 1 });
  release();
  assert.deepEqual([second.success, (await first).code], [true, 'signin_overtaken']);
  assert.deepEqual([account.session.token(), told.length], [token, 1]);
});

test('a sign-out during a sign-in stands, here, in the window and at Core', async t => {
  const { account, core, clock, disk, told, holdRegistration } = await accountOnCore(t);
  const { user } = core.people;
  const sessions = core.accounts.sessionsOf(user.userId);
  const signOut = () => account.signOut.handleAuthLogout();
  const signIn = () => account.passwordSignIn.handleAuthLogin(user.email, user.password);
  const login = Promise.withResolvers<void>();
  core.steer(authRoutes.login, { until: login.promise, times: 1 });
  const early = signIn();
  await core.requestTo(authRoutes.login);
  await signOut();
  login.resolve();
  assert.equal((await early).code, 'signin_overtaken');

  const register = holdRegistration();
  const late = signIn();
  await core.requestTo(deviceRoutes.register);
  const logout = Promise.withResolvers<void>();
  core.steer(authRoutes.logout, { until: logout.promise, times: 1 });
  const leaving = signOut();
  await core.requestTo(authRoutes.logout);
  register();
  assert.equal((await late).code, 'signin_overtaken', 'also while Core has not heard of the sign-out');
  logout.resolve();
  await leaving;

  assert.deepEqual([account.session.token(), disk.open().secrets.getStoredSecret('userToken')], ['', '']);
  assert.deepEqual([account.session.user(), told.filter(update => update.user)], [null, []]);
  await clock.advance(15_000);
  await account.pendingSignOut.flush();
  assert.deepEqual(core.accounts.sessionsOf(user.userId), sessions, 'no session is left that nobody uses');
});

test('a session that Core ends while it begins says so', async t => {
  const { account, core, holdRegistration } = await accountOnCore(t);
  const { user } = core.people;
  const release = holdRegistration();
  const signIn = account.passwordSignIn.handleAuthLogin(user.email, user.password);
  await core.requestTo(deviceRoutes.register);
  account.session.forget();
  release();
  const { code, status, afterCoreAccepted } = await signIn;
  assert.deepEqual([code, status, afterCoreAccepted], ['signin_session_invalid', 401, true]);
});

test('without an answer of Core nobody is signed in', async t => {
  const { account, core, clock, log } = await accountOnCore(t);
  core.steer(authRoutes.login, { until: new Promise(() => {}), times: 1 });
  const answer = account.passwordSignIn.handleAuthLogin('a@b.test', 'p');
  await core.requestTo(authRoutes.login);
  await clock.advance(10_000);
  const error = 'Request timed out after 10000ms';
  assert.deepEqual(await answer, { success: false, error, code: 'signin_network' });
  assert.deepEqual(log.lines, [`error: Auth login failed: ${error}`]);
});
