/** What a newer Core tells of a budget beside its sums: how the tokens fall to rows, and how hard the model worked. */
import { VESKBRELL_EFFORT_TIERS } from '../../../core-contracts/account/effortTiers.ts';
import {
  ASSISTANT_CONTEXT_BREAKDOWN_DEFERRED_KEYS,
  ASSISTANT_CONTEXT_BREAKDOWN_ROW_KEYS,
  ASSISTANT_CONTEXT_LEDGER_LAYERS,
  ASSISTANT_CONTEXT_LEDGER_MISS_CAUSES,
  ASSISTANT_CONTEXT_LEDGER_ROW_KEYS,
  ASSISTANT_CONTEXT_LEDGER_SURFACES,
  ASSISTANT_CONTEXT_REASONING_EFFORTS,
  BREAKDOWN_LIST_MAX,
  CACHE_STATES,
} from '../../../core-contracts/conversation-facts/contextBudget.ts';
import {
  defaulted,
  either,
  exact,
  list,
  nullable,
  orNull,
  type Read,
  type Reader,
  record,
  where,
} from '../../../shared/reading/read.ts';
import { bool, canonical, int, is, number, oneOf } from '../../../shared/reading/values.ts';
import { nothing, orNone } from '../../fact-forms/forms.ts';
import { type AssistantContextBudget, tokens } from './contextBudget.ts';

/** What is empty when it is missing or null. */
const orElse =
  <T>(read: Reader<T>, none: unknown): Reader<T> =>
  (value, issues) =>
    read(value ?? none, issues);

/** So many entries at most, and each key once. */
const keyed = <T extends { key: string }>(entry: Reader<T>, max: number) =>
  where(list(entry, max), entries => new Set(entries.map(({ key }) => key)).size === entries.length);

const name = canonical(300);
const deferred = exact({ key: oneOf(ASSISTANT_CONTEXT_BREAKDOWN_DEFERRED_KEYS), tokens, items: int(0, 100_000) });

const looseList = orNone(
  list(record({ name, tokens: orNone(tokens), deferred: defaulted(bool, () => false) }), BREAKDOWN_LIST_MAX),
);
const first = record({
  version: is(1),
  surface: nothing,
  tokensSource: nothing,
  rows: keyed(
    exact({ key: oneOf(ASSISTANT_CONTEXT_BREAKDOWN_ROW_KEYS), tokens, layer: nothing, cache: nothing }),
    ASSISTANT_CONTEXT_BREAKDOWN_ROW_KEYS.length,
  ),
  deferred: orElse(keyed(deferred, ASSISTANT_CONTEXT_BREAKDOWN_DEFERRED_KEYS.length), []),
  autocompactBufferTokens: orNone(tokens),
  lists: orElse(record({ mcpTools: looseList, memoryFiles: looseList, skills: nothing }), {}),
  budget: nothing,
  cacheReceipt: nothing,
});

const ledgerRow = oneOf(ASSISTANT_CONTEXT_LEDGER_ROW_KEYS);
const ledgerRows = ASSISTANT_CONTEXT_LEDGER_ROW_KEYS.length;
const exactList = defaulted(list(exact({ name, tokens: nullable(tokens), deferred: bool }), 200), () => null);
const share = nullable(number(0, 1));
const cacheReceipt = exact({
  version: is(1),
  callIndex: int(1, 100_000),
  promptTokens: nullable(tokens),
  cachedTokens: nullable(tokens),
  cacheWriteTokens: nullable(tokens),
  outputTokens: nullable(tokens),
  hitShare: share,
  runHitShare: share,
  /** The last row that the provider had kept. */
  cachedThroughRow: nullable(ledgerRow),
  missCause: nullable(oneOf(ASSISTANT_CONTEXT_LEDGER_MISS_CAUSES)),
  expectedRebuild: bool,
  costUsd: nullable(number(0, 100_000)),
});
const second = exact({
  version: is(2),
  surface: oneOf(ASSISTANT_CONTEXT_LEDGER_SURFACES),
  tokensSource: oneOf(['provider_usage', 'estimate']),
  rows: keyed(
    exact({
      key: ledgerRow,
      tokens,
      layer: oneOf(ASSISTANT_CONTEXT_LEDGER_LAYERS),
      cache: defaulted(oneOf(CACHE_STATES), () => null),
    }),
    ledgerRows,
  ),
  deferred: keyed(deferred, 2),
  autocompactBufferTokens: nullable(tokens),
  lists: exact({ mcpTools: exactList, memoryFiles: exactList, skills: exactList }),
  /** What everything but the messages may take. */
  budget: exact({
    nonMessageCapTokens: tokens,
    nonMessageTokens: tokens,
    over: bool,
    overRows: list(ledgerRow, ledgerRows),
  }),
  cacheReceipt: nullable(cacheReceipt),
});
const breakdown = either(second, first);
export type AssistantContextBreakdown = Read<typeof breakdown>;

/** Null when the budget has none that agrees with its sums. */
export function assistantContextBreakdown(budget: AssistantContextBudget): AssistantContextBreakdown | null {
  const { usedInputTokens, contextWindowTokens } = budget;
  const read = breakdown(budget.breakdown);
  if (!read) return null;
  const rows: readonly { tokens: number }[] = read.rows;
  if (rows.reduce((sum, row) => sum + row.tokens, 0) !== usedInputTokens) return null;
  const isTooLarge = read.version === 1 && (read.autocompactBufferTokens ?? 0) > contextWindowTokens - usedInputTokens;
  return isTooLarge ? null : read;
}

const effort = record({
  effortTier: orNull(oneOf(VESKBRELL_EFFORT_TIERS)),
  reasoningEffort: orNull(oneOf(ASSISTANT_CONTEXT_REASONING_EFFORTS)),
});
export type AssistantContextEffort = Read<typeof effort>;
export const assistantContextEffort = (budget: AssistantContextBudget): AssistantContextEffort =>
  effort(budget) as AssistantContextEffort;
