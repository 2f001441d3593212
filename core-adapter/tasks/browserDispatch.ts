/** Companions in the person's browsers, and the work that is sent to them: always about what was just written, and no more. */
import type { BrowserDispatchMode } from '../../core-contracts/domains/devices/dispatchMode.ts';
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';
import { cut } from '../../shared/reading/values.ts';

export interface BrowserCompanion {
  id: string;
  label: string;
  status: string;
  isOnline: boolean;
  metadata: JsonRecord;
  capabilities: JsonRecord;
  [fact: string]: unknown;
}
const BROWSER_DISPATCH_STATUSES = ['pending', 'running', 'waiting', 'completed', 'failed', 'stopped'] as const;
export interface BrowserDispatch {
  id: string;
  threadId: string;
  targetDeviceId: string;
  instruction: string;
  mode: BrowserDispatchMode;
  quickMode: boolean;
  status: (typeof BROWSER_DISPATCH_STATUSES)[number];
  context: JsonRecord;
  resultSummary: string;
  resultPayload: unknown;
  [fact: string]: unknown;
}

type Keys = readonly string[];
const recordOf = (value: unknown): JsonRecord => (isRecord(value) ? value : {});
const textOf = (value: unknown): string => (value === undefined || value === null ? '' : String(value));
const pick = (from: JsonRecord, keys: Keys, read: (value: unknown) => unknown) =>
  Object.fromEntries(keys.map(key => [key, read(own(from, key))]).filter(([, value]) => value !== undefined));

export function normalizeBrowserAgentInfo(value: unknown): BrowserCompanion | null {
  if (!isRecord(value)) return null;
  const of = (key: string) => own(value, key);
  const texts = [
    'userId',
    'browser',
    'platform',
    'version',
    'sessionId',
    'currentUrl',
    'currentTitle',
    'currentDomain',
  ];
  return {
    id: textOf(of('id')),
    ...pick(value, texts, one => textOf(one) || undefined),
    label: textOf(of('label')) || 'VeskBrell Browser Companion',
    status: textOf(of('status')) || 'offline',
    metadata: recordOf(of('metadata')),
    capabilities: recordOf(of('capabilities')),
    ...pick(value, ['lastSeenAt', 'createdAt', 'updatedAt'], one => one || null),
    isOnline: Boolean(of('isOnline')),
  };
}

/** `modeOf` reads Core's words for how free the companion is. */
export function normalizeBrowserDispatchInfo(
  value: unknown,
  modeOf: (value: unknown) => BrowserDispatchMode,
): BrowserDispatch | null {
  if (!isRecord(value)) return null;
  const of = (key: string) => own(value, key);
  const text = (key: string) => textOf(of(key));
  return {
    id: text('id'),
    threadId: text('threadId'),
    targetDeviceId: text('targetDeviceId'),
    instruction: text('instruction'),
    mode: modeOf(of('mode')),
    quickMode: Boolean(of('quickMode')),
    ...pick(value, ['userId'], one => textOf(one) || undefined),
    status: BROWSER_DISPATCH_STATUSES.find(one => one === of('status')) ?? 'pending',
    context: recordOf(of('context')),
    resultSummary: text('resultSummary'),
    resultPayload: of('resultPayload') || null,
    ...pick(value, ['claimedAt', 'completedAt', 'createdAt', 'updatedAt'], one => one || null),
  };
}

const CONTINUES =
  /^(?:继续|接着|(?:continue|resume|keep going|carry on|pick up where (?:we|you) left off|go on)(?![a-z0-9_]))/;
export const isExplicitBrowserContinuation = (turn: string): boolean => CONTINUES.test(turn.trim().toLowerCase());

const compact = (value: unknown, max: number): string | undefined =>
  cut(textOf(value).replace(/\s+/g, ' ').trim(), max).trimEnd() || undefined;

function flagOf(from: JsonRecord, keys: Keys, otherwise: boolean): boolean {
  const value = keys.map(key => own(from, key)).find(one => one !== undefined && one !== null);
  const word = typeof value === 'string' ? value.trim().toLowerCase() : value;
  if (word === true || word === 'true') return true;
  return word === false || word === 'false' ? false : otherwise;
}

