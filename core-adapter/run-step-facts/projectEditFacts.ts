/**
 * The stages in which Core changes several files of a project. They report and never decide, so only their identity is
 * strict: whatever else does not read is missing alone.
 */

import { ID_FORMS } from '../../core-contracts/ids.ts';
import { projectPath } from '../../core-contracts/projects/projectPath.ts';
import {
  ASSISTANT_PROJECT_EDIT_CHANGE_ALIASES,
  ASSISTANT_PROJECT_EDIT_CONSISTENCY_REPAIRS,
  ASSISTANT_PROJECT_EDIT_DEVICE_PROGRESS_NOTICES,
  ASSISTANT_PROJECT_EDIT_LIMITS,
  ASSISTANT_PROJECT_EDIT_LOCAL_SYNC_OUTCOMES,
  ASSISTANT_PROJECT_EDIT_LOCAL_SYNC_REASONS,
  ASSISTANT_PROJECT_EDIT_VERIFY_REASONS,
  ASSISTANT_RUN_PROJECT_EDIT_STEP_IDS,
  type AssistantProjectEditChange,
} from '../../core-contracts/run-step-facts/projectEdit.ts';
import {
  exact,
  from,
  isRecord,
  type JsonRecord,
  nullable,
  orNull,
  own,
  type Read,
  readable,
  record,
  self,
} from '../../shared/reading/read.ts';
import {
  bool,
  canonical,
  code,
  count,
  digest,
  https,
  int,
  is,
  like,
  microUsd,
  object,
  oneOf,
  text,
  time,
} from '../../shared/reading/values.ts';
import { readDeviceProjectEditWriteState } from '../artifacts/deviceProjectEditWriteState.ts';
import { flag, items } from '../fact-forms/forms.ts';
import { observation } from '../fact-forms/observation.ts';
import {
  checkpointId,
  commandId,
  commandPlanId,
  deviceConfirmationId,
  deviceNodeId,
  deviceTaskId,
} from '../fact-forms/stepIds.ts';
import { readAssistantAgentNextActions, readAssistantAgentVerificationGaps } from './agent-task/agentNextActions.ts';

const limits = ASSISTANT_PROJECT_EDIT_LIMITS;
const path = projectPath(limits.path);
export const isAssistantProjectEditPath = (value: unknown): value is string => path(value) !== undefined;

function changeOf({ change, effect }: JsonRecord): AssistantProjectEditChange | null {
  const word = typeof change === 'string' ? change : effect;
  const found = typeof word === 'string' ? own(ASSISTANT_PROJECT_EDIT_CHANGE_ALIASES, word) : undefined;
  return (found as AssistantProjectEditChange | undefined) ?? null;
}

const amount = orNull(count);
const fileEntry = record({
  path: from(['path', 'relativePath'], path),
  change: self(changeOf),
  addedLines: amount,
  removedLines: amount,
  byteLength: orNull(int(0, 64 * 1024 * 1024)),
});
export type AssistantProjectEditFile = Read<typeof fileEntry>;

const entries = readable(fileEntry, { look: limits.files, by: file => file.path });
/** Null when there is no list, or one of which nothing could be read. */
function fileList(value: unknown): AssistantProjectEditFile[] | null {
  const files = entries(value);
  return files && (files.length > 0 || (value as unknown[]).length === 0) ? files : null;
}

const consistency = record({
  passed: bool,
  repair: orNull(oneOf(ASSISTANT_PROJECT_EDIT_CONSISTENCY_REPAIRS)),
  issues: items(canonical(600), { look: 40 }),
});

const confirmationId = like(ID_FORMS.pendingConfirmationId);
const planConfirmation = record({
  confirmationId: self(block => confirmationId(block.confirmationId) ?? commandPlanId(block.planId)),
  changes: self(block => fileList(block.changes) ?? []),
  localSync: orNull(record({ nodeId: deviceNodeId, label: canonical(256) })),
  commandId,
  planId: commandPlanId,
  authorizationVersion: int(1),
  confirmationChallenge: digest,
  expiresAt: orNull(time),
});

const localSyncConfirmation = record({
  commandId,
  taskId: deviceTaskId,
  confirmationId: deviceConfirmationId,
  argumentsDigest: digest,
  expiresAt: orNull(time),
});

const receiptCounts = record({
  written: amount,
  deleted: amount,
  unchanged: amount,
  conflicts: amount,
  failed: amount,
}); // assumed

/** A fact that only the saving on a device has; elsewhere its key means something else. */
const ofLocalSync = <T>(key: string, read: (value: unknown) => T) =>
  self(payload => read(payload.stepId === 'project.edit.local_sync' ? own(payload, key) : undefined));

/** Older runs hold the counts in a record of their own. */
const olderCount = (key: string) =>
  self(payload => (isRecord(payload.localSync) ? amount(payload.localSync[key]) : null));

