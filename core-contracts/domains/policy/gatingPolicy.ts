/** How much has to happen before an action that the use policy has judged may run. */
export type GatingTier =
  'safe_passthrough' | 'user_confirm_required' | 'high_risk_step_up' | 'platform_review_required';

const TIERS = new Map<unknown, GatingTier>([
  ['browser_assist_allowed', 'safe_passthrough'],
  ['desktop_local_allowed', 'safe_passthrough'],
  ['high_risk_confirmation_required', 'user_confirm_required'],
  ['desktop_handoff_required', 'high_risk_step_up'],
  ['submit_blocked', 'high_risk_step_up'],
  ['payment_blocked', 'high_risk_step_up'],
  ['legal_declaration_blocked', 'high_risk_step_up'],
]);

export const getGatingTierForPermissionDecision = (decision: string): GatingTier =>
  TIERS.get(decision) ?? 'platform_review_required';