export function sanitizeBrowserPermissionDecision(value: unknown): JsonRecord | undefined {
  const of = recordOf(value);
  const decision = compact(own(of, 'decision'), 40);
  if (decision === undefined) return undefined;
  const metadata = recordOf(own(of, 'metadata'));
  const either = (key: string, other: string, max: number) => compact(own(of, key) || own(of, other), max);
  const flag = (key: string, other: string, word: string) => flagOf(of, [key, other], decision === word);
  const browserAssistAllowed = flag('browserAssistAllowed', 'browser_assist_allowed', 'browser_assist_allowed');
  const desktopLocalAllowed = flag('desktopLocalAllowed', 'desktop_local_allowed', 'desktop_local_allowed');
  const confirmationRequired = flag('confirmationRequired', 'confirmation_required', 'high_risk_confirmation_required');
  const mayAct = browserAssistAllowed || desktopLocalAllowed;
  const blocked = flagOf(of, ['blocked'], !mayAct || confirmationRequired);
  return {
    type: compact(own(of, 'type'), 80) ?? 'vesk_use.permission_decision.v1',
    decision,
    surface: compact(own(of, 'surface') || own(metadata, 'surface'), 80),
    browserAssistAllowed,
    desktopLocalAllowed,
    confirmationRequired,
    blocked,
    allowed: flagOf(of, ['allowed'], mayAct && !confirmationRequired && !blocked),
    source: compact(own(of, 'source'), 80) ?? 'user_temporary',
    reason: compact(own(of, 'reason'), 280),
    ruleId: either('ruleId', 'rule_id', 120),
    expiresAt: either('expiresAt', 'expires_at', 80),
    requiresUserInteraction: ![own(of, 'requiresUserInteraction'), own(of, 'requires_user_interaction')].includes(
      false,
    ),
    metadata: { ...metadata, sensitiveBodyIncluded: false, rawContentIncluded: false },
  };
}

const TURN_MAX = 4_000;

export function sanitizeBrowserDispatchContext(payload: unknown, instruction: string, now: number): JsonRecord {
  const context = recordOf(own(recordOf(payload), 'context'));
  const of = (key: string, max: number) => compact(own(context, key), max);
  const turn = compact(instruction || own(context, 'currentUserTurn') || own(context, 'currentTurn'), TURN_MAX);
  const goesOn = isExplicitBrowserContinuation(turn ?? '');
  const budget = recordOf(own(context, 'recoveryBudget'));
  const maxSteps = Number(own(budget, 'maxSteps')) || 3;
  const tab = recordOf(own(context, 'originTab'));
  const ofTab = (key: string, max: number) => compact(own(tab, key), max);
  const attachments = own(context, 'currentTurnContextAttachments');
  const permission = sanitizeBrowserPermissionDecision(
    own(context, 'permissionDecision') ??
      own(context, 'permission_decision') ??
      own(context, 'veskUsePermissionDecision'),
  );
  return {
    source: of('source', 80) ?? 'desktop-chat',
    platform: of('platform', 40) ?? 'desktop',
    localSessionId: of('localSessionId', 120),
    currentTurn: turn,
    currentUserTurn: turn,
    currentUserTurnOnly: true,
    promptScope: 'current_user_turn_only',
    previousTranscriptIncluded: false,
    continuationAllowed: goesOn,
    continuationMode: goesOn ? 'explicit_user_continue' : 'new_task',
    planReset: !goesOn,
    recoveryReset: !goesOn,
    workflowLockReset: !goesOn,
    planId: of('planId', 120) ?? `new-browser-plan-${now}`,
    recoveryBudget: {
      maxSteps,
      remainingSteps: Number(own(budget, 'remainingSteps')) || Number(own(budget, 'remaining')) || maxSteps,
      maxRetries: Number(own(budget, 'maxRetries')) || 1,
    },
    localReproLogId: of('localReproLogId', 160) ?? `desktop-browser-repro-${now}`,
    originTab: {
      deviceId: ofTab('deviceId', 120),
      deviceLabel: ofTab('deviceLabel', 120),
      title: ofTab('title', 180),
      url: ofTab('url', 400),
      domain: ofTab('domain', 180) ?? of('originDomain', 180),
    },
    originDomain: of('originDomain', 180) ?? ofTab('domain', 180),
    currentTurnContextAttachments: Array.isArray(attachments) ? attachments.slice(0, 6).map(recordOf) : [],
    ...(permission && {
      permissionDecision: permission,
      permission_decision: permission,
      veskUsePermissionDecision: permission,
    }),
  };
}
