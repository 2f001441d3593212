import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type TestContext, test } from 'node:test';
import { accountRoutes, adminAuthRoutes, authRoutes, webAuthRoutes } from '../../../core-contracts/account/routes.ts';
import { settle } from '../../../shared/testClock.ts';
import { until } from '../../../shared/testing/until.ts';
import { signInAtPage } from '../../../stand-ins/core/account/signInPage.ts';
import { accountOnCore, asDeepLink } from '../testing/accountOnCore.ts';

const valueIn = (address: string, name: string) => new URL(address).searchParams.get(name) ?? '';

test('the browser comes back to this computer, and the person is signed in', async t => {
  const { account, core, clock, told, hears, done, log, disk, fromBrowser, person } = await accountOnCore(t);
  const address = await fromBrowser();
  assert.match(address, /^http:\/\/127\.0\.0\.1:\d+\/auth\/callback\?state=/);
  const page = await fetch(address);
  const html = await page.text();
  assert.deepEqual([page.status, page.headers.get('connection')], [200, 'close']);
  const { source, productContext } = await hears(update => update.user?.id === core.people.user.userId);
  assert.deepEqual([source, productContext?.product], ['veskbrell://auth/callback', 'veskbrell']);
  assert.deepEqual(done, ['registered 200', 'window to front']);
  assert.equal(log.lines.at(-1), 'info: Auth callback signed in: Mia');
  await clock.advance(1_000);
  await assert.rejects(fetch(address), 'nobody listens any more');

  const verifier = JSON.parse(core.requests(authRoutes.deviceCodeExchange)[0]!.text).codeVerifier;
  const everything = [html, disk.filesAsText(), log.lines, JSON.stringify([told, person.notices])].join('\n');
  for (const secret of [valueIn(address, 'state'), valueIn(address, 'code'), verifier, account.session.token()]) {
    assert.ok(secret.length > 40, JSON.stringify(secret));
    assert.equal(everything.includes(secret), false, JSON.stringify(secret));
  }
});

test('a callback that is forged, repeated or late adopts nothing, and the real one still works', async t => {
  const { account, core, clock, told, hears, fromBrowser, person } = await accountOnCore(t);
  const expired = asDeepLink(await fromBrowser());
  await clock.advance(600_000);
  const here = await fromBrowser();
  const real = asDeepLink(here);
  const state = valueIn(real, 'state');
  const forged: [string, RegExp][] = [
    [`veskbrell://auth/callback?state=${state}&token=stolen`, /carried a token and was dropped/],
    [`veskbrell://auth/callback?state=${state}#user=e30`, /carried a token and was dropped/],
    [real.replace(state, 'f'.repeat(43)), /did not start/],
    [real.replace(state, 'short'), /did not start/],
    [`veskbrell://auth/callback?code=${valueIn(real, 'code')}`, /did not start/],
    [expired, /did not start/],
    ['veskbrell://auth/other', /^Unsupported VeskBrell link$/],
    ['  ', /^Empty callback URL$/],
  ];
  // Any page in the browser can call the listener, too.
  const page = await fetch(here.replace(state, 'f'.repeat(43)));
  assert.deepEqual([page.status, /did not complete/.test(await page.text())], [400, true]);
  for (const [link, error] of forged) {
    const answer = account.handleDeepLink(link);
    assert.equal(answer.success, false);
    assert.match(answer.error ?? '', error);
  }
  assert.deepEqual([told, account.session.token(), person.notices.length], [[], '', 1]);
  assert.deepEqual(core.requests(authRoutes.deviceCodeExchange), []);

  assert.deepEqual(account.handleDeepLink(real), { success: true });
  assert.match(account.handleDeepLink(real).error ?? '', /already used/);
  await hears(update => update.user !== null);
  assert.equal(core.requests(authRoutes.deviceCodeExchange).length, 1);
  await clock.advance(30_000);
  account.handleDeepLink(real);
  assert.equal(person.notices.length, 2);
});

