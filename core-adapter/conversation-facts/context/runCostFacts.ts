/** What all calls of models used that one run made. */
import { PROGRESS_STEP_EVENT } from '../../../core-contracts/assistant-run/envelope.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { costFactsFreshInput, costFactsNetSavingsMissing, type TokenCounts } from './costFacts.ts';
import { type AssistantRunModelCall, readAssistantRunModelCall } from './modelCallSteps.ts';

export interface ModelCallCost extends TokenCounts {
  upstreamProvider: string | null;
  priceVersion: string | null;
  /** Whether Core kept cost facts of the call. */
  fromFacts: boolean;
}

export interface RunCostFacts extends TokenCounts {
  calls: number;
  source: 'cost_facts' | 'model_call' | 'mixed';
  freshInputTokens: number | null;
  /** What all calls have in common, else null. */
  upstreamProvider: string | null;
  priceVersion: string | null;
  netSavings: { status: 'not_computable'; missing: string[] };
}

export function modelCallCost({ call }: AssistantRunModelCall): ModelCallCost {
  const { inputTokens, outputTokens, cachedInputTokens, costFacts } = call;
  if (!costFacts) {
    const unknown = { cacheWriteTokens: null, upstreamProvider: null, priceVersion: null, fromFacts: false };
    return { inputTokens, cacheReadTokens: cachedInputTokens, outputTokens, ...unknown };
  }
  return {
    inputTokens: costFacts.inputTokens,
    cacheReadTokens: costFacts.cacheReadTokens,
    cacheWriteTokens: costFacts.cacheWriteTokens,
    outputTokens: costFacts.outputTokens,
    upstreamProvider: costFacts.upstreamProvider,
    priceVersion: costFacts.priceVersion,
    fromFacts: true,
  };
}

/** Null when the run called no model. */
export function summarizeRunCostFacts(events: readonly unknown[]): RunCostFacts | null {
  const byCallId = new Map<string, ModelCallCost>();
  for (const event of events) {
    if (!isRecord(event) || (event.type ?? own(event, 'eventType')) !== PROGRESS_STEP_EVENT) continue;
    const step = readAssistantRunModelCall(event.payload);
    if (step && !byCallId.has(step.call.callId)) byCallId.set(step.call.callId, modelCallCost(step));
  }
  const calls = [...byCallId.values()];
  if (calls.length === 0) return null;

  const sum = (key: keyof TokenCounts) =>
    calls.reduce<number | null>(
      (total, { [key]: tokens }) => (total === null || tokens === null ? null : total + tokens),
      0,
    );
  const shared = (key: 'upstreamProvider' | 'priceVersion') =>
    calls.every(call => call[key] === calls[0]?.[key]) ? (calls[0]?.[key] ?? null) : null;
  const sums = {
    inputTokens: sum('inputTokens'),
    cacheReadTokens: sum('cacheReadTokens'),
    cacheWriteTokens: sum('cacheWriteTokens'),
    outputTokens: sum('outputTokens'),
  };
  const upstreamProvider = shared('upstreamProvider');
  const withFacts = calls.filter(call => call.fromFacts).length;
  return {
    calls: calls.length,
    source: withFacts === calls.length ? 'cost_facts' : withFacts === 0 ? 'model_call' : 'mixed',
    ...sums,
    freshInputTokens: costFactsFreshInput(sums),
    upstreamProvider,
    priceVersion: shared('priceVersion'),
    netSavings: { status: 'not_computable', missing: costFactsNetSavingsMissing({ ...sums, upstreamProvider }) },
  };
}
