/** The screenshots that the Local Runner keeps on this computer: how it is given one, and what it answers. */
import {
  LOCAL_RUNNER_EVIDENCE_LIMITS,
  RUN_EVIDENCE_VARIANTS,
  RUN_TIMELINE_SCREENSHOT_MIME_TYPES,
  RUN_TIMELINE_SCREENSHOT_SOURCES,
  RUNNER_IDENTIFIER,
} from '../../../core-contracts/conversation-facts/runEvidence.ts';
import { RUN_TIMELINE_EVIDENCE_LIMITS } from '../../../core-contracts/factValues.ts';
import { ifReads, orNull, type Read, readable, record, to, where } from '../../../shared/reading/read.ts';
import { bool, count, int, like, oneOf, time } from '../../../shared/reading/values.ts';
import { stepKey, tolerant } from '../../fact-forms/forms.ts';
import { toolCallId } from '../../fact-forms/stepIds.ts';
import { screenshot } from './runEvidence.ts';

export { LOCAL_RUNNER_EVIDENCE_LIMITS };

const { bytes, thumbnailBytes, listItems } = LOCAL_RUNNER_EVIDENCE_LIMITS;
const base64 = (maxBytes: number) => like(/^[A-Za-z0-9+/]+={0,2}$/, 4 * Math.ceil(maxBytes / 3));
const image = base64(bytes);
const runId = like(RUNNER_IDENTIFIER);
const mimeType = oneOf(RUN_TIMELINE_SCREENSHOT_MIME_TYPES);
const dimension = int(1, RUN_TIMELINE_EVIDENCE_LIMITS.dimension);

const putRequest = record({
  runId,
  source: oneOf(RUN_TIMELINE_SCREENSHOT_SOURCES),
  mimeType,
  data: image,
  width: dimension,
  height: dimension,
  maskApplied: bool,
  capturedAt: ifReads(time),
  toolCallId: ifReads(toolCallId),
  stepKey: ifReads(stepKey),
  thumbnail: ifReads(record({ mimeType, data: base64(thumbnailBytes) })),
});
export type LocalRunnerEvidencePutRequest = Read<typeof putRequest>;
/** The request to keep a screenshot; null when it lacks something that the Runner needs. */
export const localRunnerEvidencePutRequest = tolerant(putRequest);

const evidence = where(screenshot, ({ holder }) => holder === 'device');
export const readLocalRunnerEvidence = tolerant(evidence);

const keptImage = to(
  record({ mimeType, variant: oneOf(RUN_EVIDENCE_VARIANTS), data: image, evidence }),
  ({ data, ...kept }) => ({ dataUrl: `data:${kept.mimeType};base64,${data}`, ...kept }),
);
export const readLocalRunnerEvidenceImage = tolerant(keptImage);

const atLeastOne = orNull(int(1));
const evidenceList = record({
  items: readable(record({ runId, evidence }), { look: listItems }),
  usage: record({ bytes: count, quotaBytes: atLeastOne, retentionDays: atLeastOne, runs: orNull(count) }),
});
export type LocalRunnerEvidenceList = Read<typeof evidenceList>;
export const readLocalRunnerEvidenceList = tolerant(evidenceList);

/** How many screenshots the Runner removed. */
export const readLocalRunnerEvidenceClear = tolerant(record({ cleared: count }));