test('a failure in the browser, or at Core, is shown and changes nothing', async t => {
  const { account, core, told, hears, fromBrowser } = await accountOnCore(t);
  const { user } = core.people;
  await account.passwordSignIn.handleAuthLogin(user.email, user.password);
  const token = account.session.token();
  const denied = account.handleDeepLink(asDeepLink(await fromBrowser('cancels', 'apple')));
  assert.deepEqual(denied, { success: false, error: 'access_denied' });
  assert.deepEqual(told.at(-1), {
    user: account.session.user(),
    error: 'access_denied',
    provider: 'apple',
    source: 'veskbrell://auth/callback?error=access_denied',
  });
  const [earlier, second] = [asDeepLink(await fromBrowser('cancels')), asDeepLink(await fromBrowser('cancels'))];
  account.handleDeepLink(earlier);
  assert.equal(told.length, 2, 'the second try still goes on');
  account.handleDeepLink(second);
  assert.equal(told.length, 3);
  const back = asDeepLink(await fromBrowser());
  const noCode = account.handleDeepLink(back.replace(valueIn(back, 'code'), 'x'));
  assert.match(noCode.error ?? '', /did not complete/);

  core.steer(authRoutes.deviceCodeExchange, { status: 400, body: { code: 'auth_code_expired' }, times: 1 });
  account.handleDeepLink(asDeepLink(await fromBrowser()));
  await hears(update => update.error === 'The sign-in timed out. Please sign in again.');
  core.steer(authRoutes.deviceCodeExchange, { status: 502, body: '<html>', times: 1 });
  account.handleDeepLink(asDeepLink(await fromBrowser()));
  await hears(update => /did not complete/.test(update.error ?? '') && update.source === 'veskbrell://auth/callback');

  const [mine, other] = [asDeepLink(await fromBrowser()), asDeepLink(await fromBrowser())];
  account.handleDeepLink(mine.replace(valueIn(mine, 'code'), valueIn(other, 'code')));
  await hears(update => /was not started by this app/.test(update.error ?? ''));
  assert.equal(account.session.token(), token);
  told.length = 0;
  account.handleDeepLink(other);
  await hears(update => update.productContext !== undefined);
  assert.notEqual(account.session.token(), token, 'a code serves the sign-in for which it was made');
});

test('another account takes over only when the person agrees', async t => {
  const { account, core, clock, told, hears, done, ends, fromBrowser, person, log } = await accountOnCore(t);
  const { user, admin } = core.people;
  await account.passwordSignIn.handleAuthLogin(user.email, user.password);
  const before = account.session.token();
  told.length = done.length = 0;

  const declined = Promise.withResolvers<number>();
  person.answers = () => declined.promise;
  const sessions = core.accounts.sessionsOf(admin.userId).length;
  account.handleDeepLink(asDeepLink(await fromBrowser(admin)));
  await until('The person is asked', () => person.boxes.length > 0);
  assert.match(person.boxes[0]?.detail ?? '', /Current account: Mia <.*\nSwitch to: Ada </);
  declined.resolve(0);
  await settle();
  assert.ok(log.lines.some(line => line.includes('the user cancelled the switch')));
  assert.deepEqual([account.session.token(), told, done], [before, [], ['window to front']]);
  await clock.advance(15_000);
  await until(
    'The session that nobody wanted has ended',
    () => core.accounts.sessionsOf(admin.userId).length === sessions,
  );

  person.answers = async () => 1;
  const ended = Promise.withResolvers<void>();
  ends.heard = ended.promise;
  account.handleDeepLink(asDeepLink(await fromBrowser(admin)));
  await hears(update => update.user === null);
  assert.equal(account.session.token(), '', 'what the page of the first still asks for is done in nobody’s name');
  ended.resolve();
  await hears(update => update.user?.id === admin.userId);
  assert.deepEqual(done.slice(2), [
    'runs stopped for auth_login',
    'attachments forgotten',
    'runs forgotten',
    'ended account_switch',
    'registered 200',
    'window to front',
  ]);
  assert.equal(core.accounts.byToken(before)?.endedWith, 'auth_token_revoked');

  done.length = 0;
  const again = account.session.token();
  account.handleDeepLink(asDeepLink(await fromBrowser(admin)));
  await hears(() => account.session.token() !== again && told.length === 3);
  assert.deepEqual([person.boxes.length, done], [2, ['registered 200', 'window to front']], 'nobody is asked');
});

