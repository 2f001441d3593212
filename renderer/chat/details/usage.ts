/** What a reply took: credits, tokens and room in the model's context. */
import { latestAssistantBillingEffort } from '../../../core-adapter/account/billingEffort.ts';
import {
  assistantContextBreakdown,
  assistantContextEffort,
} from '../../../core-adapter/conversation-facts/context/contextBreakdown.ts';
import { summarizeAssistantRunContext } from '../../../core-adapter/conversation-facts/context/contextSummary.ts';
import { readAssistantRunTerminalCost } from '../../../core-adapter/conversation-facts/context/modelCallSteps.ts';
import { summarizeRunCostFacts } from '../../../core-adapter/conversation-facts/context/runCostFacts.ts';
import type { AssistantRunEvent } from '../../../core-adapter/fact-forms/observation.ts';
import { summarizeAssistantRunAgentTask } from '../../../core-adapter/run-step-facts/agent-task/agentTaskView.ts';
import { summarizeBrowserDecisions } from '../../../core-adapter/run-step-facts/browser/browserDecisions.ts';
import { summarizeAssistantRunToolSteps } from '../../../core-adapter/run-step-facts/toolActivity.ts';
import type {
  ASSISTANT_CONTEXT_CATEGORIES,
  ASSISTANT_CONTEXT_LEDGER_ROW_KEYS,
} from '../../../core-contracts/conversation-facts/contextBudget.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { number } from '../../../shared/reading/values.ts';
import { figure } from '../../words/figures.ts';
import { labelled, listed } from '../../words/joined.ts';
import { EFFORT_WORDS } from '../state/effortWords.ts';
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

/** Where no bill tells it, the call of the model does. */
function effortOf(runId: string, events: Events) {
  const context = summarizeAssistantRunContext(runId, events);
  return context && assistantContextEffort(context.budget).effortTier;
}

export function costRow(runId: string, events: Events, speech: Speech): string[] {
  const { t, language } = speech;
  const credits = charged(runId, events);
  const { inputTokens, outputTokens } = summarizeRunCostFacts(events) ?? {};
  const { reasoningTokens, effortTier = effortOf(runId, events) } = latestAssistantBillingEffort(runId, events) ?? {};
  return [
    ...(credits === undefined ? spent(events, speech) : [t.credits(figure(credits, language))]),
    ...(inputTokens && outputTokens ? [t.tokens(figure(inputTokens, language), figure(outputTokens, language))] : []),
    ...(reasoningTokens ? [t.thinkingTokens(figure(reasoningTokens, language))] : []),
    ...(effortTier ? [labelled(t.effort, t[EFFORT_WORDS[effortTier]], language)] : []),
  ];
}

type Category = (typeof ASSISTANT_CONTEXT_CATEGORIES)[number];
type Row = (typeof ASSISTANT_CONTEXT_LEDGER_ROW_KEYS)[number];

const CONTEXT = {
  system: 'contextSystem',
  instructions: 'contextRules',
  tools: 'contextTools',
  mcp_tools: 'contextConnectors',
  tool_results: 'contextResults',
  skills: 'contextSkills',
  memory: 'contextMemory',
  knowledge: 'contextKnowledge',
  project: 'contextProject',
  attachments: 'contextAttachments',
  reminders: 'contextReminders',
  compaction: 'contextHistory',
  history: 'contextHistory',
  messages: 'contextHistory',
  message: 'contextMessage',
} as const satisfies Record<Category | Row, keyof ChatWords>;

const NAMES = 8;
/** What was there by name, the first few of it. What was only looked up when needed took no room. */
function names(all: readonly { name: string; deferred: boolean }[] | null, { t, language }: Speech): string {
  const there = (all ?? []).filter(({ deferred }) => !deferred).map(({ name }) => name);
  const rest = there.length - NAMES;
  const shown = rest > 1 ? [...there.slice(0, NAMES), t.contextMore(rest)] : there;
  return listed(shown, language);
}

/** How full the model's context was, of what above all, and what found no room in it. */
export function contextRow(runId: string, events: Events, speech: Speech): string[] {
  const { t, language } = speech;
  const context = summarizeAssistantRunContext(runId, events);
  if (!context) return [];
  const { usedInputTokens, inputBudgetTokens, compaction, categories, trimmed } = context.budget;
  const { rows, lists } = assistantContextBreakdown(context.budget) ?? {};
  const sizes = new Map<string, number>();
  for (const [key, tokens] of rows?.map(row => [row.key, row.tokens] as const) ??
    categories.map(({ category, usedTokens }) => [category, usedTokens] as const)) {
    sizes.set(t[CONTEXT[key]], (sizes.get(t[CONTEXT[key]]) ?? 0) + tokens);
  }
  const parts = [...sizes]
    .filter(([, tokens]) => tokens > 0 && tokens >= usedInputTokens / 20)
    .toSorted(([, a], [, b]) => b - a)
    .map(([words, tokens]) => `${words} ${figure(tokens, language)}`);
  const full = (usedInputTokens / Math.max(1, inputBudgetTokens)).toLocaleString(language, { style: 'percent' });
  const notes = names(lists?.memoryFiles ?? null, speech);
  const connected = names(lists?.mcpTools ?? null, speech);
  const lost = trimmed.filter(({ reason }) => reason !== 'duplicate' && reason !== 'superseded');
  const leftOut = [...new Set(lost.map(({ category }) => t[CONTEXT[category]]))];
  const summedUp = compaction ?? context.compactionsCreated.at(-1);
  return [
    t.contextUsed(figure(usedInputTokens, language), figure(inputBudgetTokens, language), full),
    ...(parts.length > 0 ? [parts.join(' · ')] : []),
    ...(notes ? [t.contextNotes(notes)] : []),
    ...(connected ? [t.contextConnected(connected)] : []),
    ...(leftOut.length > 0 ? [t.contextLeftOut(listed(leftOut, language))] : []),
    ...(summedUp ? [t.summedUp(summedUp.messageCount)] : []),
  ];
}

/** Which model chose what to do on the pages, and how often that of the reply had to. */
export function browserRow(
  runId: string,
  events: Events,
  { t, language }: Speech,
  nameOf: (modelId: string) => string,
): string[] {
  const acts = summarizeAssistantRunToolSteps(runId, events).map(tool => tool.browserDecisions);
  const summary = summarizeBrowserDecisions(acts);
  if (!summary) return [];
  const { modelId, steps, avgLatencyMs, fallbacks } = summary;
  const seconds = (avgLatencyMs / 1_000).toLocaleString(language, { maximumFractionDigits: 1 });
  return [
    [modelId && nameOf(modelId), t.browserSteps(steps, seconds)].filter(Boolean).join(' · '),
    ...(fallbacks > 0 ? [t.browserFallbacks(fallbacks)] : []),
  ];
}
