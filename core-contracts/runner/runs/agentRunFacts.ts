/**
 * Small facts of the agent in the Runner and of its runs. An older Runner leaves some of them out.
 * `RUNNER_DEVICE_DISPLAY_NAME_V1_MAX_CHARS` and `FS_CHANGED_CHANGE_V1_KINDS` are assumed.
 */
import type { Bilingual } from '../../../shared/bilingual.ts';
import { exact, isRecord, list, orNull, own, type Read, readable, record } from '../../../shared/reading/read.ts';
import { cut, like, object, oneOf, text } from '../../../shared/reading/values.ts';
import { DEVICE_LOCAL_REVISION, STEP_KEY } from '../../factValues.ts';
import { STEP_FACT_IDS } from '../../run-step-facts/ids.ts';
import { ASSISTANT_RUN_TOOL_SCREENSHOT_UNAVAILABLE_REASONS } from '../../run-step-facts/toolStep.ts';
import { folderPath, isSafeRelativePath, runnerCode, runnerId, runnerTime, shownLine } from '../forms.ts';
import { LOCAL_RUNNER_SHADOW_LIMITS } from '../limits.ts';
import { agentModelCoreRejectedText, CORE_REJECTION_CODE } from './deviceRunTexts.ts';

export const stepKey = like(STEP_KEY);
export const toolCallId = like(STEP_FACT_IDS.toolCall);
export const deviceLocalRevision = like(DEVICE_LOCAL_REVISION);

/** In the Runner's answer to the greeting: what it calls this computer. */
export const RUNNER_DEVICE_DISPLAY_NAME_KEY = 'deviceDisplayName';
export const RUNNER_DEVICE_DISPLAY_NAME_V1_MAX_CHARS = 64;

export const readRunnerDeviceDisplayName = (value: unknown): string | null =>
  typeof value === 'string' &&
  value !== '' &&
  value.length <= 2 * RUNNER_DEVICE_DISPLAY_NAME_V1_MAX_CHARS &&
  [...value].length <= RUNNER_DEVICE_DISPLAY_NAME_V1_MAX_CHARS &&
  value === value.trim() &&
  !/[\p{Cc}\p{Cf}\p{Cs}\p{Zl}\p{Zp}]/u.test(value)
    ? value
    : null;

/** Read whole or not at all: Core would take a run that is left out for dead. */
export const sanitizeRunnerActiveRuns = orNull(
  list(
    exact({ runId: runnerId, attemptId: runnerId, state: runnerCode }),
    LOCAL_RUNNER_SHADOW_LIMITS.activeRunsPerRunner,
  ),
);

export const FS_CHANGED_CHANGE_V1_KINDS = ['created', 'modified', 'deleted', 'renamed', 'reverted'] as const;
const changeKind = oneOf(FS_CHANGED_CHANGE_V1_KINDS);

export interface FsChangedChange {
  /** Null where no path may leave the Runner. */
  path: string | null;
  kind: string;
  previousPath: string | null;
  revision: string | null;
  pathDigest: string | null;
  previousPathDigest: string | null;
}

export function readFsChangedChange(value: unknown): FsChangedChange | null {
  if (!isRecord(value)) return null;
  const sent = own(value, 'path');
  const path = isSafeRelativePath(sent) ? sent : null;
  if (path === null && sent !== null) return null;
  const kind = own(value, 'kind');
  const named = path !== null && typeof kind === 'string' ? cut(kind, 32) : 'modified';
  return {
    path,
    kind: changeKind(kind) ?? named,
    previousPath: path === null ? null : (folderPath(own(value, 'previousPath')) ?? null),
    revision: text(undefined, 0)(own(value, 'revision')) ?? null,
    pathDigest: deviceLocalRevision(own(value, 'pathDigest')) ?? null,
    previousPathDigest: deviceLocalRevision(own(value, 'previousPathDigest')) ?? null,
  };
}

const refusalCode = like(CORE_REJECTION_CODE);
const detailPair = record({ zh: shownLine(300), en: shownLine(300) });

export interface AgentCoreRejection {
  coreCode: string;
  stepKey: string | null;
  detail: Bilingual;
}

/** Core refused the Runner's model call. Its code comes from the half of the row that this device keeps, and from nowhere else. */
export function sanitizeAgentCoreRejectionEvent(core: unknown, local: unknown): AgentCoreRejection | null {
  const told = object(core) ?? {};
  const kept = object(local) ?? {};
  if (isRecord(core) && own(told, 'failureCode') !== 'agent_model_core_rejected') return null;
  const coreCode = refusalCode(own(kept, 'coreCode'));
  if (coreCode === undefined) return null;
  return {
    coreCode,
    stepKey: stepKey(own(object(own(told, 'step')) ?? {}, 'stepKey')) ?? null,
    detail: detailPair(own(kept, 'localizedDetail')) ?? agentModelCoreRejectedText(coreCode),
  };
}

/** The rows of a ledger that are looked at. */
export const LEDGER_ROWS = 2_000;
const screenshotCall = record({
  tool_name: oneOf(['app.preview.screenshot']),
  tool_call_id: toolCallId,
  lifecycle: oneOf(['succeeded']),
  result_summary: text(undefined, 0),
});
const CAPTURED = /(?:^|[\s(:·])captured (true|false)(?=$|[\s·])/;
const REASON = /(?:^|[\s·])reason ([a-z][a-z0-9_]{0,63})(?=$|[\s·])/;
const unavailable = oneOf(ASSISTANT_RUN_TOOL_SCREENSHOT_UNAVAILABLE_REASONS);

export interface ScreenshotOutcome {
  toolCallId: string;
  captured: boolean;
  reason: string | null;
}

/** What became of the pictures that the run took of its preview. */
export function localAgentScreenshotOutcomes(toolCalls: unknown): ScreenshotOutcome[] {
  const outcomes = readable(screenshotCall, { look: LEDGER_ROWS })(toolCalls) ?? [];
  return outcomes
    .flatMap(({ tool_call_id: id, result_summary: summary }) => {
      const shown = summary.slice(0, 500);
      const captured = CAPTURED.exec(shown)?.[1];
      if (captured === undefined) return [];
      const reason = captured === 'false' ? REASON.exec(shown)?.[1] : undefined;
      const known = reason === undefined ? null : (unavailable(reason) ?? 'other');
      return [{ toolCallId: id, captured: captured === 'true', reason: known }];
    })
    .slice(-64);
}

const leaseHold = record({ reason: runnerCode, since: runnerTime, heldSince: runnerTime });
/** The Runner keeps the run to itself for a reason; undefined when an older one says nothing of it. */
export const sanitizeLocalAgentLeaseHold = (value: unknown): Read<typeof leaseHold> | null | undefined =>
  value === undefined ? undefined : (leaseHold(value) ?? null);
