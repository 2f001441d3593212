/** What the model that picks browser actions decided, what that cost, and how the user has set it. */
import {
  BROWSER_DECISION_FALLBACK_OUTCOMES,
  BROWSER_DECISION_LIMITS,
  BROWSER_DECISION_MODEL_SOURCES,
  BROWSER_DECISION_OPTION,
  BROWSER_DECISION_OUTCOMES,
  BROWSER_DECISION_TIMEOUT_MAX_MS,
  BROWSER_DECISION_TOOLS,
} from '../../../core-contracts/run-step-facts/browser/browserDecision.ts';
import {
  exact,
  list,
  nullable,
  optional,
  orNull,
  type Read,
  readable,
  record,
  to,
  where,
} from '../../../shared/reading/read.ts';
import { bool, int, is, like, number, oneOf } from '../../../shared/reading/values.ts';
import { modelRef } from '../../fact-forms/forms.ts';

const limits = BROWSER_DECISION_LIMITS;
const option = like(BROWSER_DECISION_OPTION);
const probability = number(0, 1);

const decision = exact({
  step: int(1, limits.maxSteps),
  modelId: nullable(modelRef),
  resolvedModel: nullable(modelRef),
  choice: nullable(option),
  confidence: nullable(probability),
  top3: list(record({ option, probability }), limits.top3),
  latencyMs: int(0, limits.latencyMsMax),
  costMicroUsd: int(0, limits.costMicroUsdMax),
  outcome: oneOf(BROWSER_DECISION_OUTCOMES),
  tool: optional(oneOf(BROWSER_DECISION_TOOLS)),
  optionCount: int(0, limits.maxOptions),
  snapshotIncluded: bool,
});
export type AssistantRunBrowserDecisionFact = Read<typeof decision>;

const decisions = where(readable(decision, { keep: limits.maxSteps }), facts => facts.length > 0);

export const readAssistantRunBrowserDecisionFact = orNull(decision);
/** The decisions of one call; null when none of them reads. */
export const readAssistantRunBrowserDecisionFacts = orNull(decisions);

export interface BrowserDecisionSummary {
  /** The model that decided most often. */
  modelId: string | null;
  steps: number;
  avgLatencyMs: number;
  /** How often the run's own model had to decide. */
  fallbacks: number;
  /** The calls that took a decision. */
  acts: number;
}

const fallbackOutcomes: ReadonlySet<string> = new Set(BROWSER_DECISION_FALLBACK_OUTCOMES);

/** Sums up the decisions of several calls, a list for each call. */
export function summarizeBrowserDecisions(groups: readonly unknown[]): BrowserDecisionSummary | null {
  const acts = groups.map(group => decisions(group)).filter(facts => facts !== undefined);
  const facts = acts.flat();
  if (facts.length === 0) return null;
  const counts = new Map<string, number>();
  for (const { resolvedModel, modelId } of facts) {
    const model = resolvedModel ?? modelId;
    if (model !== null) counts.set(model, (counts.get(model) ?? 0) + 1);
  }
  // The sort is stable, so of equals the model that was met first leads.
  const [[modelId] = [null]] = [...counts].sort(([, a], [, b]) => b - a);
  return {
    modelId,
    steps: facts.length,
    avgLatencyMs: Math.round(facts.reduce((sum, { latencyMs }) => sum + latencyMs, 0) / facts.length),
    fallbacks: facts.filter(({ outcome }) => fallbackOutcomes.has(outcome)).length,
    acts: acts.length,
  };
}

const settingsView = to(
  record({
    ok: is(true),
    settings: record({ browserDecisionModelId: nullable(modelRef) }),
    effective: record({
      modelId: nullable(modelRef),
      source: oneOf(BROWSER_DECISION_MODEL_SOURCES),
      threshold: number(),
      timeoutMs: int(0, BROWSER_DECISION_TIMEOUT_MAX_MS),
    }),
    laneOn: bool,
    selectableModelIds: list(modelRef),
  }),
  ({ ok: _, settings, ...view }) => ({ ...settings, ...view }),
);
export type BrowserDecisionSettingsView = Read<typeof settingsView>;
export const readBrowserDecisionSettingsView = orNull(settingsView);
