import assert from 'node:assert/strict';
import { test } from 'node:test';
import { systemClock } from '../../../shared/clock.ts';
import { silentLog } from '../../../shared/log.ts';
import { createDocumentAttachments } from './documentAttachments.ts';

const HEX = 'a'.repeat(32);
const DIGEST = 'b'.repeat(64);
const REF = {
  refId: `device_local_ref_${HEX}`,
  conversationId: 'c',
  handleDigest: DIGEST,
  contentLocation: 'device_local',
};
const HANDLE = {
  handleId: `dlh_${HEX}`,
  handleDigest: DIGEST,
  conversationId: 'c',
  contentRevision: `dlr1:${DIGEST}`,
  byteLength: 9,
  format: 'pdf',
  displayName: 'Lease.pdf',
  expiresAt: '2999-01-01T00:00:00Z',
};
const STRICT = {
  conversationId: 'c',
  dataPolicyId: 'strict_local',
  policySource: 'bound_folder',
  attachmentParsing: 'device',
  contentToCloudModel: 'no',
  notice: null,
};

function ready() {
  const session = { now: new AbortController() };
  const ofRunner = new Map<string, { ok: true; value: unknown } | { ok: false; code: string }>([
    ['documents.localHandle.register', { ok: true, value: HANDLE }],
    ['documents.localHandle.query', { ok: false, code: 'device_local_handle_unknown' }],
    ['documents.localHandle.revoke', { ok: true, value: {} }],
  ]);
  const asked: [string, unknown][] = [];
  /** What the person says to dropped files, and what has been pasted. */
  const person = {
    answer: 'confirmed',
    asked: [] as (readonly string[])[],
    pasted: ['/home/x/Lease.pdf'],
    before() {},
  };
  const sent: [string, unknown][] = [];
  const core = { status: 200, data: { ref: REF } as unknown, before() {} };
  const documents = createDocumentAttachments({
    userToken: () => 'token',
    async askBff(path, { method = 'GET', body }) {
      sent.push([`${method} ${path}`, body]);
      if (path.endsWith('/data-handling')) return { ok: true, status: 200, data: STRICT };
      const isProbe = (body as { conversationId?: string })?.conversationId === 'veskbrell-device-local-probe';
      if (isProbe) return { ok: false, status: 409, data: { code: 'device_local_attachment_invalid' } };
      core.before();
      return { ok: core.status === 200, status: core.status, data: core.data };
    },
    async runner(method, params) {
      asked.push([method, params]);
      return ofRunner.get(method)!;
    },
    deviceNodeId: () => `device_node_${HEX}`,
    async showOpenFileDialog() {
      person.before();
      return ['/home/x/Lease.pdf'];
    },
    sensitivePathReason: () => null,
    pastedPaths: async () => ({ success: true, paths: person.pasted, refused: [{ name: 'a', code: 'b' }] }),
    async confirmDropped(paths) {
      person.asked.push(paths);
      return person.answer;
    },
    projectRoot: projectId => (projectId === 'p' ? '/home/x/taxes' : null),
    sessionSignal: () => session.now.signal,
    clock: systemClock,
    log: silentLog,
  });
  const revoked = () => asked.filter(([method]) => method.endsWith('revoke')).length;
  return { documents, session, ofRunner, asked, sent, core, person, revoked };
}
const pick = { conversationId: 'c' };

test('a document stays here: Core hears of no name, and the page of no place', async () => {
  const { documents, sent } = ready();
  const answer = await documents.pick(pick);
  const view = { key: DIGEST, displayName: 'Lease.pdf', format: 'pdf', byteLength: 9, expiresAt: HANDLE.expiresAt };
  assert.deepEqual(answer, { success: true, files: [view], refused: [] });
  assert.ok(!JSON.stringify(sent).includes('Lease'));
  assert.deepEqual(documents.runAttachmentRefIds('c'), [REF.refId]);
  assert.deepEqual(documents.runAttachmentRefIds('other'), []);
  assert.deepEqual(await documents.remove({ key: DIGEST, conversationId: 'other' }), { success: false });
});

