import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ASSISTANT_RUN_ATTACHMENT_COVERAGE_LIMITS } from '../../../core-contracts/conversation-facts/documentCoverage.ts';
import {
  readAssistantRunAttachmentCoverage,
  readAssistantRunDocumentCoverage,
  readAssistantRunDocumentCoverageSummary,
  readAssistantRunDocumentSource,
  readCoverageSheets,
  readRanges,
  sameAssistantRunDocumentCoverageSummary,
} from './documentCoverage.ts';

const attachmentId = `assistant_attachment_${'a'.repeat(32)}`;
const refId = `device_local_ref_${'b'.repeat(32)}`;
const kind = 'chat_attachment';
const page = (from: number, to: number) => ({ unit: 'page', from, to });

test('ranges and sheets lose their bad entries alone', () => {
  assert.deepEqual(readRanges([page(5, 3), { ...page(1, 2), more: 1 }, null, page(0, 1)]), [page(1, 2)]);
  assert.deepEqual([readRanges({}), readCoverageSheets('x')], [null, []]);
  assert.deepEqual(readCoverageSheets([{ range: 'A1' }, { name: 'Q1', range: 'a1', blocks: [page(1, 2)] }]), [
    { name: 'Q1', range: null, blocks: null, delivered: null },
  ]);
});

test('the coverage of a document', () => {
  const empty = {
    documentId: null,
    version: null,
    physicalPages: null,
    printedPageMap: null,
    parsedRanges: null,
    deliveredRanges: null,
    modelInputRanges: null,
    truncated: null,
    imageOnlyPages: null,
  };
  assert.deepEqual(readAssistantRunDocumentCoverage({ sheets: [{}] }), empty);
  assert.equal(readAssistantRunDocumentCoverage([]), null);
  const read = readAssistantRunDocumentCoverage({
    parsedRanges: [],
    printedPageMap: [
      { physical: 0, printed: 'i' },
      { physical: 3, printed: 'iii' },
    ],
    imageOnlyPages: [2, '3'],
    sheets: [{ name: 'Q1', range: 'A1:F20', delivered: true }],
  });
  assert.deepEqual(read, {
    ...empty,
    parsedRanges: [],
    printedPageMap: [{ physical: 3, printed: 'iii' }],
    imageOnlyPages: [2],
    sheets: [{ name: 'Q1', range: 'A1:F20', blocks: null, delivered: true }],
  });
});

test('a source is an attachment of Core or one on the device, never both', () => {
  for (const source of [
    { kind, attachmentId },
    { kind, refId },
  ]) {
    assert.deepEqual(readAssistantRunDocumentSource(source), source);
  }
  for (const source of [{ kind, attachmentId, refId }, { kind }, { kind, attachmentId, more: 1 }, { attachmentId }]) {
    assert.equal(readAssistantRunDocumentSource(source), null, JSON.stringify(source));
  }
});

const coverage = { ordinal: 0, source: { kind, attachmentId }, deliveredPages: 10 };
const complete: [sent: object, expected: boolean | null][] = [
  [{ physicalPages: 10, complete: true }, true],
  [{ physicalPages: 10, complete: true, deliveredPages: 9 }, null],
  [{ physicalPages: 10, complete: false }, false],
  [{ complete: true }, null],
  [{ complete: false }, null],
  [{ physicalPages: 10, complete: 1 }, null],
];
for (const [sent, expected] of complete) {
  test(`an attachment with ${JSON.stringify(sent)} is complete: ${expected}`, () => {
    assert.equal(readAssistantRunAttachmentCoverage({ ...coverage, ...sent })?.complete, expected);
  });
}

test('an attachment parsed in the cloud has no ranges of its own', () => {
  const read = readAssistantRunAttachmentCoverage({
    ...coverage,
    via: ['cloud_parse', 'magic', 'text', 'cloud_parse'],
    deliveredRanges: [page(1, 3), { unit: 'block', from: 1, to: 2 }],
    imageOnlyPages: -1,
    parsedRanges: [page(1, 2)],
  });
  assert.deepEqual(read, {
    ...coverage,
    via: ['cloud_parse', 'text'],
    physicalPages: null,
    deliveredRanges: [page(1, 3)],
    imageOnlyPages: 0,
    complete: null,
    parsedRanges: null,
  });
  assert.equal('parsedRanges' in (readAssistantRunAttachmentCoverage(coverage) ?? {}), false);
  assert.equal(readAssistantRunAttachmentCoverage({ ...coverage, source: null }), null);
});

test('a turn lists each attachment once, in order', () => {
  const read = readAssistantRunDocumentCoverageSummary([
    { ...coverage, ordinal: 2, deliveredPages: 1 },
    { ...coverage, ordinal: ASSISTANT_RUN_ATTACHMENT_COVERAGE_LIMITS.attachments },
    { ...coverage, ordinal: 2, deliveredPages: 2 },
    { ...coverage, ordinal: 1 },
  ]);
  assert.deepEqual(
    read?.map(({ ordinal, deliveredPages }) => [ordinal, deliveredPages]),
    [
      [1, 10],
      [2, 1],
    ],
  );
  assert.equal(readAssistantRunDocumentCoverageSummary({}), null);
  const again = readAssistantRunDocumentCoverageSummary(structuredClone(read));
  assert.equal(sameAssistantRunDocumentCoverageSummary(read, again), true);
  assert.equal(sameAssistantRunDocumentCoverageSummary(read, read?.slice(1)), false);
  assert.equal(sameAssistantRunDocumentCoverageSummary([], null), false);
});
