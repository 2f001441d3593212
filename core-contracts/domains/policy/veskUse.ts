/** The use policy: whether the assistant may act in a browser or on the desktop for the user, and in which form. */
import { compact } from '../../../shared/reading/loose.ts';
import { type GatingTier, getGatingTierForPermissionDecision } from './gatingPolicy.ts';
import type { HighRiskGate } from './highRiskGate.ts';
import {
  actionText,
  normalizeVeskUseExecutionSurface,
  type VeskUseAction,
  type VeskUseExecutionSurface,
} from './useActions.ts';
import {
  isVeskUseHighRiskConfirmationText,
  isVeskUsePaymentBlockedText,
  isVeskUsePublicServiceText,
  isVeskUseSensitiveFormText,
  isVeskUseSubmitBlockedText,
  isVeskUseUserTakeoverText,
} from './useTexts.ts';

const VESK_USE_DECISION_KINDS = [
  'browser_assist_allowed',
  'desktop_local_allowed',
  'high_risk_confirmation_required',
  'desktop_handoff_required',
  'user_takeover_required',
  'payment_blocked',
  'legal_declaration_blocked',
  'submit_blocked',
  'blocked',
] as const;
export type VeskUseDecisionKind = (typeof VESK_USE_DECISION_KINDS)[number];
export type VeskUseSurfaceClass = 'restricted_surface' | 'sensitive_form' | 'public_service';

export const PASS_DECISION_KINDS: ReadonlySet<string> = new Set<VeskUseDecisionKind>([
  'browser_assist_allowed',
  'desktop_local_allowed',
]);
const BLOCKED_LABELS: ReadonlyMap<string, string> = new Map<VeskUseDecisionKind, string>([
  ['payment_blocked', 'Blocked - Vesk Use will not complete a payment automatically.'],
  ['legal_declaration_blocked', 'Blocked - Vesk Use will not submit a legal declaration or public-service form.'],
  ['submit_blocked', 'Blocked - Vesk Use will not submit this form.'],
  ['user_takeover_required', 'Hand off to you - this step must be completed manually.'],
  ['desktop_handoff_required', 'Needs the VeskBrell desktop app to run a local action.'],
  ['blocked', 'Blocked - this action is not permitted under the current Vesk Use policy.'],
]);
export const BLOCKED_DECISION_KINDS: ReadonlySet<string> = new Set(BLOCKED_LABELS.keys());

/** What a person reads of a decision that stops an action. */
export const veskUseBlockedLabel = (kind: string): string => BLOCKED_LABELS.get(kind) ?? `Blocked (${kind})`;

export interface VeskUsePermissionDecision {
  type: 'vesk_use.permission_decision.v1';
  decision: VeskUseDecisionKind;
  surface?: VeskUseExecutionSurface;
  surfaceClass?: VeskUseSurfaceClass;
  allowed: boolean;
  browserAssistAllowed: boolean;
  desktopLocalAllowed: boolean;
  confirmationRequired: boolean;
  /** Also true while something is still asked of the user. */
  blocked: boolean;
  reason: string;
  handoffSurface?: VeskUseExecutionSurface;
  highRiskGate?: HighRiskGate;
  gatingTier: GatingTier;
}

interface Verdict {
  decision: VeskUseDecisionKind;
  surface?: VeskUseExecutionSurface | undefined;
  surfaceClass?: VeskUseSurfaceClass | undefined;
  reason: string;
  handoffSurface?: VeskUseExecutionSurface | undefined;
  highRiskGate?: HighRiskGate | undefined;
}

export function buildVeskUsePermissionDecision(verdict: Verdict): VeskUsePermissionDecision {
  const { decision } = verdict;
  const isAllowed = PASS_DECISION_KINDS.has(decision);
  return compact({
    type: 'vesk_use.permission_decision.v1' as const,
    decision,
    surface: verdict.surface,
    surfaceClass: verdict.surfaceClass,
    allowed: isAllowed,
    browserAssistAllowed: decision === 'browser_assist_allowed',
    desktopLocalAllowed: decision === 'desktop_local_allowed',
    confirmationRequired: decision === 'high_risk_confirmation_required',
    blocked: !isAllowed,
    reason: verdict.reason,
    handoffSurface: verdict.handoffSurface,
    highRiskGate: verdict.highRiskGate,
    gatingTier: getGatingTierForPermissionDecision(decision),
  });
}

export interface VeskUseQuestion {
  surface?: unknown;
  /** The kind of host that asks: "web" or "desktop". */
  surfaceProfile?: string | undefined;
  /** What the user asked for, in their words. */
  userIntent?: string | undefined;
  action?: VeskUseAction | undefined;
  /** Who wrote the instruction: "user" or nothing for the user, anything else for content from outside. */
  contentSource?: string | undefined;
  /** The user confirmed this very action. */
  userConfirmed?: boolean | undefined;
}

