import type { ModelOption } from '../../../core-adapter/account/modelSelection.ts';
import type { EffortTier } from '../../../core-contracts/account/effortTiers.ts';
import type { Spoken } from '../../words/useWords.ts';
import type { modelWords } from './modelWords.ts';

type Words = Spoken<typeof modelWords>;

const dollars = (amount: number) => `$${amount.toLocaleString('en', { maximumFractionDigits: 4 })}`;

/** Who offers a model, and what it costs, as far as Core says. */
export function aboutModel({ providerLabel, pricing, pricingTier }: ModelOption, t: Words): string | undefined {
  const { inputPerMillion, outputPerMillion } = pricing ?? {};
  const isPriced = inputPerMillion !== undefined && outputPerMillion !== undefined;
  const cost = isPriced
    ? t.perMillion(dollars(inputPerMillion), dollars(outputPerMillion))
    : pricingTier && t[`cost_${pricingTier}`];
  return [providerLabel, cost].filter(Boolean).join(' · ') || undefined;
}

/** What it costs and takes to let a model think more. */
export function aboutEffort({ effortTierFacts = [] }: ModelOption, tier: EffortTier, t: Words): string | undefined {
  const { costMultiplier, latencyClass } = effortTierFacts.find(one => one.tier === tier) ?? {};
  const times = costMultiplier !== undefined && costMultiplier !== 1 ? t.timesCost(costMultiplier) : undefined;
  return [latencyClass && t[`speed_${latencyClass}`], times].filter(Boolean).join(' · ') || undefined;
}
