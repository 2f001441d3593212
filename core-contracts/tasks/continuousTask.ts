/** A goal that Core pursues over many runs, and how the user steers it. */
export const CONTINUOUS_TASK_CONTROL_ACTIONS = [
  'pause',
  'resume',
  'stop',
  'accept',
  'extend_budget',
  'decline_budget',
  'mark_manual_met',
] as const; // Core's contract
export const CONTINUOUS_TASK_CRITERION_KEY = /^[A-Za-z0-9_.:-]{1,64}$/; // Core's contract
export const CONTINUOUS_TASK_IDEMPOTENCY_KEY = /^[A-Za-z0-9_.:-]{8,128}$/;
export const CONTINUOUS_TASK_LIMITS = { interjectionChars: 8_000 } as const; // Core's contract
