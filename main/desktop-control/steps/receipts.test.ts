import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recordingLog } from '../../../shared/log.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { refusal } from '../testing/controlCore.ts';
import { createReceipts } from './receipts.ts';

const LEASE = { taskId: 'device_task_1', leaseId: 'lease', leaseToken: 'token', generation: 1, fence: 1 };

function receiptsFor(answer: (body: JsonRecord) => unknown) {
  const sent: JsonRecord[] = [];
  const log = recordingLog();
  const receipts = createReceipts({
    log,
    async request(_method, _path, body) {
      sent.push(body as JsonRecord);
      return answer(body as JsonRecord);
    },
  });
  return { ...receipts, sent, log };
}

test('evidence that Core does not know is left out, and what it clearly refuses is not offered again', async () => {
  const evidence = { outcomeCode: 'done', frontmostApp: null, targetApp: null, inputSourceSwitched: true };
  const keysSent = async (refused: string[], times = 2) => {
    const core = receiptsFor(({ evidence: told }) => {
      if (refused.some(key => key in (told as JsonRecord))) throw refusal(400, 'desktop_control_evidence_invalid');
    });
    for (let left = times; left > 0; left--) await core.completeWithEvidence(LEASE, evidence);
    return [core.sent.map(body => Object.keys(body['evidence'] as JsonRecord).length), core.log.lines.length];
  };
  assert.deepEqual(await keysSent([]), [[4, 4], 0]);
  assert.deepEqual(await keysSent(['inputSourceSwitched']), [[4, 3, 3], 0]);
  assert.deepEqual(await keysSent(['frontmostApp']), [[4, 3, 1, 4, 3, 1], 1]);
  await assert.rejects(keysSent(['outcomeCode']), { code: 'desktop_control_evidence_invalid' });
});

test('apps that a name may mean are told to a Core that takes them', async () => {
  const apps = Array.from({ length: 12 }, (_, at) => ({ bundleId: `com.example.app${at}`, name: 'Paint', path: '/' }));
  const core = receiptsFor(({ appCandidates }) => {
    if (appCandidates) throw refusal(400, 'invalid');
  });
  await core.failWithCandidates(LEASE, { failureCode: 'desktop_app_ambiguous', evidenceDigest: 'x' }, apps);
  assert.deepEqual(
    core.sent.map(({ appCandidates }) => (appCandidates as unknown[] | undefined)?.length),
    [10, undefined],
  );
  assert.match(core.log.lines[0]!, /12 app candidate\(s\) could not be reported/);
});

test('an upload says whether the step is still ours', async () => {
  const cases: [answer: () => unknown, expected: object][] = [
    [() => ({ attachment: { attachmentId: '../x' } }), { code: 'desktop_attachment_upload_failed' }],
    [() => Promise.reject(refusal(500, 'storage')), { code: 'desktop_attachment_upload_failed' }],
    [() => Promise.reject(refusal(410, 'gone')), { reason: 'revoked' }],
    [() => Promise.reject(refusal(409, 'device_node_lease_stale')), { code: 'device_node_lease_stale' }],
  ];
  for (const [answer, expected] of cases) {
    await assert.rejects(
      receiptsFor(answer).upload(LEASE, 'screenshot_after', 'image/png', new Uint8Array()),
      expected,
    );
  }
});
