/**
 * What an action worked on or a viewer watches, and how far an action got. What this build does not know is dropped
 * alone, and never read as a stronger claim.
 */
import {
  ACTION_RESULT_EXECUTION_SITES,
  ACTION_RESULT_STATES,
  WORK_TARGET_BROWSER_PLANES,
  WORK_TARGET_CAPABILITIES,
  WORK_TARGET_FILE_SCOPES,
  WORK_TARGET_ID,
  WORK_TARGET_VIEW_MODES,
} from '../../core-contracts/artifacts/workTargets.ts';
import {
  from,
  ifReads,
  nullable,
  or,
  orNull,
  type Read,
  readable,
  record,
  to,
  variants,
} from '../../shared/reading/read.ts';
import { code, count, is, like, oneOf, text, time } from '../../shared/reading/values.ts';

const id = like(WORK_TARGET_ID);
const optionalId = ifReads(id);

/** Every target may say how it is watched. */
const watching = {
  viewMode: ifReads(oneOf(WORK_TARGET_VIEW_MODES)),
  capabilities: ifReads(readable(oneOf(WORK_TARGET_CAPABILITIES), { by: one => one })),
};
const target = variants('kind', {
  artifact: record({
    kind: is('artifact'),
    artifactId: id,
    savedVersionId: id,
    runningVersionId: ifReads(nullable(id)),
    projectId: optionalId,
    previewSessionId: optionalId,
    ...watching,
  }),
  runtime: record({
    kind: is('runtime'),
    projectId: id,
    runtimeBindingId: id,
    previewSessionId: id,
    checkpointId: optionalId,
    ...watching,
  }),
  browser: record({
    kind: is('browser'),
    plane: oneOf(WORK_TARGET_BROWSER_PLANES),
    browserSessionId: optionalId,
    hostId: optionalId,
    tabId: optionalId,
    frameId: optionalId,
    documentEpoch: ifReads(count),
    url: ifReads(text(2_048)),
    ...watching,
  }),
  file: record({
    kind: is('file'),
    path: text(4_096),
    scope: oneOf(WORK_TARGET_FILE_SCOPES),
    projectId: optionalId,
    attachmentId: optionalId,
    fileVersionId: optionalId,
    ...watching,
  }),
});
export type WorkTargetRefV1 = Read<typeof target>;
export const readWorkTargetRef = orNull(target);

export type ActionResultState = (typeof ACTION_RESULT_STATES)[number];
export const readActionResultState = or(oneOf(ACTION_RESULT_STATES), 'result_pending' as const);

const LADDER: readonly ActionResultState[] = ['queued', 'dispatched', 'opened', 'rendered', 'verified'];
/** How far an action got, from 1; 0 for a state that is no step on the way. */
export const actionResultStateRank = (state: ActionResultState): number => LADDER.indexOf(state) + 1;

const envelope = record({
  intent: code(64),
  requestedTarget: readWorkTargetRef,
  actualTarget: readWorkTargetRef,
  executionSite: orNull(oneOf(ACTION_RESULT_EXECUTION_SITES)),
  commandId: optionalId,
  state: readActionResultState,
  evidenceRef: optionalId,
  reason: ifReads(code(64)),
  observedAtMs: orNull(from('observedAt', to(time, Date.parse))),
});
export type ActionResultEnvelopeV1 = Read<typeof envelope>;
/** Undefined for what is none. */
export const readActionResultEnvelope = (value: unknown): ActionResultEnvelopeV1 | undefined => envelope(value);
