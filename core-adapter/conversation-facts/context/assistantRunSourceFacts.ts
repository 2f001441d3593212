/** Reads how documents were parsed, what of them a request held, and how a conclusion stood up to its sources. */
import {
  ASSISTANT_RUN_DOCUMENT_AVAILABILITY,
  ASSISTANT_RUN_DOCUMENT_CHART_CHECKS,
  ASSISTANT_RUN_DOCUMENT_PARSED_ON,
  ASSISTANT_RUN_DOCUMENT_RETENTION,
  ASSISTANT_RUN_DOCUMENT_SOURCE_KINDS,
  ASSISTANT_RUN_EVIDENCE_TASK_KINDS,
  ASSISTANT_RUN_EVIDENCE_VERDICTS,
  ASSISTANT_RUN_REQUEST_INCLUDED_MODES,
  DOCUMENT_SOURCE_ID,
  DOCUMENT_VERSION,
  EVIDENCE_ID,
} from '../../../core-contracts/conversation-facts/attachmentTask.ts';
import {
  ASSISTANT_RUN_CONCLUSION_VERIFIED_STEP_ID,
  ASSISTANT_RUN_DOCUMENT_PARSED_STEP_ID,
  ASSISTANT_RUN_REQUEST_INCLUDED_SOURCES_STEP_ID,
} from '../../../core-contracts/conversation-facts/stepIds.ts';
import {
  isRecord,
  list,
  orNull,
  type Read,
  type Reader,
  readable,
  record,
  self,
  where,
} from '../../../shared/reading/read.ts';
import { bool, canonical, count, int, like, oneOf } from '../../../shared/reading/values.ts';
import { bilingual, blockPages, items, ofStep, safeCode, stepKey, tolerant } from '../../fact-forms/forms.ts';
import { roleOfStep, stepAttempt } from './assistantRunModelFacts.ts';

const tally = orNull(count);

const pageTotal = orNull(int(0, 1_000_000));
interface PageCounts {
  total: number | null;
  failed: number | null;
  imageOnly: number | null;
}
const countsOf = (total: unknown, failed: unknown, imageOnly: unknown): PageCounts => ({
  total: pageTotal(total) ?? null,
  failed: tally(failed) ?? null,
  imageOnly: tally(imageOnly) ?? null,
});
/** Core writes the pages beside the other facts of a source, or in a record of their own. The first form wins whole. */
const pages = orNull(
  self(source => {
    const flat = ['totalPages', 'failedPages', 'imageOnlyPages'];
    if (flat.some(key => Object.hasOwn(source, key))) {
      return countsOf(source.totalPages, source.failedPages, source.imageOnlyPages);
    }
    const { pages } = source;
    return isRecord(pages) ? countsOf(pages.total, pages.failed, pages.imageOnly) : undefined;
  }),
);

const charts = int(0, 100_000);
const parsedSource = record({
  sourceId: like(DOCUMENT_SOURCE_ID),
  documentVersion: like(DOCUMENT_VERSION),
  kind: oneOf(ASSISTANT_RUN_DOCUMENT_SOURCE_KINDS),
  parsedOn: oneOf(ASSISTANT_RUN_DOCUMENT_PARSED_ON),
  strictLocal: bool,
  localParse: bool,
  fileName: orNull(canonical(200)),
  parseVersion: orNull(canonical(120)),
  contentStaysLocal: orNull(bool),
  blocksRead: tally,
  pagesRead: orNull(canonical(200)),
  pages,
  charts: orNull(record({ pending: charts, checked: charts })),
  retention: orNull(oneOf(ASSISTANT_RUN_DOCUMENT_RETENTION)),
  totalUnits: orNull(int(0, 10_000_000)),
  chartCheck: orNull(oneOf(ASSISTANT_RUN_DOCUMENT_CHART_CHECKS)),
  availability: orNull(oneOf(ASSISTANT_RUN_DOCUMENT_AVAILABILITY)),
  blockPages: self(source => (Array.isArray(source.blockPages) ? blockPages(source.blockPages) : [])),
});
const documentParsed = record({ sources: list(parsedSource, 16, 1) });
export type AssistantRunParsedSource = Read<typeof parsedSource>;

const evidenceId = like(EVIDENCE_ID);
export const parseAssistantRunEvidenceId = tolerant(evidenceId);

const includedSources = record({
  stepKey,
  role: roleOfStep,
  stepAttempt: orNull(stepAttempt),
  mode: oneOf(ASSISTANT_RUN_REQUEST_INCLUDED_MODES),
  blocks: tally,
  omitted: tally,
  priority: orNull(record({ cited: tally, conditions: tally, overview: tally })),
  evidenceIds: items(evidenceId, { keep: 24 }),
  evidenceIdsTotal: tally,
  sourceTextIncluded: bool,
  contentStaysLocal: bool,
});

const verdict = oneOf(ASSISTANT_RUN_EVIDENCE_VERDICTS);
const citationCounts = record({
  citations: tally,
  verified: tally,
  invalid: tally,
  partial: tally,
  unverified: tally,
  system: tally,
  delivery: tally,
});
const counts: Reader<Read<typeof citationCounts>> = value => citationCounts(isRecord(value) ? value : {});
const failedEvidence = where(
  record({ code: safeCode, evidenceIds: readable(evidenceId, { look: 12 }) }),
  entry => entry.evidenceIds.length > 0,
);

const conclusionVerified = record({
  stage: oneOf(['verify', 'final']),
  taskKind: oneOf(ASSISTANT_RUN_EVIDENCE_TASK_KINDS),
  verdict,
  counts,
  codes: items(safeCode, { keep: 16 }),
  failedEvidence: items(failedEvidence, { look: 16 }),
  subgoals: items(record({ kind: safeCode, verdict: orNull(verdict) }), { keep: 4 }),
  localizedDetail: orNull(bilingual(240)),
});

export const readAssistantRunDocumentParsedPayload = tolerant(
  ofStep(ASSISTANT_RUN_DOCUMENT_PARSED_STEP_ID, documentParsed),
);
export const readAssistantRunRequestIncludedSourcesPayload = tolerant(
  ofStep(ASSISTANT_RUN_REQUEST_INCLUDED_SOURCES_STEP_ID, includedSources),
);
export const readAssistantRunConclusionVerifiedPayload = tolerant(
  ofStep(ASSISTANT_RUN_CONCLUSION_VERIFIED_STEP_ID, conclusionVerified),
);
