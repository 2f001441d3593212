import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import {
  adminModelRoutes,
  adminModerationRoutes,
  adminStatusRoutes,
  adminUsageRoutes,
  adminUserRoutes,
} from '../../../core-contracts/account/adminRoutes.ts';
import {
  accountGatewayRoutes,
  adminAuthRoutes,
  authRoutes,
  webAuthRoutes,
} from '../../../core-contracts/account/routes.ts';
import { settle } from '../../../shared/testClock.ts';
import { until } from '../../../shared/testing/until.ts';
import { signInAtPage } from '../../../stand-ins/core/account/signInPage.ts';
import { accountOnCore, asDeepLink } from '../testing/accountOnCore.ts';

const ADMIN_TOKEN = 'x-vesk-admin-token';

async function administrator(t: TestContext) {
  const on = await accountOnCore(t);
  const { admin } = on.core.people;
  await on.account.passwordSignIn.handleAuthLogin(admin.email, admin.password);
  const requests = on.account.admin;
  const stepUp = () =>
    requests.adminAuthRequest('POST', '/login', { email: ` ${admin.email} `, password: admin.password, more: 1 });
  const status = () => requests.adminStatusRequest('/core');
  /** The admin token that went along with the last request of a kind. */
  const presented = (route = adminStatusRoutes.core) => on.core.requests(route).at(-1)?.headers[ADMIN_TOKEN];
  /** Starts the browser's way to the console; answers the link with which it comes back. */
  const fromBrowser = async (person: Parameters<typeof signInAtPage>[1] = admin) => {
    assert.deepEqual(await requests.adminStartSso('google'), { success: true });
    return asDeepLink(await signInAtPage(on.person.opened.at(-1)!, person));
  };
  return { ...on, requests, stepUp, status, presented, fromBrowser };
}

test('the console opens with a second sign-in, whose token never leaves this process but to Core', async t => {
  const { account, core, disk, log, told, requests, stepUp, status, presented } = await administrator(t);
  const before = account.session.token();
  assert.equal((await status()).code, 'admin_login_required');
  const wrong = await requests.adminAuthRequest('POST', '/login', { email: 'a@b.test', password: 'x' });
  assert.deepEqual([wrong.status, wrong.code, account.session.token()], [401, 'admin_login_invalid', before]);

  const login = await stepUp();
  const { expiresAt } = login.payload as { expiresAt: string };
  assert.deepEqual(login, { success: true, status: 200, payload: { ok: true, expiresAt } });
  assert.ok(Date.parse(expiresAt) > 0);
  const answers = [
    login,
    await status(),
    await requests.adminUsersRequest('GET', '?q=mia&limit=5'),
    await requests.adminModelsRequest('GET', '/settings'),
    await requests.adminBetaRequest('POST', '/invites'),
    await requests.adminAuthRequest('GET', '/status'),
  ];
  assert.deepEqual(
    answers.map(answer => answer.success),
    answers.map(() => true),
  );
  const token = String(presented());
  assert.ok(token.length > 40);
  assert.equal([disk.filesAsText(), log.lines, JSON.stringify([answers, told])].join().includes(token), false);

  core.steer(adminAuthRoutes.logout, { status: 500, body: {}, times: 1 });
  assert.equal((await requests.adminAuthRequest('POST', '/logout')).status, 500);
  await status();
  assert.equal(presented(), undefined);
});

test('the second sign-in serves its own session, until Core asks for it again', async t => {
  const { account, core, stepUp, status, presented } = await administrator(t);
  await stepUp();
  core.steer(adminStatusRoutes.core, { status: 403, body: { error: { code: 'admin_login_required' } }, times: 1 });
  await status();
  assert.ok(presented());
  await status();
  assert.equal(presented(), undefined);

  await stepUp();
  const { admin } = core.people;
  await account.passwordSignIn.handleAuthLogin(admin.email, admin.password);
  assert.equal((await status()).code, 'admin_login_required');
  assert.equal(presented(), undefined, 'the same person, but another session');

  const held = Promise.withResolvers<void>();
  core.steer(adminAuthRoutes.login, { until: held.promise, body: { token: 'late' }, times: 1 });
  const late = stepUp();
  await core.requestTo(adminAuthRoutes.login, request => request.status === null);
  await account.signOut.handleAuthLogout();
  held.resolve();
  assert.equal((await late).code, 'auth_required');
  assert.deepEqual(await status(), { success: false, status: 401, code: 'auth_required', error: 'Sign in first.' });
});

