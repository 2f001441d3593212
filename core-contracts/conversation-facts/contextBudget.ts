/** How Core filled the context of a model call. */

/** What takes room in a context, in Core's order; a budget has one entry for each. */
export const ASSISTANT_CONTEXT_CATEGORIES = [
  'system',
  'tools',
  'skills',
  'memory',
  'knowledge',
  'project',
  'attachments',
  'compaction',
  'history',
  'message',
] as const; // Core's contract
export const TRIM_REASONS = [
  'over_cap',
  'over_budget',
  'superseded',
  'duplicate',
  'low_relevance',
  'too_large',
  'policy',
] as const; // Core's contract
/** The most tokens that any count names. */
export const TOKENS = 100_000_000; // Core's contract
export const COMPACTION_ID = /^[A-Za-z0-9_.:-]{1,200}$/; // Core's contract
export const CONTEXT_CALL_PHASES = ['route_decide', 'workflow'] as const;
