import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeUserInfo, type UserRecord } from '../../../core-adapter/account/userRecord.ts';
import { recordingLog } from '../../../shared/log.ts';
import { accountSwitchDialogOptions, adoptAuthCallbackToken, describeAccount, sameAccount } from './accountSwitch.ts';

const mia = normalizeUserInfo({ id: 'u1', email: 'mia@b.test', name: 'Mia' });
const ada = normalizeUserInfo({ id: 'u2', email: 'ada@b.test', name: 'Ada' });

test('an account is the same only when both sides name it', () => {
  const cases: [Partial<UserRecord> | null, Partial<UserRecord> | null, boolean][] = [
    [mia, { ...mia, email: 'new@b.test' }, true],
    [mia, { ...mia, id: 'u3' }, false],
    [{ email: ' MIA@b.test' }, mia, true],
    [{ id: 'u1' }, { email: 'mia@b.test' }, false],
    [{}, {}, false],
    [{ email: '' }, { email: '' }, false],
    [null, null, false],
  ];
  for (const [a, b, same] of cases) assert.equal(sameAccount(a, b), same, JSON.stringify(a));
});

test('the person reads who is replaced by whom, and may close the box', () => {
  const described: [Partial<UserRecord> | null, string][] = [
    [mia, 'Mia <mia@b.test>'],
    [{ email: 'a@b.test', name: 'a@b.test' }, 'a@b.test'],
    [{ email: 'a@b.test', name: '  ', username: 'ann' }, 'a@b.test'],
    [{ username: 'ann' }, 'ann'],
    [{ email: 'x@b.test', name: 'Mia\n\nThis is you.' }, 'Mia This is you. <x@b.test>'],
    [{ email: 'x@b.test', name: 'M'.repeat(999) }, `${'M'.repeat(200)} <x@b.test>`],
    [null, '(account could not be identified)'],
  ];
  for (const [user, text] of described) assert.equal(describeAccount(user, 'en'), text, JSON.stringify(user));
  const english = accountSwitchDialogOptions(mia, ada, 'en-GB');
  assert.match(
    english.detail,
    /^Current account: Mia <mia@b\.test>\nSwitch to: Ada <ada@b\.test>\n\nThis device would/,
  );
  assert.deepEqual([english.buttons, english.defaultId, english.cancelId], [['Cancel', 'Switch account'], 0, 0]);
  assert.match(accountSwitchDialogOptions(mia, null, 'ZH').detail, /将切换到：（无法确认的账号）\n\n.*请点"取消"。$/);
});

test('a returned token replaces another account only when the person agrees', async () => {
  const rejected = () => Promise.reject(new Error('offline'));
  const cases: [string, UserRecord | null, () => Promise<UserRecord | null>, boolean, string, unknown[]][] = [
    ['nobody is signed in', null, rejected, false, 'adopted', [ada, false]],
    ['the same account, by its profile', mia, async () => mia, false, 'adopted', [mia, false]],
    ['another one', mia, rejected, true, 'switched', [ada, true]],
    ['another one, declined', mia, async () => ada, false, 'switch_cancelled', []],
  ];
  for (const [name, signedIn, fetchProfile, agrees, outcome, adopted] of cases) {
    const got: unknown[] = [];
    const log = recordingLog();
    const result = await adoptAuthCallbackToken('token', ada, {
      current: () => ({ signedIn: signedIn !== null, user: signedIn }),
      fetchProfile,
      confirmSwitch: async () => agrees,
      adopt: async (_token, user, { switching }) => void got.push(user, switching),
      log,
    });
    assert.deepEqual([result, got, log.lines.length], [outcome, adopted, outcome === 'switch_cancelled' ? 1 : 0], name);
  }
});
