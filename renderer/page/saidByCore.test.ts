import assert from 'node:assert/strict';
import test from 'node:test';
import { saidByCore } from './saidByCore.ts';

test("only Core's own sentences follow the words of a page", () => {
  const said = 'Your organisation has switched this off.';
  const cases: [refusal: object, shown: string | null][] = [
    [{ status: 403, code: 'org_policy', error: said }, said],
    [{ status: 403, error: '组织已停用此功能' }, '组织已停用此功能'],
    [{ status: 403, payload: { error: { code: 'org_policy', message: said } } }, said],
    [{ status: 403, code: 'org_policy', error: 'org_policy' }, null],
    [{ status: 502, error: 'VeskBrell returned HTTP 502' }, null],
    [{ error: 'Request timed out after 10000ms' }, null],
    [{ status: 500, error: 'a b '.repeat(500) }, null],
    [{}, null],
  ];
  for (const [refusal, shown] of cases) assert.equal(saidByCore({ success: false, ...refusal }), shown);
});
