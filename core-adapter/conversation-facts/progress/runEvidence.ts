/** Reads what is known of a run's screenshots. Their images are fetched one by one, when somebody looks at them. */
import {
  RUN_EVIDENCE_CLEARED_REASONS,
  RUN_EVIDENCE_DEVICE_CLEAR_STATES,
  RUN_EVIDENCE_ERROR_CODES,
  RUN_EVIDENCE_LIST_ITEMS,
  RUN_EVIDENCE_ROUTES,
  RUN_EVIDENCE_STATES,
  RUN_EVIDENCE_VARIANTS,
  RUN_TIMELINE_SCREENSHOT_MIME_TYPES,
  RUN_TIMELINE_SCREENSHOT_SOURCES,
  RUNNER_EVIDENCE_REF,
  SCREENSHOT_ATTACHMENT_ID,
} from '../../../core-contracts/conversation-facts/runEvidence.ts';
import { RUN_TIMELINE_EVIDENCE_LIMITS } from '../../../core-contracts/factValues.ts';
import { ID_FORMS } from '../../../core-contracts/ids.ts';
import { runRoutes } from '../../../core-contracts/run-stream/routes.ts';
import {
  either,
  ifReads,
  isRecord,
  orNull,
  type Read,
  type Reader,
  readable,
  record,
  self,
  to,
  where,
} from '../../../shared/reading/read.ts';
import { bool, canonical, count, int, is, like, oneOf, time } from '../../../shared/reading/values.ts';
import { digestOrLocalRevision, epochMs, flag, tolerant } from '../../fact-forms/forms.ts';
import { deviceNodeId } from '../../fact-forms/stepIds.ts';

export {
  RUN_EVIDENCE_ROUTES,
  RUN_EVIDENCE_VARIANTS,
  RUN_TIMELINE_EVIDENCE_LIMITS,
  RUN_TIMELINE_SCREENSHOT_MIME_TYPES,
  RUN_TIMELINE_SCREENSHOT_SOURCES,
};

const deviceRef = like(RUNNER_EVIDENCE_REF);
const coreRef = like(SCREENSHOT_ATTACHMENT_ID);
const dimension = int(1, RUN_TIMELINE_EVIDENCE_LIMITS.dimension);
const instant = either(epochMs, time);

export const screenshot = record({
  // One of the two holds the image: a fact that names both, or none, leads nowhere.
  ref: self(sent => {
    const [onDevice, atCore] = [deviceRef(sent.localRef), coreRef(sent.attachmentId)];
    return onDevice === undefined || atCore === undefined ? (onDevice ?? atCore) : undefined;
  }),
  holder: self((sent): 'device' | 'core' => (deviceRef(sent.localRef) === undefined ? 'core' : 'device')),
  source: orNull(oneOf(RUN_TIMELINE_SCREENSHOT_SOURCES)),
  width: orNull(dimension),
  height: orNull(dimension),
  mimeType: orNull(oneOf(RUN_TIMELINE_SCREENSHOT_MIME_TYPES)),
  nodeId: orNull(deviceNodeId),
  sha256: orNull(digestOrLocalRevision),
  bytes: orNull(int(1, RUN_TIMELINE_EVIDENCE_LIMITS.bytes)),
  capturedAt: orNull(instant),
  expiresAt: orNull(instant),
  maskApplied: orNull(bool),
  hasThumbnail: flag,
});
export type RunTimelineScreenshot = Read<typeof screenshot>;
export const readRunTimelineScreenshot = tolerant(screenshot);

/** The path of one image; null for ids of another form. */
export const runEvidenceItemPath = (runId: unknown, evidenceRef: unknown, variant: unknown = 'full'): string | null =>
  runRoutes.evidence.pathOrNull({ runId, evidenceRef, ...(variant === 'thumbnail' && { variant }) });

/** Where a run's evidence is listed and cleared; null for an id of another form. */
export const runEvidencePath = (runId: unknown): string | null => runRoutes.evidenceList.pathOrNull({ runId });

const coreCode = oneOf(RUN_EVIDENCE_ERROR_CODES);
const httpStatus = int(100, 599);

/** Why a request for evidence was refused: in Core's words, or by the status alone. */
export function runEvidenceErrorCode(status: unknown, body: unknown): string {
  const answer = isRecord(body) ? body : {};
  const code = coreCode(isRecord(answer.error) ? answer.error.code : answer.code);
  if (code !== undefined) return code;
  if (httpStatus(status) === undefined) return 'evidence_unavailable';
  if (status === 413) return 'evidence_too_large';
  return status === 409 ? 'device_offline' : `http_${status}`;
}

const isGone = (state: unknown) => state === 'cleared' || state === 'expired';
/** Said only of an item that is gone. */
const ofGone = <T>(key: string, read: Reader<T>) =>
  ifReads(self(item => (isGone(item.state) ? read(item[key]) : undefined)));

const item = where(
  record({
    ref: like(ID_FORMS.evidenceRef),
    state: oneOf(RUN_EVIDENCE_STATES),
    screenshot,
    clearedAt: ofGone('clearedAt', time),
    clearedReason: ofGone('clearedReason', oneOf(RUN_EVIDENCE_CLEARED_REASONS)),
  }),
  ({ ref, screenshot }) => ref === screenshot.ref,
);
export type RunEvidenceItem = Read<typeof item>;

const runId = canonical(512);
const listed = to(
  record({ ok: is(true), runId, items: readable(item, { look: RUN_EVIDENCE_LIST_ITEMS }) }),
  ({ runId, items }) => ({ runId, items }),
);
export const readRunEvidenceListResponse = tolerant(listed);

const cleared = to(
  record({
    ok: is(true),
    runId,
    core: record({ cleared: count }),
    device: orNull(record({ state: orNull(oneOf(RUN_EVIDENCE_DEVICE_CLEAR_STATES)), cleared: orNull(count) })),
  }),
  ({ runId, core, device }) => ({
    runId,
    coreCleared: core.cleared,
    deviceState: device?.state ?? null,
    deviceCleared: device?.cleared ?? null,
  }),
);
/** How much evidence of a run Core removed, and what became of the part on the device. */
export const readRunEvidenceClearResponse = tolerant(cleared);