test('what an administrator was told is shown to nobody who signs in after them', async t => {
  const { account, core, requests, stepUp } = await administrator(t);
  await stepUp();
  const held = Promise.withResolvers<void>();
  const asked: [Parameters<typeof core.steer>[0], () => Promise<unknown>][] = [
    [adminUserRoutes.list, () => requests.adminUsersRequest('GET', '')],
    [adminUsageRoutes.export, () => requests.adminUsageRequest('/export.csv')],
    [accountGatewayRoutes.ownReports, () => account.contentReportsRequest('GET', null)],
  ];
  const answers = asked.map(([route, ask]) => {
    core.steer(route, { status: 200, body: '{"secret":1}', until: held.promise, times: 1 });
    return ask();
  });
  await Promise.all(asked.map(([route]) => core.requestTo(route)));
  const { user } = core.people;
  await account.passwordSignIn.handleAuthLogin(user.email, user.password);
  held.resolve();
  const signInFirst = { success: false, status: 401, code: 'auth_required', error: 'Sign in first.' };
  const changed = { success: false, status: 0, error: 'The signed-in account has changed.' };
  assert.deepEqual(await Promise.all(answers), [signInFirst, signInFirst, changed]);
});

test('what no table lists is refused here, and what is sent is made anew', async t => {
  const { core, requests, stepUp } = await administrator(t);
  await stepUp();
  core.forgetRequests();
  const unsupported = {
    success: false,
    status: 400,
    code: 'admin_request_invalid',
    error: 'This admin request is not supported.',
  };
  const refused = [
    requests.adminStatusRequest('/ops?days=61'),
    requests.adminUsersRequest('GET', '/%2e%2e/billing/policy'),
    requests.adminUsersRequest('DELETE', '/u1'),
    requests.adminUsageRequest('/export.csv?page=1'),
    requests.adminBetaRequest('GET', undefined),
    requests.adminAuthRequest('GET', '/login'),
  ];
  for (const answer of await Promise.all(refused)) assert.deepEqual(answer, unsupported, JSON.stringify(answer));
  const noPassword = await requests.adminAuthRequest('POST', '/login', { email: 'a@b.test', password: 7 });
  assert.equal(noPassword.code, 'admin_credentials_required');
  assert.equal((await requests.adminStartSso('Google')).code, 'admin_sso_provider_invalid');
  assert.deepEqual(core.requests(), []);

  const report = `/reports/crp_${'0'.repeat(32)}`;
  const body = { status: 'closed', resolutionNote: 'n'.repeat(1_500), userId: 'x' };
  await requests.adminModerationRequest('POST', `${report}/status`, body);
  await requests.adminModerationRequest('POST', `${report}/assign`, body);
  await requests.adminUsersRequest('POST', '/u1/disable', ['x']);
  const sent = [adminModerationRoutes.reportStatus, adminModerationRoutes.assign, adminUserRoutes.disable];
  assert.deepEqual(
    sent.map(route => JSON.parse(core.requests(route)[0]!.text)),
    [{ status: 'closed', resolutionNote: 'n'.repeat(1_000) }, {}, {}],
  );

  const fields = Array.from({ length: 60 }, (_, at) => `rules.${at}`);
  const refusal = { error: { code: 'billing_policy_invalid', message: 'Look again.', fields } };
  core.steer(adminModelRoutes.billingPolicy, { status: 422, body: refusal, times: 1 });
  assert.deepEqual(await requests.adminModelsRequest('POST', '/billing/policy', { a: 1 }), {
    success: false,
    status: 422,
    code: 'billing_policy_invalid',
    error: 'Look again.',
    fields: fields.slice(0, 50),
  });

  core.steer(adminStatusRoutes.core, { status: 307, headers: { location: `${core.gatewayUrl}/x` }, times: 1 });
  const redirected = await requests.adminStatusRequest('/core');
  assert.deepEqual([redirected.success, redirected.status], [false, undefined]);
  assert.equal(
    core.requests().some(request => request.path === '/x'),
    false,
    'the admin token goes nowhere else',
  );
});

