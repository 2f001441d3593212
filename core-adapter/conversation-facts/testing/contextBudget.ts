import { ASSISTANT_CONTEXT_CATEGORIES } from '../../../core-contracts/conversation-facts/contextBudget.ts';

/** A sound summary of earlier messages, for tests. */
export const contextCompaction = {
  compactionId: 'compaction_1',
  generation: 3,
  fromSeq: 1,
  toSeq: 10,
  messageCount: 10,
  sourceHash: '0'.repeat(64),
  summaryHash: '1'.repeat(64),
  summaryChars: 400,
  method: 'model',
  created: true,
};

/** A budget whose sums hold, for tests: 500 tokens for the system, and what else is asked for. */
export function contextBudget(used: Partial<Record<(typeof ASSISTANT_CONTEXT_CATEGORIES)[number], number>> = {}) {
  const tokens = { system: 500, ...used };
  return {
    version: 1,
    estimator: 'utf8_json_bytes_v1',
    callPhase: 'workflow',
    model: 'maker/model',
    contextWindowTokens: 1_000,
    outputReserveTokens: 80,
    safetyMarginTokens: 20,
    inputBudgetTokens: 900,
    usedInputTokens: Object.values(tokens).reduce((sum, count) => sum + count, 0),
    categories: ASSISTANT_CONTEXT_CATEGORIES.map(category => ({
      category,
      capTokens: null,
      usedTokens: (tokens as Partial<Record<typeof category, number>>)[category] ?? 0,
      items: 1,
    })),
    compaction: null,
    compactionCount: 0,
    trimmed: [],
  };
}
