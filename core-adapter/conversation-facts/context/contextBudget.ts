/** Reads the budget of a model call's context. Its arithmetic counts as much as its form. */
import {
  ASSISTANT_CONTEXT_CATEGORIES,
  COMPACTION_ID,
  CONTEXT_CALL_PHASES,
  TOKENS,
  TRIM_REASONS,
} from '../../../core-contracts/conversation-facts/contextBudget.ts';
import { exact, list, nullable, optional, type Read, where } from '../../../shared/reading/read.ts';
import { any, bool, code, digest, int, is, like, oneOf } from '../../../shared/reading/values.ts';
import { modelRef } from '../../fact-forms/forms.ts';

/** What the steps about a turn's context have in common, beside their own texts. */
export const contextStepShape = {
  phase: is('context'),
  status: is('completed'),
  modelProfileId: code(120),
  provider: code(80),
  order: is(0),
  eventSeq: is(0),
  attemptGeneration: int(1),
};

const million = int(1, 1_000_000);
export const compaction = where(
  exact({
    compactionId: like(COMPACTION_ID),
    generation: million,
    fromSeq: int(1),
    toSeq: int(1),
    messageCount: million,
    sourceHash: digest,
    summaryHash: digest,
    summaryChars: million,
    method: oneOf(['deterministic', 'model']),
    created: bool,
  }),
  ({ fromSeq, toSeq }) => fromSeq <= toSeq,
);
export type AssistantContextCompaction = Read<typeof compaction>;

export const tokens = int(0, TOKENS);
const category = oneOf(ASSISTANT_CONTEXT_CATEGORIES);
const usage = where(
  exact({ category, capTokens: nullable(tokens), usedTokens: tokens, items: int(0, 100_000) }),
  ({ capTokens, usedTokens }) => capTokens === null || usedTokens <= capTokens,
);
const categoryCount = ASSISTANT_CONTEXT_CATEGORIES.length;

export const contextBudget = where(
  exact({
    version: is(1),
    estimator: is('utf8_json_bytes_v1'),
    callPhase: oneOf(CONTEXT_CALL_PHASES),
    model: modelRef,
    contextWindowTokens: int(1, TOKENS),
    outputReserveTokens: tokens,
    safetyMarginTokens: tokens,
    inputBudgetTokens: tokens,
    usedInputTokens: tokens,
    categories: where(list(usage, categoryCount, categoryCount), entries =>
      entries.every((entry, at) => entry.category === ASSISTANT_CONTEXT_CATEGORIES[at]),
    ),
    compaction: nullable(compaction),
    compactionCount: int(0, 1_000_000),
    trimmed: list(exact({ category, reason: oneOf(TRIM_REASONS), items: int(1, 100_000), tokens }), 32),
    // A newer Core tells more of a budget; that never costs the budget itself.
    breakdown: optional(any),
    effortTier: optional(any),
    reasoningEffort: optional(any),
  }),
  budget => {
    const { categories, usedInputTokens, inputBudgetTokens, compaction: summary } = budget;
    const summaryTokens = categories.find(entry => entry.category === 'compaction')?.usedTokens;
    return (
      categories.reduce((sum, { usedTokens }) => sum + usedTokens, 0) === usedInputTokens &&
      usedInputTokens <= inputBudgetTokens &&
      inputBudgetTokens + budget.outputReserveTokens + budget.safetyMarginTokens <= budget.contextWindowTokens &&
      (summary === null) === (summaryTokens === 0) &&
      (summary === null || budget.compactionCount >= summary.generation)
    );
  },
);
export type AssistantContextBudget = Read<typeof contextBudget>;

export const isCompaction = (value: unknown): value is AssistantContextCompaction => compaction(value) !== undefined;
export const isAssistantContextBudget = (value: unknown): value is AssistantContextBudget =>
  contextBudget(value) !== undefined;
