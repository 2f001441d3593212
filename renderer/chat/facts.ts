/** What is known of how a reply came to be: rows for its details. */
import { latestAssistantBillingEffort } from '../../core-adapter/account/billingEffort.ts';
import { readAssistantRunStepModelUsedPayload } from '../../core-adapter/conversation-facts/assistantRunModelFacts.ts';
import {
  readAssistantRunConclusionVerifiedPayload,
  readAssistantRunDocumentParsedPayload,
} from '../../core-adapter/conversation-facts/assistantRunSourceFacts.ts';
import { isAssistantContextBudget } from '../../core-adapter/conversation-facts/contextBudget.ts';
import type { AssistantRunAttachmentCoverage } from '../../core-adapter/conversation-facts/documentCoverage.ts';
import { ROUTE_DECISION_EVENT } from '../../core-adapter/run-step-facts/routeDecisionExtras.ts';
import { summarizeAssistantRunToolSteps } from '../../core-adapter/run-step-facts/toolActivity.ts';
import type { AssistantRunEvent } from '../../core-adapter/run-stream/runState.ts';
import { isRecord, own } from '../../shared/reading/read.ts';
import { number } from '../../shared/reading/values.ts';
import type { ChatMessage } from './chatState.ts';
import { EFFORT_WORDS } from './effortWords.ts';
import { duration, figure } from './figures.ts';
import type { LiveRun } from './liveRun.ts';
import type { ChatWords, Speech } from './work/lines.ts';

export type FactValue = string | { href: string; text: string };
export interface Fact {
  label: string;
  values: readonly FactValue[];
}

type Events = readonly AssistantRunEvent[];

/** Each value that `read` finds in the events, once and in order. */
function found<T>(events: Events, read: (payload: unknown) => T | null | undefined): T[] {
  return [...new Set(events.flatMap(({ payload }) => read(payload) ?? []))] as T[];
}

function models(events: Events): string[] {
  const used = found(events, payload => readAssistantRunStepModelUsedPayload(payload)?.used);
  if (used.length > 0) return used;
  const model = own(events.findLast(({ type }) => type === ROUTE_DECISION_EVENT)?.payload ?? {}, 'model');
  return typeof model === 'string' ? [model] : [];
}

function cost(runId: string, events: Events, speech: Speech): string[] {
  const { t } = speech;
  const charge = events.findLast(({ type }) => type === 'billing_usage_committed');
  const summary = charge ? own(charge.payload, 'billingSummary') : undefined;
  const credits = isRecord(summary) ? number(0)(own(summary, 'credits')) : undefined;
  const { reasoningTokens, effortTier } = latestAssistantBillingEffort(runId, events) ?? {};
  return [
    ...(credits === undefined ? [] : [t.credits(figure(credits, speech))]),
    ...(reasoningTokens ? [t.thinkingTokens(figure(reasoningTokens, speech))] : []),
    ...(effortTier ? [`${t.effort}: ${t[EFFORT_WORDS[effortTier]]}`] : []),
  ];
}

function context(events: Events, speech: Speech): string[] {
  const { t } = speech;
  const budget = events.map(({ payload }) => own(payload, 'budget')).findLast(isAssistantContextBudget);
  if (!budget) return [];
  const { usedInputTokens, inputBudgetTokens, compaction } = budget;
  return [
    t.contextUsed(figure(usedInputTokens, speech), figure(inputBudgetTokens, speech)),
    ...(compaction ? [t.summedUp(compaction.messageCount)] : []),
  ];
}

function documents(coverage: readonly AssistantRunAttachmentCoverage[], events: Events, t: ChatWords): string[] {
  const parsed = events.flatMap(({ payload }) => readAssistantRunDocumentParsedPayload(payload)?.sources ?? []);
  const read = coverage.map(({ ordinal, complete, deliveredPages, physicalPages }) => {
    const name = parsed[ordinal]?.fileName ?? t.attachment(ordinal + 1);
    const pages = physicalPages ? t.readPages(deliveredPages, physicalPages) : t.pages(deliveredPages);
    return `${name} · ${complete ? t.readWhole : pages}`;
  });
  return read.length > 0 ? read : parsed.flatMap(({ fileName }) => fileName ?? []);
}

function sources(runId: string, events: Events): FactValue[] {
  const pages = summarizeAssistantRunToolSteps(runId, events).flatMap(({ web, status }) =>
    web && status === 'completed' ? [[web.page?.finalUrl ?? web.url, web.page?.title ?? web.url] as const] : [],
  );
  return [...new Map(pages)].map(([href, text]) => ({ href, text }));
}

function citations(events: Events, t: ChatWords): string[] {
  const counts = events
    .map(({ payload }) => readAssistantRunConclusionVerifiedPayload(payload))
    .findLast(Boolean)?.counts;
  return counts?.citations ? [t.citationsVerified(counts.verified ?? 0, counts.citations)] : [];
}

const ORIGINS = {
  model: 'fromModel',
  tool: 'fromTool',
  deterministic: 'fromTool',
  system_template: 'fromSystem',
  user: 'fromUser',
} as const;

function origins({ contentProvenance }: ChatMessage, { t, language }: Speech): string[] {
  const kinds = new Set(contentProvenance?.segments.map(({ kind }) => t[ORIGINS[kind]]));
  return kinds.size === 0 ? [] : [new Intl.ListFormat(language, { type: 'conjunction' }).format(kinds)];
}

export function messageFacts(
  message: ChatMessage,
  live: LiveRun | undefined,
  speech: Speech,
  nameOf: (modelId: string) => string = id => id,
): Fact[] {
  const { t, language } = speech;
  const run = live?.run ?? message.durableRun;
  const events = run?.events ?? [];
  const runId = run?.runId ?? '';
  const took = run?.createdAt && run.terminalEventAt ? Date.parse(run.terminalEventAt) - Date.parse(run.createdAt) : 0;
  const when = new Date(message.timestamp).toLocaleString(language, { dateStyle: 'medium', timeStyle: 'short' });
  const rows: readonly (readonly [string, readonly FactValue[]])[] = [
    [t.when, message.timestamp > 0 ? [when] : []],
    [t.took, took > 0 ? [duration(took, speech)] : []],
    [t.writtenBy, models(events).map(nameOf)],
    [t.cost, cost(runId, events, speech)],
    [t.context, context(events, speech)],
    [t.documentsRead, documents(live?.turn?.documentCoverage ?? [], events, t)],
    [t.sources, sources(runId, events)],
    [t.citations, citations(events, t)],
    [t.provenance, origins(message, speech)],
  ];
  return rows.flatMap(([label, values]) => (values.length > 0 ? [{ label, values }] : []));
}
