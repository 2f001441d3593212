/** What a plan includes, and how Core says that it is used up. */
export const MODEL_TIERS = ['light', 'standard', 'advanced', 'image', 'video'] as const;
export const PLAN_ID = /^[a-z0-9_-]{1,64}$/;
/** Codes of the 402 that refuses a run. */
export const ASSISTANT_RUN_QUOTA_CODES = [
  'plan_tier_required',
  'credit_window_exhausted',
  'credit_week_exhausted',
  'credit_balance_exhausted',
  'credit_pack_exhausted',
] as const; // assumed
