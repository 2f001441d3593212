/** What a reply took: credits, tokens and room in the model's context. */
import { latestAssistantBillingEffort } from '../../../core-adapter/account/billingEffort.ts';
import { isAssistantContextBudget } from '../../../core-adapter/conversation-facts/context/contextBudget.ts';
import { readAssistantRunTerminalCost } from '../../../core-adapter/conversation-facts/context/modelCallSteps.ts';
import { summarizeRunCostFacts } from '../../../core-adapter/conversation-facts/context/runCostFacts.ts';
import type { AssistantRunEvent } from '../../../core-adapter/fact-forms/observation.ts';
import { summarizeAssistantRunAgentTask } from '../../../core-adapter/run-step-facts/agent-task/agentTaskView.ts';
import type { ASSISTANT_CONTEXT_CATEGORIES } from '../../../core-contracts/conversation-facts/contextBudget.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { number } from '../../../shared/reading/values.ts';
import { EFFORT_WORDS } from '../state/effortWords.ts';
import { figure } from '../state/figures.ts';
import type { ChatWords, Speech } from '../state/lines.ts';

type Events = readonly AssistantRunEvent[];

function charged(runId: string, events: Events): number | undefined {
  const charge = events.findLast(({ type }) => type === 'billing_usage_committed');
  const summary = charge ? own(charge.payload, 'billingSummary') : undefined;
  const credits = isRecord(summary) ? number(0)(own(summary, 'credits')) : undefined;
  return credits ?? summarizeAssistantRunAgentTask(runId, events)?.budget?.spentCredits;
}

/** What a run had spent when it was stopped. */
function spent(events: Events, { language }: Speech): string[] {
  const cost = events.map(({ payload }) => readAssistantRunTerminalCost(payload)).findLast(Boolean);
  if (!cost) return [];
  const dollars = { style: 'currency', currency: 'USD', maximumFractionDigits: 4 } as const;
  return [(cost.spentMicroUsd / 1e6).toLocaleString(language, dollars)];
}

export function costRow(runId: string, events: Events, speech: Speech): string[] {
  const { t } = speech;
  const credits = charged(runId, events);
  const { inputTokens, outputTokens } = summarizeRunCostFacts(events) ?? {};
  const { reasoningTokens, effortTier } = latestAssistantBillingEffort(runId, events) ?? {};
  return [
    ...(credits === undefined ? spent(events, speech) : [t.credits(figure(credits, speech))]),
    ...(inputTokens && outputTokens ? [t.tokens(figure(inputTokens, speech), figure(outputTokens, speech))] : []),
    ...(reasoningTokens ? [t.thinkingTokens(figure(reasoningTokens, speech))] : []),
    ...(effortTier ? [`${t.effort}: ${t[EFFORT_WORDS[effortTier]]}`] : []),
  ];
}

const CONTEXT = {
  system: 'contextSystem',
  tools: 'contextTools',
  skills: 'contextSkills',
  memory: 'contextMemory',
  knowledge: 'contextKnowledge',
  project: 'contextProject',
  attachments: 'contextAttachments',
  compaction: 'contextHistory',
  history: 'contextHistory',
  message: 'contextMessage',
} as const satisfies Record<(typeof ASSISTANT_CONTEXT_CATEGORIES)[number], keyof ChatWords>;

/** How full the model's context was, and of what above all. */
export function contextRow(events: Events, speech: Speech): string[] {
  const { t } = speech;
  const budget = events.map(({ payload }) => own(payload, 'budget')).findLast(isAssistantContextBudget);
  if (!budget) return [];
  const { usedInputTokens, inputBudgetTokens, compaction, categories } = budget;
  const most = categories.filter(({ usedTokens }) => usedTokens >= usedInputTokens / 20);
  const parts = most
    .toSorted((a, b) => b.usedTokens - a.usedTokens)
    .map(({ category, usedTokens }) => `${t[CONTEXT[category]]} ${figure(usedTokens, speech)}`);
  return [
    t.contextUsed(figure(usedInputTokens, speech), figure(inputBudgetTokens, speech)),
    ...(parts.length > 0 ? [parts.join(' · ')] : []),
    ...(compaction ? [t.summedUp(compaction.messageCount)] : []),
  ];
}
