import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DEVICE_LOCAL_ATTACHMENT_CORE_FIELDS } from '../../core-contracts/attachments/deviceLocal.ts';
import { isStrictLocalDataHandling, readConversationDataHandling } from './dataHandling.ts';
import {
  buildDeviceLocalAttachmentRefRequest,
  buildRunDeviceLocalAttachments,
  readAssistantRunDeviceLocalAttachments,
  readDeviceLocalAttachmentRef,
  readDeviceLocalHandle,
} from './deviceLocalAttachments.ts';

const hex = 'a'.repeat(32);
const digest = hex + hex;
const facts = {
  conversationId: 'c',
  dataPolicyId: null,
  policySource: 'cloud_chat',
  attachmentParsing: 'core_server',
  contentToCloudModel: 'yes',
  notice: null,
  confirmationsRequired: [],
};

test('what happens to the files of a conversation', () => {
  const notices: [object, string | undefined][] = [
    [{}, 'cloud_core'],
    [{ attachmentParsing: 'device' }, 'cloud_device'],
    [{ contentToCloudModel: 'excerpts', attachmentParsing: 'device' }, 'excerpts'],
    [{ contentToCloudModel: 'no' }, 'strict_local'],
    [{ dataPolicyId: 'strict_local', contentToCloudModel: 'excerpts' }, 'strict_local'],
    [{ dataPolicyId: 'strict_local', policySource: 'unavailable' }, 'unavailable'],
    [{ dataPolicyId: undefined }, undefined],
    [{ dataPolicyId: 'other' }, undefined],
    [{ attachmentParsing: null }, undefined],
    [{ conversationId: 'a/b' }, undefined],
    [{ conversationId: 'd' }, undefined],
  ];
  for (const [of, notice] of notices) {
    const read = readConversationDataHandling({ dataHandling: { ...facts, ...of } }, { conversationId: 'c' });
    assert.equal(read?.noticeKey, notice);
    assert.equal(isStrictLocalDataHandling(read), notice === 'strict_local');
  }
  const { confirmationsRequired: _, ...kept } = facts;
  assert.deepEqual(readConversationDataHandling({ ...facts, notice: 'x'.repeat(201) }), {
    ...kept,
    noticeKey: 'cloud_core',
  });
});

const contentRevision = `dlr1:${digest}`;
const handle = {
  handleId: `dlh_${hex}`,
  handleDigest: digest,
  conversationId: 'c',
  byteLength: 20_971_520,
  format: 'pdf',
  displayName: 'Secret plan.pdf',
  expiresAt: '2026-01-01T00:00:00Z',
};

test('a document that stays here is told to Core without its name', () => {
  const nodeId = `device_node_${hex}`;
  const read = readDeviceLocalHandle({ ...handle, contentRevision, more: 1 })!;
  assert.deepEqual(read, { ...handle, contentRevision, contentSha256: null });
  const asked = buildDeviceLocalAttachmentRefRequest(read, nodeId);
  assert.deepEqual(Object.keys(asked), DEVICE_LOCAL_ATTACHMENT_CORE_FIELDS);
  assert.equal(asked.fileName, null);
  const older = readDeviceLocalHandle({ ...handle, contentSha256: digest })!;
  assert.equal('contentRevision' in buildDeviceLocalAttachmentRefRequest(older, nodeId), false);

  assert.throws(() => buildDeviceLocalAttachmentRefRequest(read, 'node'), /^Error: device_local_node_unknown$/);
  const neither = { ...read, contentRevision: null };
  assert.throws(() => buildDeviceLocalAttachmentRefRequest(neither, nodeId), /^Error: device_local_revision_unknown$/);

  for (const refused of [
    {},
    { contentRevision, contentSha256: digest },
    { contentRevision: null, contentSha256: digest },
    { contentRevision, contentSha256: 'x' },
    { contentRevision, byteLength: 20_971_521 },
    { contentRevision, byteLength: 0 },
    { contentRevision, displayName: '' },
    { contentRevision, expiresAt: 'soon' },
  ]) {
    assert.equal(readDeviceLocalHandle({ ...handle, ...refused }), null, JSON.stringify(refused));
  }
});

test('references to such documents', () => {
  const refId = (at: number) => `device_local_ref_${String(at).padStart(32, '0')}`;
  const ref = { refId: refId(1), conversationId: 'c', handleDigest: digest, contentLocation: 'device_local' };
  assert.deepEqual(readDeviceLocalAttachmentRef({ ref: { ...ref, more: 1 } }), ref);
  assert.equal(readDeviceLocalAttachmentRef({ ref: { ...ref, contentLocation: 'core' } }), null);
  assert.equal(readDeviceLocalAttachmentRef(ref), null);

  const ids = Array.from({ length: 40 }, (_, at) => refId(at));
  const built = buildRunDeviceLocalAttachments([ids[0], 'x', ...ids]);
  assert.deepEqual(
    built,
    ids.slice(0, 32).map(refId => ({ refId })),
  );
  assert.equal(buildRunDeviceLocalAttachments(['x', 1]), null);

  const fact = { refId: refId(1), format: 'csv', byteLength: 1 };
  assert.deepEqual(readAssistantRunDeviceLocalAttachments([{ ...fact, name: 'x' }, null, fact]), [fact]);
  assert.equal(readAssistantRunDeviceLocalAttachments([...Array(32).fill(null), fact]), null);
});