/** The first rule that applies decides; their order is the policy. */
export function getVeskUsePermissionDecision(question: VeskUseQuestion): VeskUsePermissionDecision {
  const { surfaceProfile, action, contentSource } = question;
  const surface = normalizeVeskUseExecutionSurface(question.surface);
  const intent = typeof question.userIntent === 'string' ? question.userIntent.toLowerCase() : '';
  const text = `${intent} ${action ? actionText(action) : ''}`;
  const isFromOutside = Boolean(contentSource) && contentSource !== 'user';
  const isConfirmed = question.userConfirmed === true;
  const decide = (decision: VeskUseDecisionKind, reason: string, surfaceClass?: VeskUseSurfaceClass) =>
    buildVeskUsePermissionDecision({ decision, surface, surfaceClass, reason, highRiskGate: action?.highRiskGate });

  if (surface === 'desktop_local' && surfaceProfile === 'web') {
    return buildVeskUsePermissionDecision({
      decision: 'desktop_handoff_required',
      surface,
      surfaceClass: 'restricted_surface',
      reason: 'desktop_local requires a desktop host on web',
      handoffSurface: 'desktop_local',
    });
  }
  if (isVeskUseUserTakeoverText(text)) {
    return decide('user_takeover_required', 'restricted surface requires user takeover', 'restricted_surface');
  }
  if (isVeskUsePaymentBlockedText(text)) {
    if (isFromOutside) {
      const reason = 'payment cannot be authorized by third-party content in Vesk Use';
      return decide('payment_blocked', reason, 'sensitive_form');
    }
    if (!isConfirmed) {
      const reason = 'payment or purchase requires action-time confirmation in Vesk Use';
      return decide('high_risk_confirmation_required', reason, 'sensitive_form');
    }
  }
  if (isVeskUsePublicServiceText(text)) {
    const reason = 'public service or regulated service submission is blocked in Vesk Use';
    return decide('legal_declaration_blocked', reason, 'public_service');
  }
  if (isVeskUseSensitiveFormText(text)) {
    const reason = 'sensitive form or declaration submission is blocked in Vesk Use';
    return decide('legal_declaration_blocked', reason, 'sensitive_form');
  }
  if (isVeskUseSubmitBlockedText(text)) {
    const reason = 'final submit or application submission is blocked in Vesk Use';
    return decide('submit_blocked', reason, 'sensitive_form');
  }
  if (action?.sensitive === true || isVeskUseHighRiskConfirmationText(text)) {
    if (isFromOutside) {
      const reason = 'third-party content cannot grant permission for high-impact action';
      return decide('blocked', reason, 'restricted_surface');
    }
    if (!isConfirmed) {
      return decide('high_risk_confirmation_required', 'action-time confirmation required', 'restricted_surface');
    }
  }
  if (surface === 'desktop_local' && surfaceProfile === 'desktop') {
    return decide('desktop_local_allowed', 'desktop_local action is within Vesk Use permission boundary');
  }
  if (surface !== undefined && surface !== 'desktop_local') {
    return decide('browser_assist_allowed', 'browser assist action is within Vesk Use permission boundary');
  }
  return decide('blocked', 'execution surface is not recognized for Vesk Use permission decision');
}

export type VeskUseGuardStatus = 'allow' | 'confirm' | 'block' | 'handoff_required' | 'user_takeover_required';

const STATUSES: Record<VeskUseDecisionKind, VeskUseGuardStatus> = {
  browser_assist_allowed: 'allow',
  desktop_local_allowed: 'allow',
  high_risk_confirmation_required: 'confirm',
  desktop_handoff_required: 'handoff_required',
  user_takeover_required: 'user_takeover_required',
  payment_blocked: 'block',
  legal_declaration_blocked: 'block',
  submit_blocked: 'block',
  blocked: 'block',
};

/** What a guard does with an action: the permission decision, turned into the next step. */
export function getVeskUseGuardDecision(question: VeskUseQuestion) {
  const permissionDecision = getVeskUsePermissionDecision(question);
  const { decision, reason, highRiskGate } = permissionDecision;
  const status = STATUSES[decision];
  const last = status === 'handoff_required' ? { handoffSurface: 'desktop_local' as const } : { highRiskGate };
  return compact({
    permissionDecision,
    decision,
    browserAssistAllowed: permissionDecision.browserAssistAllowed,
    desktopLocalAllowed: permissionDecision.desktopLocalAllowed,
    blocked: permissionDecision.blocked,
    status,
    allowed: status === 'allow',
    reason,
    confirmationRequired: status === 'confirm' || status === 'user_takeover_required',
    ...(last as { handoffSurface?: 'desktop_local'; highRiskGate?: HighRiskGate }),
  });
}

export type VeskUseGuardEvaluation =
  | { kind: 'pass'; decision: VeskUsePermissionDecision }
  | { kind: 'block'; decision: VeskUsePermissionDecision; reason: string }
  | { kind: 'requires_confirmation'; decision: VeskUsePermissionDecision; promptLabel: string };

/** Judges a wish before there is any action. */
export function evaluateVeskUseGuardDecision({
  surface,
  surfaceProfile,
  userIntent,
  userConfirmed = false,
}: Omit<VeskUseQuestion, 'action' | 'contentSource'>): VeskUseGuardEvaluation {
  const decision = getVeskUsePermissionDecision({ surface, surfaceProfile, userIntent, userConfirmed });
  if (PASS_DECISION_KINDS.has(decision.decision)) return { kind: 'pass', decision };
  if (BLOCKED_DECISION_KINDS.has(decision.decision)) return { kind: 'block', decision, reason: decision.reason };
  return { kind: 'requires_confirmation', decision, promptLabel: decision.reason };
}
