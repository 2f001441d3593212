/** What one call of a model used and cost. Facts that contradict themselves are none. */
import {
  COST_FACTS_V1_ACCESS_PATHS,
  COST_FACTS_V1_BY_SPEC_SUFFIX,
  COST_FACTS_V1_CACHE_WRITE_TTLS,
  COST_FACTS_V1_COMPLETENESS,
  COST_FACTS_V1_FIELD,
  COST_FACTS_V1_FIELDS_MAX,
  COST_FACTS_V1_MODEL,
  COST_FACTS_V1_PRICE_VERSION,
  COST_FACTS_V1_UPSTREAM_PROVIDER,
  COST_FACTS_V1_UPSTREAM_SOURCES,
  MODEL_CALL_ID,
} from '../../../core-contracts/account/costFacts.ts';
import { list, nullable, orNull, type Read, record, where } from '../../../shared/reading/read.ts';
import { count, int, is, like, microUsd, oneOf } from '../../../shared/reading/values.ts';
import { type CostFactsUsage, costFactsCompleteness } from './runProgressFacts.ts';

export const modelCallId = like(MODEL_CALL_ID);

const facts = record({
  v: is(1),
  callId: modelCallId,
  accessPath: oneOf(COST_FACTS_V1_ACCESS_PATHS),
  upstreamProvider: nullable(like(COST_FACTS_V1_UPSTREAM_PROVIDER)),
  upstreamSource: nullable(oneOf(COST_FACTS_V1_UPSTREAM_SOURCES)),
  model: like(COST_FACTS_V1_MODEL),
  inputTokens: nullable(count),
  cacheReadTokens: nullable(count),
  cacheWriteTokens: nullable(count),
  cacheWriteTtl: nullable(oneOf(COST_FACTS_V1_CACHE_WRITE_TTLS)),
  /** What the cache did not serve: the input less what was read from it and written to it. */
  freshInputTokens: nullable(int()),
  outputTokens: nullable(count),
  reasoningTokens: nullable(count),
  reportedCostMicroUsd: nullable(microUsd),
  priceVersion: like(COST_FACTS_V1_PRICE_VERSION),
  completeness: oneOf(COST_FACTS_V1_COMPLETENESS),
  /** The usage fields that the provider sent. */
  fieldsProvided: where(
    list(like(COST_FACTS_V1_FIELD), COST_FACTS_V1_FIELDS_MAX),
    names => new Set(names).size === names.length,
  ),
});
export type CostFactsV1 = Read<typeof facts>;
export type CostFactsIssue = keyof typeof broken;

export type TokenCounts = Pick<CostFactsUsage, 'inputTokens' | 'cacheReadTokens' | 'cacheWriteTokens' | 'outputTokens'>;

export const costFactsFreshInput = ({
  inputTokens,
  cacheReadTokens,
  cacheWriteTokens,
}: Omit<TokenCounts, 'outputTokens'>): number | null =>
  inputTokens === null || cacheReadTokens === null || cacheWriteTokens === null
    ? null
    : inputTokens - cacheReadTokens - cacheWriteTokens;

/** Core's own rules, in its order. */
const broken = {
  cache_exceeds_input: of => (costFactsFreshInput(of) ?? 0) < 0,
  fresh_input_not_derived: of => of.freshInputTokens !== costFactsFreshInput(of),
  completeness_not_derived: of => of.completeness !== costFactsCompleteness(of),
  cache_write_unsourced: of =>
    of.cacheWriteTokens !== null && !of.fieldsProvided.some(name => /cache_write|cache_creation/.test(name)),
  by_spec_not_zero: of =>
    of.cacheWriteTokens !== 0 &&
    of.fieldsProvided.some(name => name.startsWith('cache_write') && name.endsWith(COST_FACTS_V1_BY_SPEC_SUFFIX)),
  ttl_without_write: of => of.cacheWriteTtl !== null && !of.cacheWriteTokens,
  upstream_source: of => (of.upstreamProvider === null) !== (of.upstreamSource === null),
  reasoning_exceeds_output: of =>
    of.reasoningTokens !== null && of.outputTokens !== null && of.reasoningTokens > of.outputTokens,
  local_cache: of => of.accessPath === 'runner_local' && (of.cacheReadTokens ?? 0) + (of.cacheWriteTokens ?? 0) !== 0,
} satisfies Record<string, (of: CostFactsV1) => boolean>;

/** The first rule that the facts break; null when they agree with each other. */
export function costFactsIssue(of: CostFactsV1): CostFactsIssue | null {
  for (const [code, breaks] of Object.entries(broken)) if (breaks(of)) return code as CostFactsIssue;
  return null;
}

export const readCostFactsV1 = orNull(where(facts, of => costFactsIssue(of) === null));

/** What is missing to say how much the cache saved. Core does not tell its prices, so that is never said. */
export function costFactsNetSavingsMissing(of: TokenCounts & { upstreamProvider: string | null }): string[] {
  const needed = {
    cache_read: of.cacheReadTokens,
    cache_write: of.cacheWriteTokens,
    input: of.inputTokens,
    output: of.outputTokens,
    upstream_provider: of.upstreamProvider,
    price: null,
  };
  return Object.keys(needed).filter(name => needed[name as keyof typeof needed] === null);
}
