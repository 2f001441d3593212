import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assistantBinaryAttachmentFileName, readAssistantAttachmentBinaryReadResponse } from './binaryAttachments.ts';

const HEX = 'a'.repeat(32);
const HASH = 'b'.repeat(64);
const attachmentId = `assistant_attachment_${HEX}`;
const fact = {
  v: 1,
  state: 'ok',
  file: { name: 'tool', sha256: HASH, bytes: 9, kind: 'fat' },
  architectures: ['arm64'],
  signature: null,
  linkedLibraryCount: 1,
  entitlementCount: 0,
  urlHitCount: 0,
  reportPath: null,
  reasonCode: null,
  message: null,
};
const attachment = {
  attachmentId,
  conversationId: 'c',
  kind: 'assistant_binary',
  fileName: 'tool',
  contentHash: HASH,
  mimeType: 'application/x-mach-binary',
  byteLength: 3,
  lifecycle: 'active',
  createdAt: '2026-01-02T03:04:05Z',
};
const part = { kind: 'slice', arch: 'arm64', sourceSha256: HASH, sourceBytes: 9 };
const facts = { v: 1, fact, libraries: ['/usr/lib/libz.dylib'], rpaths: [], entitlementKeys: [] };
const binary = { v: 1, runId: 'run_1', toolCallId: `agent_tool_call_${HEX}`, part, facts };
const payload = {
  ok: true,
  attachment,
  attachmentRef: { attachmentId, contentHash: HASH },
  contentBase64: 'AAAA',
  binary,
};

test('the copy of a program reads whole or not at all', () => {
  const read = (answer: object, expected: object = {}) =>
    readAssistantAttachmentBinaryReadResponse(answer, { attachmentId, ...expected });
  assert.deepEqual(read(payload, { contentHash: HASH }), {
    attachmentId,
    contentHash: HASH,
    fileName: 'tool',
    byteLength: 3,
    binary,
  });
  const copied = { attachmentId, contentHash: HASH, part: 'whole', arch: null, bytes: 3 };
  const faults: [string, object, object?][] = [
    ['another key', { ...payload, more: 1 }],
    ['another attachment', payload, { attachmentId: `assistant_attachment_${'c'.repeat(32)}` }],
    ['another content', payload, { contentHash: 'c'.repeat(64) }],
    ['a reference to another', { ...payload, attachmentRef: { attachmentId, contentHash: 'c'.repeat(64) } }],
    ['a large one', { ...payload, attachment: { ...attachment, byteLength: 9 * 1024 * 1024 } }],
    ['one that is gone', { ...payload, attachment: { ...attachment, lifecycle: 'tombstoned' } }],
    ['a document', { ...payload, attachment: { ...attachment, kind: 'user_file_attachment' } }],
    ['no base64', { ...payload, contentBase64: 'AA-A' }],
    ['a slice of nothing', { ...payload, binary: { ...binary, part: { ...part, arch: null } } }],
    ['a whole of one kind', { ...payload, binary: { ...binary, part: { ...part, kind: 'whole' } } }],
    [
      'a copy of a copy',
      { ...payload, binary: { ...binary, facts: { ...facts, fact: { ...fact, attachment: copied } } } },
    ],
  ];
  for (const [what, answer, expected] of faults) assert.equal(read(answer, expected), null, what);
});

test('a slice is named after its architecture', () => {
  assert.equal(assistantBinaryAttachmentFileName(' tool ', { part: 'slice', arch: 'arm64' }), 'tool.arm64');
  assert.equal(assistantBinaryAttachmentFileName(' ', { part: 'whole', arch: null }), 'binary');
});