const localSync = record({
  outcome: orNull(oneOf(ASSISTANT_PROJECT_EDIT_LOCAL_SYNC_OUTCOMES)),
  reason: orNull(oneOf(ASSISTANT_PROJECT_EDIT_LOCAL_SYNC_REASONS)),
  fileCount: amount,
  commandId: orNull(commandId),
  saved: olderCount('saved'),
  failed: olderCount('failed'),
  skipped: olderCount('skipped'),
  nodeId: orNull(deviceNodeId),
  confirmation: orNull(localSyncConfirmation),
  conflicts: items(path, { look: limits.files, by: conflict => conflict }),
  counts: orNull(receiptCounts),
  localFailureCode: orNull(code(160)),
  summary: ofLocalSync('summary', orNull(canonical(500))),
  nextActions: ofLocalSync('nextActions', readAssistantAgentNextActions),
  verificationGaps: ofLocalSync('verificationGaps', readAssistantAgentVerificationGaps),
  writeState: ofLocalSync('writeState', readDeviceProjectEditWriteState),
});
export type AssistantProjectEditLocalSync = Read<typeof localSync>;

function localSyncOf(payload: JsonRecord): AssistantProjectEditLocalSync | null {
  const view = localSync(payload);
  const { outcome, reason, saved, failed, skipped } = view ?? {};
  return view && [outcome, reason, saved, failed, skipped].some(fact => fact !== null) ? view : null;
}

const exitCode = int(0, 255);
const tail = orNull(text(limits.tail));
const verifyBlock = record({
  command: orNull(canonical(limits.command)),
  exitCode: orNull(exitCode),
  timedOut: flag,
  stdoutTail: tail,
  stderrTail: tail,
});
const verifyReason = orNull(oneOf(ASSISTANT_PROJECT_EDIT_VERIFY_REASONS));
export interface AssistantProjectEditVerifyCommand extends Read<typeof verifyBlock> {
  reason: Read<typeof verifyReason>;
}

function verifyCommandOf(payload: JsonRecord): AssistantProjectEditVerifyCommand | null {
  if (payload.stepId !== 'project.edit.verify') return null;
  const block = verifyBlock(payload.command) ?? verifyBlock(payload.verify) ?? verifyBlock({})!;
  const view = {
    ...block,
    exitCode: block.exitCode ?? exitCode(payload.exitCode) ?? null,
    reason: verifyReason(payload.reason),
  };
  return Object.values(view).some(fact => fact !== null && fact !== false) ? view : null;
}

const seriesVersion = record({
  seriesId: canonical(512),
  artifactVersionId: canonical(512),
  versionNumber: int(1),
  versionLabel: orNull(canonical(80)),
  lineage: is('project'),
  checkpointId: orNull(checkpointId),
  checkpointOrdinal: orNull(int(1)),
});

const steps = int(0, 9_999);
const deviceProgress = exact({
  notice: oneOf(ASSISTANT_PROJECT_EDIT_DEVICE_PROGRESS_NOTICES),
  elapsedMs: count,
  plannedSteps: nullable(steps),
  completedSteps: steps,
  remainingSteps: nullable(steps),
  spentMicroUsd: microUsd,
  limitMicroUsd: nullable(microUsd),
  inactiveForMs: nullable(count),
});
export type AssistantProjectEditDeviceProgress = Read<typeof deviceProgress>;
export const readAssistantProjectEditDeviceProgress = orNull(deviceProgress);

const word = orNull(code(160));
const stage = record({
  stepId: oneOf(ASSISTANT_RUN_PROJECT_EDIT_STEP_IDS),
  status: word,
  decision: word,
  resultCode: word,
  safeCode: word,
  failureCode: word,
  files: self(payload => fileList(payload.changes) ?? fileList(payload.files)),
  consistency: orNull(consistency),
  confirmation: orNull(planConfirmation),
  checkpointId: orNull(checkpointId),
  checkpointOrdinal: orNull(from(['commitOrdinal', 'checkpointOrdinal'], int(1))),
  seriesVersion: orNull(seriesVersion),
  runtimeBindingId: orNull(canonical(512)),
  runtimeLifecycle: word,
  runtimeFailureCode: word,
  failureDetail: orNull(canonical(2_000)),
  previewUrl: orNull(https()),
  localSync: self(localSyncOf),
  verifyCommand: self(verifyCommandOf),
  deviceProgress: readAssistantProjectEditDeviceProgress,
});
export type AssistantProjectEditStage = Read<typeof stage>;

/** The view of one stage; null only for a payload that is none. */
export const readAssistantProjectEditStage = (payload: unknown): AssistantProjectEditStage | null =>
  stage(payload) ?? null;

export const parseAssistantRunProjectEditEvent = observation({
  stepIds: ASSISTANT_RUN_PROJECT_EDIT_STEP_IDS,
  payload: object,
  result: 'same',
});