test('whatever fails after the Runner has answered ends its handle', async () => {
  const { documents, session, core, ofRunner, person, revoked } = ready();
  const codes = async () => {
    const answer = await documents.pick(pick);
    assert.ok(answer.success);
    return answer.refused.map(({ code }) => code);
  };
  Object.assign(core, { status: 403, data: { code: 'device_local_attachment_policy_unavailable' } });
  assert.deepEqual(await codes(), ['device_local_attachment_policy_unavailable']);
  Object.assign(core, { status: 200, data: { ref: REF } });
  ofRunner.set('documents.localHandle.register', { ok: true, value: { ...HANDLE, conversationId: 'other' } });
  assert.deepEqual(await codes(), ['device_local_answer_invalid']);
  ofRunner.set('documents.localHandle.register', { ok: true, value: { ...HANDLE, byteLength: 0 } });
  assert.deepEqual(await codes(), ['empty']);
  ofRunner.set('documents.localHandle.register', { ok: true, value: HANDLE });
  core.before = () => session.now.abort('logout');
  assert.deepEqual(await codes(), ['cancelled'], 'not for the next account');
  assert.deepEqual([revoked(), documents.heldCount], [4, 0]);
  person.before = () => {
    session.now.abort('logout');
    session.now = new AbortController();
  };
  session.now = new AbortController();
  assert.deepEqual(await codes(), []);
  assert.equal(documents.heldCount, 0, 'the box was opened for somebody else');
});

test('files that a page calls dropped are held once the person says so, or where the project’s runs read anyway', async () => {
  const { documents, person, asked } = ready();
  const drop = (paths: string[], projectId: string | null = null) =>
    documents.attach({ conversationId: 'c', source: 'drop', paths, projectId });
  const registered = () => asked.filter(([method]) => method.endsWith('register')).length;
  person.answer = 'cancelled';
  assert.deepEqual(await drop(['/home/x/Lease.pdf']), { success: false, error: 'cancelled', code: 'cancelled' });
  assert.equal(registered(), 0);
  assert.ok((await drop(['/home/x/taxes/2025.pdf'], 'p')).success);
  assert.equal(person.asked.length, 1);
  assert.equal((await drop(['/home/x/taxes/../Lease.pdf'], 'p')).success, false);
  person.answer = 'confirmed';
  assert.ok((await drop(['/home/x/Lease.pdf'])).success);
  assert.equal((await drop([])).success, false);

  const pasted = await documents.attach({ conversationId: 'c', source: 'paste', paths: [], projectId: null });
  assert.ok(pasted.success);
  assert.deepEqual([pasted.files.length, pasted.refused], [1, [{ name: 'a', code: 'b' }]]);
  assert.equal(person.asked.length, 3);
});

test('a handle that the Runner could not end is ended once it is there again', async () => {
  const { documents, ofRunner } = ready();
  await documents.pick(pick);
  ofRunner.set('documents.localHandle.revoke', { ok: false, code: 'runner_unavailable' });
  assert.equal(await documents.revokeAll('logout'), 1);
  assert.deepEqual([documents.heldCount, documents.pendingRevocationCount], [0, 1]);
  ofRunner.set('documents.localHandle.revoke', { ok: false, code: 'device_local_handle_unknown' });
  assert.equal(await documents.retryPendingRevocations(), 1);
});

test('the answer to a decision is Core’s alone', async () => {
  const { documents, core } = ready();
  const attachmentId = `assistant_attachment_${HEX}`;
  const body = {
    contentHash: DIGEST,
    conversationId: 'c',
    decision: 'granted',
    scope: 'document',
    provider: 'core_pdf_parser',
    purpose: 'attachment_parse',
  } as const;
  assert.ok((await documents.cloudParseConsent({ attachmentId, body })).success);
  core.data = 'done';
  const withdrawn = await documents.withdrawCloudParseConsent({ attachmentId });
  assert.equal('code' in withdrawn && withdrawn.code, 'cloud_parse_withdraw_unreadable');
});
