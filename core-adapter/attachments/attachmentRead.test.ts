import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  attachmentReadErrorCode,
  parseVeskBrellAssistantAttachmentReadResponse,
  verifyVeskBrellAssistantAttachmentReadResponse,
} from './attachmentRead.ts';
import { readAttachment } from './testing/storedAttachment.ts';

const answer = readAttachment({ contentBase64: 'YWJj' });
const { attachment, attachmentRef } = answer;

test('an answer is believed only for the attachment that was meant', async () => {
  const expected = { conversationId: 'c', ...attachmentRef };
  assert.deepEqual(await verifyVeskBrellAssistantAttachmentReadResponse(answer, expected), answer);
  const other = 'f'.repeat(64);
  const cases: [object, object, RegExp][] = [
    [{}, { conversationId: 'd' }, /binding/],
    [{}, { contentHash: other }, /binding/],
    [{ attachmentRef: { ...attachmentRef, contentHash: other } }, {}, /binding/],
    [{ attachment: { ...attachment, lifecycle: 'tombstoned' } }, {}, /binding/],
    [{ contentBase64: 'YWJjZA==' }, {}, /byte length/],
    [{ extra: 1 }, {}, /Unexpected shape/],
  ];
  for (const [sent, of, message] of cases) {
    const read = () => parseVeskBrellAssistantAttachmentReadResponse({ ...answer, ...sent }, { ...expected, ...of });
    assert.throws(read, message);
  }
  const forged = { ...answer, contentBase64: 'YWJk' };
  await assert.rejects(verifyVeskBrellAssistantAttachmentReadResponse(forged, expected), /content hash is invalid/);
  await assert.rejects(verifyVeskBrellAssistantAttachmentReadResponse(answer, expected, null), /is unavailable/);
});

test('the code of a failed read, wherever it stands', () => {
  const cases: [unknown, string | null][] = [
    [Object.assign(new Error(), { code: 'a', payload: { code: 'b' } }), 'a'],
    [{ code: '', payload: { code: 'b' } }, 'b'],
    [{ code: 5, data: { code: 'c' } }, 'c'],
    [new Error('x'), null],
    ['code', null],
    [null, null],
  ];
  for (const [error, code] of cases) assert.equal(attachmentReadErrorCode(error), code, JSON.stringify(error));
});
