import assert from 'node:assert/strict';
import { test } from 'node:test';
import { stepEvent } from '../run-stream/testing/stepEvent.ts';
import {
  parseAssistantRunDocumentEvent,
  readAssistantRunDocumentStep,
  summarizeAssistantRunDocument,
} from './documentRouteFacts.ts';

const outline = { stepId: 'document.outline', phase: 'document', status: 'completed', sectionCount: 4 };
const version = { artifactId: 'a', artifactVersionId: 'v1' };
const render = { stepId: 'document.render', phase: 'document', status: 'completed', ...version };
const preview = { ...render, stepId: 'document.preview', status: 'failed', failureCode: 'document_preview_failed' };
const unread = {
  format: null,
  artifactKind: null,
  renderStatus: null,
  mimeType: null,
  primaryFilePath: null,
  specFilePath: null,
  pageCount: null,
  sectionCount: null,
  byteLength: null,
  failureCode: null,
};

test('a document step keeps its identity strictly and each fact alone', () => {
  const cases: [object, object | null][] = [
    [
      { ...outline, format: 'papyrus', clippedFieldCount: -1 },
      { stepId: 'document.outline', status: 'completed', format: null, sectionCount: 4, clippedFieldCount: null },
    ],
    [{ ...outline, status: 'started' }, null],
    [{ ...outline, phase: 'tool' }, null],
    [{ ...outline, stepId: 'document.other' }, null],
    [
      { ...render, summary: { pageCount: 0, sectionCount: 3, specFilePath: 'other.json', renderStatus: 'spec_only' } },
      {
        stepId: 'document.render',
        status: 'completed',
        ...version,
        summary: { ...unread, sectionCount: 3, renderStatus: 'spec_only' },
      },
    ],
    [
      { ...render, summary: [] },
      { stepId: 'document.render', status: 'completed', ...version, summary: null },
    ],
    [{ ...render, artifactVersionId: undefined }, null],
    [preview, { stepId: 'document.preview', status: 'failed', ...version, failureCode: 'document_preview_failed' }],
  ];
  for (const [payload, view] of cases) {
    assert.deepEqual(readAssistantRunDocumentStep(payload), view, JSON.stringify(payload));
    const event = stepEvent(payload);
    assert.equal(parseAssistantRunDocumentEvent(event), view && event);
  }
});

test('the summary of a document holds the latest fact of each step', () => {
  const type = 'run_progress_step';
  const events = [
    { type, seq: 9, runId: 'r', payload: { ...render, status: 'completed' } },
    { type, seq: 2, runId: 'r', payload: outline },
    { type, seq: 5, runId: 'r', payload: { ...render, status: 'started' } },
    { type, seq: 10, runId: 'r', payload: { ...preview, artifactVersionId: 'v2' } },
  ];
  const folded = summarizeAssistantRunDocument(events, { runId: 'r', artifactVersionId: 'v1' });
  assert.equal(folded?.render?.status, 'completed');
  assert.equal(folded?.outline?.sectionCount, 4);
  assert.equal(folded?.preview, null);

  const unnumbered = summarizeAssistantRunDocument([...events, { type, payload: { stepId: 'other' } }]);
  assert.equal(unnumbered?.render?.status, 'started');
  assert.equal(unnumbered?.preview?.artifactVersionId, 'v2');

  const onlyOutline = summarizeAssistantRunDocument(events, { artifactId: 'b', artifactVersionId: 'v3' });
  assert.ok(onlyOutline?.outline && !onlyOutline.render);
  assert.ok(summarizeAssistantRunDocument(events, { artifactId: 'b' })?.render);
  assert.equal(summarizeAssistantRunDocument(events, { runId: 'other' }), null);
});
