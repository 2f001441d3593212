import assert from 'node:assert/strict';
import test from 'node:test';
import { isOutdated } from './Answered.tsx';
import { saidByCore, saidInWords } from './saidByCore.ts';

test("only Core's own sentences follow the words of a page", () => {
  const said = 'Your organisation has switched this off.';
  const cases: [refusal: object, shown: string | null][] = [
    [{ status: 403, code: 'org_policy', error: said }, said],
    [{ status: 403, error: '组织已停用此功能' }, '组织已停用此功能'],
    [{ status: 403, payload: { error: { code: 'org_policy', message: said } } }, said],
    [{ status: 403, code: 'org_policy', error: 'org_policy' }, null],
    [{ status: 403, error: `org_policy: ${said} (HTTP 403)` }, said],
    [{ status: 429, error: 'VeskBrell is rate limited; retrying in 2s.' }, null],
    [{ status: 502, error: 'VeskBrell returned HTTP 502' }, null],
    [{ error: 'Request timed out after 10000ms' }, null],
    [{ status: 500, payload: { detail: 'Internal Server Error' } }, null],
    [{ status: 500, error: 'a b '.repeat(500) }, null],
    [{}, null],
  ];
  for (const [refusal, shown] of cases)
    assert.equal(saidByCore({ success: false, ...refusal }), shown, JSON.stringify(refusal));
});

test('a question that could not be answered says why in the language of the window', () => {
  const [local, own] = ['The Local Runner is not running.', '文件已被修改。'];
  const cases: [refusal: object, zh: string | null, en: string | null][] = [
    [{ error: local }, null, local],
    [{ error: own }, own, own],
    [{ error: 'policy_denied' }, null, null],
    [{ error: 'fetch failed' }, null, null],
    [{ error: 'Vesk returned HTTP 0.', status: 0 }, null, null],
    [{ error: 'Request timed out after 10000ms' }, null, null],
    [{ error: 'It was decided elsewhere.', status: 409 }, 'It was decided elsewhere.', 'It was decided elsewhere.'],
  ];
  for (const [given, zh, en] of cases) {
    const refusal = { success: false as const, ...given };
    assert.deepEqual([saidInWords(refusal, 'zh'), saidInWords(refusal, 'en')], [zh, en]);
  }
});

test('only what somebody else has changed before is told as such', () => {
  const cases: [refusal: object, is: boolean][] = [
    [{ status: 409 }, true],
    [{ status: 409, code: 'revision_conflict' }, true],
    [{ status: 409, payload: { error: { code: 'skill_changed' } } }, true],
    [{ status: 409, code: 'too_many_memories' }, false],
    [{ status: 400, code: 'revision_conflict' }, false],
  ];
  for (const [refusal, is] of cases)
    assert.equal(isOutdated({ success: false, ...refusal }), is, JSON.stringify(refusal));
});
