/** Reads what a run waits for the user to do, and the end of such a wait. */
import {
  ASSISTANT_RUN_WAITING_USER_CLEARED_STEP_ID,
  ASSISTANT_RUN_WAITING_USER_STEP_ID,
} from '../../../core-contracts/conversation-facts/stepIds.ts';
import {
  ASSISTANT_RUN_DESKTOP_WAIT_REASONS,
  ASSISTANT_RUN_STEP_WAIT_REASONS,
  ASSISTANT_RUN_WAITING_USER_ATTACHMENT_LIMIT,
  ASSISTANT_RUN_WAITING_USER_CLEARED_RESOLUTIONS,
  type ASSISTANT_RUN_WAITING_USER_REASONS,
} from '../../../core-contracts/conversation-facts/truthfulProgress.ts';
import { isRecord, type JsonRecord, list, own } from '../../../shared/reading/read.ts';
import { oneOf } from '../../../shared/reading/values.ts';
import {
  attachmentId,
  type Bilingual,
  bilingual,
  msTime,
  proposalId,
  stepKey,
  writePath,
} from '../../fact-forms/forms.ts';
import { deviceTaskId } from '../../fact-forms/stepIds.ts';

export interface AssistantRunWaitingUser {
  reason: (typeof ASSISTANT_RUN_WAITING_USER_REASONS)[number];
  /** Of a wait on a step of the agent's plan, as is the path that the proposal would write. */
  proposalId: string | null;
  path: string | null;
  stepKey: string | null;
  since: string;
  /** Core's words. */
  localizedDetail: Bilingual | null;
  /** What a wait for the consent to a cloud parse asks about. */
  attachmentIds: string[];
  /** The task of the hand-over, on a desktop wait only. */
  deviceTaskId?: string | null;
}

/** The next message is the answer. Everything else that a run waits for is decided by buttons. */
export const ANSWERED: ReadonlySet<string> = new Set(['clarification', 'user_action']);

const resolution = oneOf(ASSISTANT_RUN_WAITING_USER_CLEARED_RESOLUTIONS);
export interface AssistantRunWaitingUserCleared extends AssistantRunWaitingUser {
  resolution: (typeof ASSISTANT_RUN_WAITING_USER_CLEARED_RESOLUTIONS)[number];
}

const stepReason = oneOf(ASSISTANT_RUN_STEP_WAIT_REASONS);
const desktopReason = oneOf(ASSISTANT_RUN_DESKTOP_WAIT_REASONS);
const detail = bilingual(200);
const attachments = list(attachmentId, ASSISTANT_RUN_WAITING_USER_ATTACHMENT_LIMIT, 1);

const absent = (value: JsonRecord, ...keys: string[]) => keys.every(key => (own(value, key) ?? null) === null);
const asksAboutNothing = ({ attachmentIds }: JsonRecord) =>
  attachmentIds === undefined || (Array.isArray(attachmentIds) && attachmentIds.length === 0);

export function readWaitingUser(value: unknown): AssistantRunWaitingUser | null {
  if (!isRecord(value)) return null;
  const since = msTime(value.since);
  if (since === undefined) return null;
  const wait = {
    proposalId: null,
    path: null,
    stepKey: null,
    since,
    localizedDetail: detail(value.localizedDetail) ?? null,
    attachmentIds: [],
  };

  const { reason } = value;
  const ofDesktop = desktopReason(reason);
  if (ofDesktop || reason === 'browser_takeover') {
    if (!absent(value, 'stepKey', 'proposalId', 'path', 'taskId') || !asksAboutNothing(value)) return null;
    const task = absent(value, 'deviceTaskId') ? null : deviceTaskId(value.deviceTaskId);
    if (reason === 'browser_takeover') return task === null ? { reason, ...wait } : null;
    return ofDesktop && task !== undefined ? { reason: ofDesktop, ...wait, deviceTaskId: task } : null;
  }

  if (!absent(value, 'deviceTaskId')) return null;
  if (reason === 'cloud_parse_consent') {
    const attachmentIds = attachments(value.attachmentIds);
    if (!attachmentIds || !absent(value, 'stepKey')) return null;
    return { reason, ...wait, attachmentIds: [...new Set(attachmentIds)] };
  }

  const ofStep = stepReason(reason);
  const step = stepKey(value.stepKey);
  if (!ofStep || step === undefined || !asksAboutNothing(value)) return null;
  return {
    reason: ofStep,
    ...wait,
    proposalId: proposalId(value.proposalId) ?? null,
    path: writePath(value.path) ?? null,
    stepKey: step,
  };
}

/** The phase that the events of a wait carry: only a step of the agent's plan waits in the agent's own. */
export const waitingPhase = ({ reason }: AssistantRunWaitingUser): 'agent' | 'tool' =>
  stepReason(reason) ? 'agent' : 'tool';

export const readAssistantRunWaitingUserPayload = (payload: unknown): AssistantRunWaitingUser | null =>
  isRecord(payload) && payload.stepId === ASSISTANT_RUN_WAITING_USER_STEP_ID ? readWaitingUser(payload) : null;

export function readAssistantRunWaitingUserClearedPayload(payload: unknown): AssistantRunWaitingUserCleared | null {
  if (!isRecord(payload) || payload.stepId !== ASSISTANT_RUN_WAITING_USER_CLEARED_STEP_ID) return null;
  const how = resolution(payload.resolution);
  const wait = how && readWaitingUser(payload);
  return how && wait && payload.phase === waitingPhase(wait) ? { ...wait, resolution: how } : null;
}

export const readAssistantRunWaitingUserSnapshot = readWaitingUser;

type Wait = AssistantRunWaitingUser | null | undefined;
const valuesOf = ({ localizedDetail: words, ...wait }: AssistantRunWaitingUser) =>
  JSON.stringify([
    wait.reason,
    wait.proposalId,
    wait.path,
    wait.stepKey,
    wait.since,
    words && [words.zh, words.en],
    wait.attachmentIds,
    wait.deviceTaskId ?? null,
  ]);
/** Equal by value: a wait that Core repeats is no news. */
export const sameAssistantRunWaitingUser = (left: Wait, right: Wait): boolean =>
  left && right ? valuesOf(left) === valuesOf(right) : (left ?? null) === (right ?? null);
