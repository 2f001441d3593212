/** What is known of how a reply came to be: rows for its details. */
import { readAssistantRunStepModelUsedPayload } from '../../../core-adapter/conversation-facts/context/assistantRunModelFacts.ts';
import {
  readAssistantRunConclusionVerifiedPayload,
  readAssistantRunDocumentParsedPayload,
} from '../../../core-adapter/conversation-facts/context/assistantRunSourceFacts.ts';
import type { AssistantRunAttachmentCoverage } from '../../../core-adapter/conversation-facts/context/documentCoverage.ts';
import type { AssistantRunEvent } from '../../../core-adapter/fact-forms/observation.ts';
import {
  isAssistantRunRouteDecidedByRules,
  ROUTE_DECISION_EVENT,
} from '../../../core-adapter/run-step-facts/routeDecisionExtras.ts';
import { own } from '../../../shared/reading/read.ts';
import type { ChatMessage } from '../state/chatState.ts';
import { duration } from '../state/figures.ts';
import { type ChatWords, type Speech, siteOf, type WorkEntry } from '../state/lines.ts';
import type { LiveRun } from '../state/liveRun.ts';
import { stepCounts } from '../work/stepsText.ts';
import { drawnOnRow, rememberedRow } from './memories.ts';
import { provenanceOf, unregisteredIn } from './provenance.ts';
import { sourcesOf } from './sources.ts';
import { browserRow, contextRow, costRow } from './usage.ts';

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
  const decision = events.findLast(({ type }) => type === ROUTE_DECISION_EVENT)?.payload ?? {};
  // Rules decide, and write nothing.
  const model = isAssistantRunRouteDecidedByRules(decision) ? null : own(decision, 'model');
  return typeof model === 'string' ? [model] : [];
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

const sources = (runId: string, events: Events): FactValue[] =>
  sourcesOf(runId, events).flatMap(({ href, title, quote }) => [
    { href, text: title ?? siteOf(href) },
    ...(quote ? [`“${quote}”`] : []),
  ]);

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

/** A text of which nobody said where it comes from is marked as such, and so is a part of one. */
function origins(message: ChatMessage, events: Events, { t, language }: Speech): string[] {
  const { content = '' } = message;
  if (content.trim() === '') return [];
  const provenance = provenanceOf(message, events);
  if (!provenance) return [t.unregistered];
  const kinds = new Set(provenance.segments.map(({ kind }) => t[ORIGINS[kind]]));
  const isPart = unregisteredIn(content, provenance).length > 0;
  return [new Intl.ListFormat(language, { type: 'conjunction' }).format(kinds), ...(isPart ? [t.unregistered] : [])];
}

export function messageFacts(
  message: ChatMessage,
  live: LiveRun | undefined,
  speech: Speech,
  nameOf: (modelId: string) => string = id => id,
  steps: readonly WorkEntry[] = [],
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
    [t.steps, stepCounts(steps, t)],
    [t.writtenBy, models(events).map(nameOf)],
    [t.inBrowser, browserRow(runId, events, speech, nameOf)],
    [t.cost, costRow(runId, events, speech)],
    [t.context, contextRow(runId, events, speech)],
    [t.drawnOn, drawnOnRow(runId, events, speech)],
    [t.memory, rememberedRow(runId, events, speech)],
    [t.documentsRead, documents(live?.turn?.documentCoverage ?? [], events, t)],
    [t.sources, sources(runId, events)],
    [t.citations, citations(events, t)],
    [t.provenance, origins(message, events, speech)],
  ];
  return rows.flatMap(([label, values]) => (values.length > 0 ? [{ label, values }] : []));
}
