import assert from 'node:assert/strict';
import { test } from 'node:test';
import { contentReportBody } from './contentReports.ts';

test('a report holds what it is about and why, and nothing else that a page sent', () => {
  const report = { targetKind: 'message', targetId: 'msg_1:a@b', reason: 'spam' };
  assert.deepEqual(contentReportBody({ ...report, note: '  ', token: 'x' }), report);
  assert.deepEqual(contentReportBody({ ...report, note: 7 }), report);
  assert.deepEqual(contentReportBody({ ...report, note: ` ${'n'.repeat(1_200)}` }), {
    ...report,
    note: 'n'.repeat(1_000),
  });
  const refused = [
    { ...report, targetKind: 'project' },
    { ...report, targetId: 'a'.repeat(513) },
    { ...report, targetId: 'a b' },
    { ...report, reason: undefined },
    [report],
    null,
  ];
  for (const body of refused) assert.equal(contentReportBody(body), null, JSON.stringify(body));
});
