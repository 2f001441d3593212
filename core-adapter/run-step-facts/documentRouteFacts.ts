/** The steps in which Core generates a document: its outline, its rendered file and its preview. */
import {
  ASSISTANT_DOCUMENT_FORMATS,
  ASSISTANT_DOCUMENT_SPEC_FILE_PATH,
  ASSISTANT_RUN_DOCUMENT_STEP_IDS,
  ASSISTANT_RUN_DOCUMENT_STEP_STATUSES,
} from '../../core-contracts/run-step-facts/document.ts';
import { isRecord, orNull, type Read, record, variants } from '../../shared/reading/read.ts';
import { canonical, code, int, is, oneOf } from '../../shared/reading/values.ts';
import { among } from '../fact-forms/forms.ts';
import { observation } from '../fact-forms/observation.ts';
import { stepRows } from '../fact-forms/stepRows.ts';

const id = canonical(512);
const failureCode = orNull(code(160));
const format = orNull(oneOf(ASSISTANT_DOCUMENT_FORMATS));
const amount = orNull(int(1, 1_000));

const renderSummary = record({
  format,
  artifactKind: orNull(oneOf(['presentation', 'document'])),
  renderStatus: orNull(oneOf(['rendered', 'spec_only'])),
  mimeType: orNull(canonical(256)),
  primaryFilePath: orNull(canonical(120)),
  specFilePath: orNull(is(ASSISTANT_DOCUMENT_SPEC_FILE_PATH)),
  pageCount: amount,
  sectionCount: amount,
  byteLength: orNull(int(1)),
  failureCode,
});

const statuses = ASSISTANT_RUN_DOCUMENT_STEP_STATUSES;
const outline = record({
  stepId: is('document.outline'),
  status: oneOf(statuses['document.outline']),
  format,
  sectionCount: amount,
  clippedFieldCount: orNull(int(0, 100_000)),
});
const render = record({
  stepId: is('document.render'),
  status: oneOf(statuses['document.render']),
  artifactId: id,
  artifactVersionId: id,
  summary: orNull(renderSummary),
});
const preview = record({
  stepId: is('document.preview'),
  status: oneOf(statuses['document.preview']),
  artifactId: id,
  artifactVersionId: id,
  failureCode,
});
const step = variants('stepId', {
  'document.outline': outline,
  'document.render': render,
  'document.preview': preview,
});

export type AssistantRunDocumentStep = Read<typeof step>;
export interface AssistantRunDocumentSummary {
  outline: Read<typeof outline> | null;
  render: Read<typeof render> | null;
  preview: Read<typeof preview> | null;
}

export const isAssistantRunDocumentStepId = among(ASSISTANT_RUN_DOCUMENT_STEP_IDS);

export const readAssistantRunDocumentStep = (payload: unknown): AssistantRunDocumentStep | null =>
  isRecord(payload) && payload.phase === 'document' ? (step(payload) ?? null) : null;

export const parseAssistantRunDocumentEvent = observation({
  stepIds: ASSISTANT_RUN_DOCUMENT_STEP_IDS,
  phase: 'document',
  payload: step,
  result: 'same',
});

export interface AssistantRunDocumentFilter {
  runId?: string | undefined;
  artifactId?: string | undefined;
  artifactVersionId?: string | undefined;
}

/**
 * The latest fact of each step; null when the run has none that the filter lets through. An outline names no artifact,
 * so it passes every filter.
 */
export function summarizeAssistantRunDocument(
  events: readonly unknown[],
  { runId, artifactId, artifactVersionId }: AssistantRunDocumentFilter = {},
): AssistantRunDocumentSummary | null {
  const isOther = (view: Read<typeof render> | Read<typeof preview>) =>
    artifactVersionId !== undefined &&
    (view.artifactVersionId !== artifactVersionId || (artifactId !== undefined && view.artifactId !== artifactId));
  const summary: AssistantRunDocumentSummary = { outline: null, render: null, preview: null };
  // Every step of the run counts for the order, those of other kinds too.
  const read = (payload: unknown) => ({ step: readAssistantRunDocumentStep(payload) });
  for (const { view } of stepRows(events, { runId, read })) {
    if (!view.step) continue;
    if (view.step.stepId === 'document.outline') summary.outline = view.step;
    else if (isOther(view.step)) continue;
    else if (view.step.stepId === 'document.render') summary.render = view.step;
    else summary.preview = view.step;
  }
  return summary.outline || summary.render || summary.preview ? summary : null;
}
