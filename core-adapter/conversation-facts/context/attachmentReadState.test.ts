import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readAssistantAttachmentReadEvidence, readAssistantAttachmentReadState } from './attachmentReadState.ts';

const attachmentId = `assistant_attachment_${'a'.repeat(32)}`;
const node = (digit: number) => ({ nodeId: `device_node_${String(digit).repeat(32)}` });
const sent = { attachmentId, status: 'partial' };
const read = {
  attachmentId,
  ordinal: 0,
  status: 'partial',
  reason: null,
  complete: false,
  converted: false,
  textOnly: false,
  converterRequired: false,
  cloudParseOffer: false,
  unitsNotRead: 0,
  needsOcrUnits: 0,
  ocrUnits: null,
  contentLocation: null,
  deviceSelection: null,
  parserId: null,
  originalRetained: null,
};
const choosePath = '/v1/chat/conversations/c:1/attachment-reader';
const evidence = { source: `ev:${attachmentId}:v:2`, blockPages: [[1, 2, 1]] };
const readEvidence = { source: evidence.source, attachmentId, documentVersion: 'v:2', blockPages: [[1, 2, 1]] };

const cases: [name: string, more: object, expected: object | null][] = [
  ['nothing but its identity', {}, read],
  [
    'values out of their bounds',
    { ordinal: 32, unitsNotRead: -1, needsOcrUnits: 1_000_001, ocrUnits: -1, complete: 1, originalRetained: 0 },
    read,
  ],
  [
    'values that read',
    { ordinal: 31, ocrUnits: 0, textOnly: true },
    { ...read, ordinal: 31, ocrUnits: 0, textOnly: true },
  ],
  ['an unknown status', { status: 'constructor' }, null],
  ['the id of something else', { attachmentId: 'c' }, null],
  [
    'two devices to choose from',
    { deviceSelection: { candidates: [node(1), null, node(1), node(2)], choosePath } },
    { ...read, deviceSelection: { candidates: [node(1).nodeId, node(2).nodeId], choosePath } },
  ],
  [
    'a second device in ninth place',
    { deviceSelection: { candidates: [node(1), node(1), ...Array(6).fill({}), node(2)], choosePath } },
    read,
  ],
  [
    'a choice at another route',
    { deviceSelection: { candidates: [node(1), node(2)], choosePath: '/v1/chat/conversations/../attachment-reader' } },
    read,
  ],
  ['evidence', { evidence }, { ...read, evidence: readEvidence }],
  [
    'evidence of another attachment',
    { evidence: { ...evidence, source: evidence.source.replace(/a{32}/, 'b'.repeat(32)) } },
    read,
  ],
  ['evidence with a third key', { evidence: { ...evidence, more: 1 } }, read],
];
for (const [name, more, expected] of cases) {
  test(name, () => assert.deepEqual(readAssistantAttachmentReadState({ ...sent, ...more }), expected));
}

test('runs of blocks that make no sense are dropped alone', () => {
  const blockPages = [[5, 3, 1], [3, 5, 1], [1, 2, 3, 4], [0, 1, 1], 'x'];
  assert.deepEqual(readAssistantAttachmentReadEvidence({ ...evidence, blockPages })?.blockPages, [[3, 5, 1]]);
  assert.equal(readAssistantAttachmentReadEvidence({ ...evidence, blockPages: {} }), null);
});
