import assert from 'node:assert/strict';
import { test } from 'node:test';
import { accountGatewayRoutes } from '../../../core-contracts/account/routes.ts';
import { askAsPage } from '../../shared/window/testing/askAsPage.ts';
import { adminHandlers } from '../adminHandlers.ts';
import { accountOnCore } from '../testing/accountOnCore.ts';

test('a person reports what is harmful, and sees what they reported', async t => {
  const { account, core } = await accountOnCore(t);
  const page = askAsPage(adminHandlers(account));
  const ask = (...sent: unknown[]) => page('contentReports:request', ...sent);
  const report = { targetKind: 'message', targetId: 'msg_1', reason: 'spam' };
  assert.deepEqual(await ask('POST', report), {
    success: false,
    status: 401,
    code: 'auth_required',
    error: 'Sign in to VeskBrell first.',
  });
  const { user } = core.people;
  await account.passwordSignIn.handleAuthLogin(user.email, user.password);
  core.forgetRequests();
  const refusals = [ask('POST', { ...report, targetKind: 'project' }), ask('POST'), ask('DELETE', report)];
  for (const { status, code } of await Promise.all(refusals)) {
    assert.deepEqual([status, code], [400, 'report_request_invalid'], JSON.stringify(status));
  }
  assert.deepEqual(core.requests(), []);

  assert.equal((await ask('POST', { ...report, note: ' again ', token: 'x' })).success, true);
  const [sent] = core.requests(accountGatewayRoutes.report);
  assert.deepEqual(JSON.parse(sent!.text), { ...report, note: 'again' });
  const { payload } = await ask('GET', report);
  assert.equal((payload as { reports: unknown[] }).reports.length, 1);

  core.steer(accountGatewayRoutes.ownReports, { status: 429, body: {}, times: 1 });
  await ask('GET');
  assert.deepEqual(await ask('GET'), { success: false, status: 429, code: 'client_rate_limit_backoff' });
  core.steer(accountGatewayRoutes.report, { status: 502, body: '<html>', times: 1 });
  const { status, error } = await ask('POST', report);
  assert.equal(status, 0);
  assert.match(error ?? '', /expected JSON/);
});
