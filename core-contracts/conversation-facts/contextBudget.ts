/** All values here but `CONTEXT_CALL_PHASES` are assumed. */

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
] as const;
export const TRIM_REASONS = [
  'over_cap',
  'over_budget',
  'superseded',
  'duplicate',
  'low_relevance',
  'too_large',
  'policy',
] as const;
/** The most tokens that any count names. */
export const TOKENS = 100_000_000;
export const COMPACTION_ID = /^[A-Za-z0-9_.:-]{1,200}$/;
export const CONTEXT_CALL_PHASES = ['route_decide', 'workflow'] as const;

/** The rows of the first form of a breakdown. */
export const ASSISTANT_CONTEXT_BREAKDOWN_ROW_KEYS = [
  'system',
  'tools',
  'mcp_tools',
  'skills',
  'memory',
  'knowledge',
  'project',
  'attachments',
  'compaction',
  'messages',
] as const;
/** What is looked up when it is needed, and takes no room before. */
export const ASSISTANT_CONTEXT_BREAKDOWN_DEFERRED_KEYS = ['tools', 'mcp_tools'] as const;
export const BREAKDOWN_LIST_MAX = 200;

/** The rows of the second form. */
export const ASSISTANT_CONTEXT_LEDGER_ROW_KEYS = [
  ...ASSISTANT_CONTEXT_BREAKDOWN_ROW_KEYS,
  'instructions',
  'tool_results',
  'reminders',
] as const;
/** How long a row stays as it is. */
export const ASSISTANT_CONTEXT_LEDGER_LAYERS = ['static', 'account', 'project', 'conversation', 'turn'] as const;
/** Whose calls of a model are told of. */
export const ASSISTANT_CONTEXT_LEDGER_SURFACES = ['chat', 'agent_task', 'kernel', 'subtask'] as const;
export const CACHE_STATES = ['cached', 'written', 'uncached', 'unknown'] as const;
/** Why the provider had to read a prompt anew. */
export const ASSISTANT_CONTEXT_LEDGER_MISS_CAUSES = [
  'first_call',
  'expired',
  'model_changed',
  'system_changed',
  'tools_changed',
  'context_changed',
  'compacted',
  'too_short',
  'provider',
  'unknown',
] as const;
export const ASSISTANT_CONTEXT_REASONING_EFFORTS = ['none', 'minimal', 'low', 'medium', 'high', 'max'] as const;
