/**
 * Decisions of the use policy that come from elsewhere, and the user's answers to what a live session asks.
 * The other spellings of a decision's kind and of a surface's class are assumed.
 */
import {
  compact,
  filledRecord,
  firstGiven,
  firstUsable,
  isFilled,
  recordOf,
  vocabulary,
  words,
} from '../../shared/reading/loose.ts';
import { members, pinnedMetadata } from '../../shared/reading/members.ts';
import { own } from '../../shared/reading/read.ts';
import { cut } from '../../shared/reading/values.ts';
import { getGatingTierForPermissionDecision } from '../domains/policy/gatingPolicy.ts';
import { normalizeSharedHighRiskAutomationGateContract } from '../domains/policy/highRiskGate.ts';
import { normalizeVeskUseExecutionSurface } from '../domains/policy/useActions.ts';
import type { VeskUseDecisionKind, VeskUsePermissionDecision } from '../domains/policy/veskUse.ts';
import { actionTruth } from '../truths.ts';

export const normalizeVeskUsePermissionDecisionKind = vocabulary({
  browser_assist_allowed: '',
  desktop_local_allowed: '',
  high_risk_confirmation_required: 'confirmation_required requires_confirmation',
  desktop_handoff_required: 'handoff_required',
  user_takeover_required: 'takeover_required',
  payment_blocked: '',
  legal_declaration_blocked: '',
  submit_blocked: '',
  blocked: 'block denied',
} satisfies Record<VeskUseDecisionKind, string>);
export const normalizeVeskUsePermissionSurfaceClass = vocabulary({
  restricted_surface: 'restricted',
  sensitive_form: 'sensitive',
  public_service: '',
});

const BLOCKING: ReadonlySet<VeskUseDecisionKind> = new Set<VeskUseDecisionKind>([
  'submit_blocked',
  'payment_blocked',
  'legal_declaration_blocked',
  'user_takeover_required',
  'blocked',
]);
const REASON_MAX = 320;

const truthOf = (names: string) => firstGiven(names, value => actionTruth(value));
const received = members({
  decision: firstGiven('decision kind status', value => normalizeVeskUsePermissionDecisionKind(value) ?? 'blocked'),
  surface: firstGiven('surface executionSurface', normalizeVeskUseExecutionSurface),
  surfaceClass: firstGiven('surfaceClass classification', value => normalizeVeskUsePermissionSurfaceClass(value)),
  allowed: truthOf('allowed'),
  browserAssistAllowed: truthOf('browserAssistAllowed'),
  desktopLocalAllowed: truthOf('desktopLocalAllowed'),
  confirmationRequired: truthOf('confirmationRequired'),
  blocked: truthOf('blocked'),
  reason: 'reason message summary',
  highRiskGate: firstGiven('highRiskGate', normalizeSharedHighRiskAutomationGateContract),
});

/**
 * A decision as another place took it, its flags included even where they contradict its kind: whoever acts on it asks
 * for `decision`, never for `allowed`.
 */
export const normalizeVeskUsePermissionDecision = filledRecord((value): VeskUsePermissionDecision => {
  const got = received(value);
  const { decision } = got;
  const browserAssistAllowed = got.browserAssistAllowed ?? decision === 'browser_assist_allowed';
  const desktopLocalAllowed = got.desktopLocalAllowed ?? decision === 'desktop_local_allowed';
  const confirmationRequired = got.confirmationRequired ?? decision === 'high_risk_confirmation_required';
  const blocked = got.blocked ?? BLOCKING.has(decision);
  return compact({
    type: 'vesk_use.permission_decision.v1' as const,
    decision,
    surface: got.surface,
    surfaceClass: got.surfaceClass,
    allowed: got.allowed ?? ((browserAssistAllowed || desktopLocalAllowed) && !confirmationRequired && !blocked),
    browserAssistAllowed,
    desktopLocalAllowed,
    confirmationRequired,
    blocked,
    reason: cut(got.reason ?? decision, REASON_MAX),
    handoffSurface: decision === 'desktop_handoff_required' ? ('desktop_local' as const) : undefined,
    highRiskGate: got.highRiskGate,
    gatingTier: getGatingTierForPermissionDecision(decision),
  });
});

const short = (value: unknown, max: number) => cut(words(value) ?? '', max);
const kindSent = firstGiven('decision kind status', value => short(value, 80));
/** Zero and false say as little as nothing does. */
const said = (value: unknown) => (value ? words(value) : undefined);
const ruleId = firstUsable('ruleId', said);
const expiresAt = firstUsable('expiresAt', said);
const harmlessMetadata = pinnedMetadata({ sensitiveBodyIncluded: false, rawContentIncluded: false });

/** The short form of a received decision, which carries neither a gate nor any content; absent without a decision. */
export function normalizeVeskUsePermissionDecisionRecord(value: unknown) {
  const decided = normalizeVeskUsePermissionDecision(value);
  if (!decided || !isFilled(value) || kindSent(value) === '') return undefined;
  const { decision, allowed, browserAssistAllowed, desktopLocalAllowed, confirmationRequired, blocked } = decided;
  return compact({
    type: short(said(own(value, 'type')), 80) || 'vesk_use.permission_decision.v1',
    decision,
    surface: decided.surface ?? (short(own(recordOf(own(value, 'metadata')), 'surface'), 80) || undefined),
    allowed,
    browserAssistAllowed,
    desktopLocalAllowed,
    confirmationRequired,
    blocked,
    source: short(said(own(value, 'source')), 80) || 'vesk_core_contract',
    reason: short(decided.reason, 280) || undefined,
    ruleId: short(ruleId(value), 120) || undefined,
    expiresAt: short(expiresAt(value), 80) || undefined,
    requiresUserInteraction:
      own(value, 'requiresUserInteraction') !== false && own(value, 'requires_user_interaction') !== false,
    metadata: harmlessMetadata(value),
  });
}

/** The body of the user's answer to a question of a live session. */
export function buildVeskPermissionDecisionPayload<D>(guidanceId: unknown, decision: D, eventId: unknown = guidanceId) {
  const guidance = words(guidanceId);
  if (guidance === undefined) throw new Error('Vesk permission decision requires a guidanceId.');
  return { eventId: words(eventId) ?? guidance, guidanceId: guidance, decision };
}

export interface LiveSurfaceStreamScope {
  conversationId?: string | undefined;
  sessionId?: string | undefined;
  runId?: string | undefined;
  requestId?: string | undefined;
}
const SCOPE_KEYS = ['conversationId', 'sessionId', 'runId', 'requestId'] as const;

/** The path of the event stream that tells only of this conversation, session, run or request. */
export function buildScopedLiveSurfaceStreamUrl(
  baseUrl = '/api/live-surface/stream',
  scope: LiveSurfaceStreamScope = {},
): string {
  const url = new URL(baseUrl, 'https://placeholder.invalid');
  for (const key of SCOPE_KEYS) {
    const value = scope[key];
    if (value) url.searchParams.set(key, value);
  }
  return url.pathname + url.search;
}