test('a session that cannot be completed is taken back, with the reason', async t => {
  const { account, core, hears, done, fromBrowser, disk } = await accountOnCore(t);
  core.steer(accountRoutes.productContext, { status: 403, body: { message: 'Not for this device.' }, times: 1 });
  account.handleDeepLink(asDeepLink(await fromBrowser()));
  const update = await hears(({ error }) => error !== undefined);
  assert.deepEqual(update, { user: null, error: 'Not for this device.', source: 'veskbrell://auth/callback' });
  assert.deepEqual([account.session.token(), disk.store.has('userInfo')], ['', false]);
  assert.equal(done.at(-1), 'ended logout');
});

async function exchanging(t: TestContext) {
  const on = await accountOnCore(t);
  const held = Promise.withResolvers<void>();
  on.core.steer(authRoutes.deviceCodeExchange, { until: held.promise, times: 1 });
  on.account.handleDeepLink(asDeepLink(await on.fromBrowser()));
  const request = await on.core.requestTo(authRoutes.deviceCodeExchange);
  const finish = async () => {
    held.resolve();
    await request.end;
    await until('The failure is in the log', () =>
      on.log.lines.some(line => line.startsWith('warn: Auth callback adoption failed')),
    );
  };
  return { ...on, finish };
}

test('a sign-out, or another sign-in, while the code is exchanged stands', async t => {
  const out = await exchanging(t);
  assert.ok(out.account.session.decide().settle());
  await out.finish();
  assert.deepEqual([out.account.session.token(), out.told], ['', []]);

  const other = await exchanging(t);
  const { admin } = other.core.people;
  await other.account.passwordSignIn.handleAuthLogin(admin.email, admin.password);
  await other.finish();
  assert.deepEqual([other.account.session.user()?.id, other.told.length], [admin.userId, 1]);
  assert.equal(other.person.boxes.length, 0);
});

test('links that come before the window wait for it', async t => {
  const { account, fromBrowser, hears } = await accountOnCore(t, { starts: false });
  const link = asDeepLink(await fromBrowser());
  assert.deepEqual(account.handleDeepLink('veskbrell://auth/other'), { success: true });
  assert.deepEqual(account.handleDeepLink(link), { success: true });
  await settle();
  assert.equal(account.session.token(), '');
  account.start();
  await hears(update => update.user !== null);
});

test("an administrator's sign-in brings a grant besides, for a state that was started for it", async t => {
  const { account, core, done, person, stepUps, fromBrowser, hears } = await accountOnCore(t);
  const { admin } = core.people;
  assert.deepEqual(await account.admin.adminStartSso('google'), { success: true });
  const address = await signInAtPage(person.opened[0]!, admin);
  account.handleDeepLink(asDeepLink(address));
  await hears(update => update.user !== null);
  await until('The console is told', () => stepUps.length > 0);
  assert.deepEqual(stepUps, [{ signedIn: true }]);

  const grant = valueIn(address, 'admin_grant');
  done.length = 0;
  account.handleDeepLink(`${asDeepLink(await fromBrowser(admin))}&admin_grant=${grant}`);
  await until('The window comes to the front', () => done.includes('window to front'));
  await settle();
  assert.deepEqual([stepUps.length, core.requests(adminAuthRoutes.login).length], [1, 1]);
});

