import assert from 'node:assert/strict';
import { test } from 'node:test';
import { classifySignInFailure, httpStepError } from './signInFailureCode.ts';

test('a failed step of a sign-in has one of four codes', () => {
  const cases: [unknown, string, number?][] = [
    [httpStepError('x', 401, 'insufficient_credit'), 'signin_quota_exhausted', 401],
    [{ status: 402 }, 'signin_quota_exhausted', 402],
    [{ code: 'PLAN_LIMIT_reached' }, 'signin_quota_exhausted'],
    [{ status: 403, code: 'role' }, 'signin_session_invalid', 403],
    [{ status: 500, code: 'Request_Unauthorised' }, 'signin_session_invalid', 500],
    [{ status: 500, code: 'not_auth_jwt' }, 'signin_service_error', 500],
    [{ status: 0 }, 'signin_network'],
    [{ status: '500', code: 7 }, 'signin_network'],
    [new TypeError('fetch failed'), 'signin_network'],
    [null, 'signin_network'],
  ];
  for (const [error, code, status] of cases) {
    const expected = { code, afterCoreAccepted: true, ...(status && { status }) };
    assert.deepEqual(classifySignInFailure(error, true), expected, JSON.stringify(error));
  }
  assert.equal('code' in httpStepError('x', 403, ''), false);
});
