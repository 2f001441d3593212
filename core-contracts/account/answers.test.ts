import assert from 'node:assert/strict';
import { test } from 'node:test';
import { AdminUsersAnswer } from './adminAnswers.ts';
import { AccountSessionsAnswer } from './answers.ts';
import { OwnReportsAnswer } from './ownReports.ts';

test('what Core leaves out or says anew hides no session, no report and no account', () => {
  const sessions = AccountSessionsAnswer({ ok: true, sessions: [{ sessionId: 's', deviceModel: 7 }] });
  assert.deepEqual(sessions?.sessions, [
    { sessionId: 's', current: false, deviceModel: null, productForm: '', lastSeenAt: null },
  ]);
  const report = {
    reportId: 'r',
    targetKind: 'film',
    reason: 'boring',
    status: 'open',
    createdAt: '2026-01-01T00:00:00Z',
  };
  assert.deepEqual(OwnReportsAnswer({ reports: [report] })?.reports, [
    { ...report, targetKind: null, reason: 'other', note: null },
  ]);
  assert.equal(AdminUsersAnswer({ users: [{ id: 'u', status: 'active' }] })?.users[0]?.email, null);
  // A list of which nothing reads is no empty one.
  assert.equal(AdminUsersAnswer({ users: [{ uid: 'u' }] }), undefined);
});