test('nothing opens unless Core and the provider take part', async t => {
  const { account, core, clock, log, person } = await accountOnCore(t);
  const start = (provider: unknown, invite?: string) => account.browserSignIn.handleAuthStartOAuth(provider, invite);
  assert.equal((await start('Google')).error, 'Unsupported sign-in provider');
  assert.deepEqual(core.requests(), []);

  const invite = 'INVITE-1234';
  const config = webAuthRoutes.providerConfig;
  const cases: [Parameters<typeof core.steer>[1] & { at?: typeof authRoutes.deviceCodeStart }, RegExp][] = [
    [{ at: authRoutes.deviceCodeStart, status: 503, body: {} }, /^The sign-in did not complete/],
    [
      { at: authRoutes.deviceCodeStart, status: 404, body: { code: 'auth_device_login_realm_required' } },
      /desktop app/,
    ],
    [{ status: 200, body: { configured: true, authUrl: 'file:///etc/passwd' } }, /^Google sign-in is not enabled on/],
    [{ status: 200, body: { configured: true, authUrl: 'http://evil.example/' } }, /^Google sign-in is not enabled on/],
    [{ status: 400, body: { error: 'Closed today.' } }, /^Closed today\.$/],
    [{ status: 502, body: '<html>' }, /^Unexpected response from http:\S+\/config: expected JSON/],
  ];
  for (const [{ at = config, ...steer }, error] of cases) {
    core.steer(at, { ...steer, times: 1 });
    const answer = await start('google', invite);
    assert.equal(answer.success, false);
    assert.match(answer.error ?? '', error);
    const states = core.requests(authRoutes.deviceCodeStart).map(one => JSON.parse(one.text).state);
    for (const secret of [invite, states.at(-1)])
      assert.equal(`${answer.error}${log.lines}`.includes(secret), false, JSON.stringify(secret));
    const link = `veskbrell://auth/callback?state=${states.at(-1)}`;
    assert.match(account.handleDeepLink(link).error ?? '', /not waiting for a sign-in/);
  }
  assert.deepEqual(person.opened, []);

  core.steer(authRoutes.ssoProviders, { body: { available: true, providers: [] } });
  assert.equal(
    (await account.browserSignIn.handleAuthLoginOptions()).thirdPartySignIn,
    'available',
    'known for a while',
  );
  await clock.advance(30_000);
  assert.match((await start('google')).error ?? '', /use email and password here/);
});

test('a browser that will not open ends the sign-in, and a Core without codes takes the older road', async t => {
  const on = await accountOnCore(t, { env: { VESKBRELL_DESKTOP_AUTH_REALM: ' WEB ' } });
  const { account, core, person, hears } = on;
  await account.browserSignIn.handleAuthStartOAuth('google');
  assert.deepEqual(core.requests(authRoutes.deviceCodeStart), []);
  const state = valueIn(valueIn(person.opened[0]!, 'return_to'), 'state');
  const { token } = (await on.desktop.login()).body;
  const user = Buffer.from('{"id":"u1","name":"Mia"}').toString('base64url');
  assert.ok(account.handleDeepLink(`veskbrell://auth/callback?state=${state}&token=${token}&user=${user}`).success);
  await hears(update => update.user !== null);
  assert.equal(account.session.token(), token);

  person.opens = () => Promise.reject(new Error('No browser for https://x.test/?state=secret'));
  const answer = await account.browserSignIn.handleAuthStartOAuth('google');
  assert.equal(answer.error, 'No browser for https://x.test/');
  person.opens = () => Promise.reject(new Error(''));
  assert.equal(
    (await account.browserSignIn.handleAuthStartOAuth('apple')).error,
    'Failed to open browser sign-in flow',
  );
  const asked = new URL(core.requests(webAuthRoutes.providerConfig).at(-1)!.path, core.bffUrl).href;
  await assert.rejects(fetch(valueIn(asked, 'return_to')), 'nobody listens any more');
});

test('where nothing can listen, the browser comes back by the own link of the application', async t => {
  const taken = createServer().listen(0, '127.0.0.1');
  t.after(() => taken.close());
  await once(taken, 'listening');
  const { port } = taken.address() as AddressInfo;
  const { account, fromBrowser, hears, log } = await accountOnCore(t, { port });
  const link = await fromBrowser();
  assert.match(link, /^veskbrell:\/\/auth\/callback\?state=/);
  assert.match(log.lines[0] ?? '', /^warn: Local OAuth callback unavailable, falling back to app protocol: /);
  account.handleDeepLink(link);
  await hears(update => update.user !== null);
});