test('the usage comes as a file that a spreadsheet reads', async t => {
  const { core, clock, requests, stepUp, status, presented } = await administrator(t);
  const { export: route } = adminUsageRoutes;
  const read = () => requests.adminUsageRequest('/export.csv?from=2024-01-01');
  assert.deepEqual(await read(), { success: false, status: 403, code: 'admin_login_required' });
  await stepUp();
  const { payload } = await read();
  const { csv, fileName } = payload as { csv: string; fileName: string };
  assert.match(csv, /^\ufeffemail,input,output,credits\r\n/);
  assert.equal(fileName, 'local-core-usage.csv');

  const headers = { 'content-disposition': 'attachment; filename="two words.csv"' };
  core.steer(route, { body: 'é', headers, times: 1 });
  assert.deepEqual((await read()).payload, { csv: 'é', fileName: 'veskbrell-usage.csv' });

  const mebibyte = 'x'.repeat(1024 * 1024);
  const endless = async (write: (part: string) => void) => {
    for (let written = 0; written < 65; written++) write(mebibyte);
    await new Promise(() => {});
  };
  core.steer(route, { body: endless, times: 1 });
  assert.deepEqual(await read(), { success: false, status: 413, code: 'admin_export_too_large' });
  assert.equal(await core.requests(route).at(-1)?.end, 'client gone');

  core.steer(route, { until: new Promise(() => {}), times: 1 });
  const late = read();
  await core.requestTo(route, request => request.status === null);
  await clock.advance(120_000);
  assert.deepEqual(await late, { success: false, error: 'Request timed out after 120000ms' });

  core.steer(route, { status: 403, body: { code: 'admin_login_required', message: 'Again.' }, times: 1 });
  assert.deepEqual(await read(), { success: false, status: 403, code: 'admin_login_required' });
  await status();
  assert.equal(presented(), undefined);
});

test('an administrator can prove who they are in the browser', async t => {
  const { account, core, stepUps, status, fromBrowser, log } = await administrator(t);
  const before = account.session.token();
  const link = await fromBrowser();
  account.handleDeepLink(link);
  await until(
    'The console is told, and the session is new',
    () => stepUps.length > 0 && account.session.token() !== before,
  );
  assert.deepEqual([stepUps, (await status()).success], [[{ signedIn: true }], true]);
  const grant = new URL(link).searchParams.get('admin_grant')!;
  assert.equal(log.lines.join().includes(grant), false);

  stepUps.length = 0;
  core.forgetRequests();
  account.handleDeepLink((await fromBrowser()).replace(/admin_grant=[^&]+/, 'admin_grant_error=grant_expired'));
  await until('The console is told', () => stepUps.length > 0);
  account.handleDeepLink((await fromBrowser()).replace(/admin_grant=[^&]+/, ''));
  await until('The console is told of both', () => stepUps.length > 1);
  assert.deepEqual(stepUps, [
    { signedIn: false, code: 'grant_expired' },
    { signedIn: false, code: 'admin_login_invalid' },
  ]);
  account.handleDeepLink(await fromBrowser('cancels'));
  core.steer(authRoutes.deviceCodeExchange, { status: 400, body: { code: 'auth_code_expired' }, times: 1 });
  account.handleDeepLink(await fromBrowser());
  await until('The console is told of all four', () => stepUps.length > 3);
  assert.deepEqual(stepUps[2], stepUps[3], 'the console waits for no browser that is back in vain');
  assert.deepEqual(core.requests(adminAuthRoutes.login), []);

  core.steer(webAuthRoutes.providerConfig, { status: 400, body: { error: 'Closed today.' }, times: 1 });
  assert.deepEqual(await account.admin.adminStartSso('google'), {
    success: false,
    code: 'admin_sso_unavailable',
    error: 'Closed today.',
  });
});

test('a second sign-in is void when the person declines to switch to its account', async t => {
  for (const declinesFirst of [true, false]) {
    const { account, core, person, stepUps, presented, status, fromBrowser } = await administrator(t);
    const { user, admin } = core.people;
    await account.passwordSignIn.handleAuthLogin(user.email, user.password);
    const token = account.session.token();
    const [declined, held] = [Promise.withResolvers<number>(), Promise.withResolvers<void>()];
    person.answers = () => declined.promise;
    core.steer(adminAuthRoutes.login, { until: held.promise, times: 1 });
    account.handleDeepLink(await fromBrowser(admin));
    await until('The person is asked', () => person.boxes.length > 0);
    if (declinesFirst) {
      declined.resolve(0);
      await settle();
      held.resolve();
    } else {
      held.resolve();
      await until('The console is told', () => stepUps.length > 0);
      declined.resolve(0);
    }
    await until('The console is told', () => stepUps.length > 1);
    assert.deepEqual(stepUps, [{ signedIn: true }, { signedIn: false, code: 'admin_login_invalid' }]);
    await status();
    assert.deepEqual([presented(), account.session.token()], [undefined, token]);
    assert.equal(core.requests(authRoutes.deviceCodeExchange).length, 1);
  }
});
