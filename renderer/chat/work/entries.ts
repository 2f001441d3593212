import { readAssistantRunModelStepBlockedPayload } from '../../../core-adapter/conversation-facts/assistantRunModelFacts.ts';
import {
  readAssistantRunBackgroundTaskControlPayload,
  readAssistantRunModelCallRetriedPayload,
} from '../../../core-adapter/conversation-facts/assistantRunProgressReceipts.ts';
import type { AssistantRunTextSegment } from '../../../core-adapter/conversation-facts/assistantRunTextSegments.ts';
import { commentaryCoveredByReply } from '../../../core-adapter/conversation-facts/chatFlowMerge.ts';
import {
  readAssistantRunModelSubstitutedPayload,
  readAssistantRunProgressStalledPayload,
  readAssistantRunRecoveryLinkedPayload,
} from '../../../core-adapter/conversation-facts/progressFacts.ts';
import {
  buildRunTimelineTree,
  foldRunTimeline,
  type RunTimelineStatus,
} from '../../../core-adapter/conversation-facts/runTimeline.ts';
import { readAssistantRunBrowserPlanePayload } from '../../../core-adapter/run-step-facts/browserPlane.ts';
import {
  assistantRunPublicRouteRuleText,
  ROUTE_DECISION_EVENT,
  readAssistantRunPublicRouteRule,
} from '../../../core-adapter/run-step-facts/routeDecisionExtras.ts';
import { summarizeAssistantRunToolSteps } from '../../../core-adapter/run-step-facts/toolActivity.ts';
import type { AssistantRunEvent } from '../../../core-adapter/run-stream/runState.ts';
import { own } from '../../../shared/reading/read.ts';
import { commentariesIn } from '../commentaries.ts';
import type { LiveRun } from '../liveRun.ts';
import { type ChatWords, type Speech, textDetail, type WorkEntry, workEntry } from './lines.ts';
import { routeEntries } from './routeLines.ts';
import { toolLine } from './toolLine.ts';

type Events = readonly AssistantRunEvent[];
/** After everything else that follows the same event. */
const LAST = 1_000;

const TOOL_STATUSES = {
  started: 'running',
  awaiting_confirmation: 'waiting',
  completed: 'done',
  failed: 'failed',
} as const;

function toolEntries(events: Events, runId: string, isOver: boolean, speech: Speech): WorkEntry[] {
  const places = new Map<unknown, number>();
  for (const { seq, payload } of events) {
    const call = own(payload, 'toolCallId');
    if (call !== undefined && !places.has(call)) places.set(call, seq);
  }
  return summarizeAssistantRunToolSteps(runId, events).map(tool => {
    const status: RunTimelineStatus = isOver && !tool.settled ? 'cancelled' : TOOL_STATUSES[tool.status];
    return workEntry({
      key: tool.toolCallId,
      kind: tool.kind === 'command' || tool.kind === 'file' ? tool.kind : 'observe',
      status,
      seq: places.get(tool.toolCallId) ?? null,
      startedAtMs: tool.startedAt,
      endedAtMs: tool.settled ? tool.updatedAt : null,
      view: toolLine(tool, speech),
    });
  });
}

/** Facts that are told in one sentence of Core's. */
const NOTES = [
  readAssistantRunModelSubstitutedPayload,
  readAssistantRunModelStepBlockedPayload,
  readAssistantRunModelCallRetriedPayload,
  readAssistantRunProgressStalledPayload,
  readAssistantRunRecoveryLinkedPayload,
  readAssistantRunBackgroundTaskControlPayload,
];

function noteOf({ type, payload }: AssistantRunEvent, language: Speech['language']): string | null {
  if (type === ROUTE_DECISION_EVENT) {
    return assistantRunPublicRouteRuleText(readAssistantRunPublicRouteRule(own(payload, 'routeRule')), language);
  }
  const plane = readAssistantRunBrowserPlanePayload(payload);
  if (plane) return plane.detail[language];
  for (const read of NOTES) {
    const fact = read(payload);
    if (fact) return fact.localizedDetail?.[language] ?? null;
  }
  return null;
}

function noteEntries(events: Events, { language }: Speech): WorkEntry[] {
  let last: string | null = null;
  return events.flatMap(event => {
    const title = noteOf(event, language);
    // What holds as before is no news.
    if (!title || title === last) return [];
    last = title;
    const view = { type: 'line', icon: 'note', title, details: [] } as const;
    return [workEntry({ key: event.eventId, kind: 'reflection', status: 'done', seq: event.seq, view })];
  });
}

function saidEntries({ run, turn }: LiveRun, reply: string): WorkEntry[] {
  const said = (segmentId: string, afterSeq: number, text: string, isGrowing: boolean) =>
    workEntry({
      key: `said:${segmentId}`,
      kind: 'reflection',
      status: isGrowing ? 'running' : 'done',
      seq: afterSeq,
      segment: LAST,
      view: { type: 'said', text, isGrowing },
    });
  const committed = commentariesIn(run?.events ?? []);
  const known = new Set(committed.map(({ segmentId }) => segmentId));
  return [
    ...committed
      .filter(({ text }) => !commentaryCoveredByReply(text, reply))
      .map(({ segmentId, afterSeq, text }) => said(segmentId, afterSeq, text, false)),
    ...(turn?.drafts ?? [])
      .filter(({ segmentId, text }) => text !== '' && !known.has(segmentId))
      .map(({ segmentId, afterSeq, text }) => said(segmentId, afterSeq, text, true)),
  ];
}

function asideEntries(asides: readonly AssistantRunTextSegment[], isOver: boolean, t: ChatWords): WorkEntry[] {
  return asides.flatMap(({ segmentSeq, kind, afterSeq, startedAt, endedAt, text, summary }) => {
    if (!text && !summary) return [];
    const isGrowing = endedAt === null && !isOver;
    const isThinking = kind === 'thinking';
    const title = isGrowing ? t.thinking : t.thought;
    return [
      workEntry({
        key: `segment:${segmentSeq}`,
        kind: 'reflection',
        status: isGrowing ? 'running' : 'done',
        seq: afterSeq,
        segment: segmentSeq,
        startedAtMs: Date.parse(startedAt),
        endedAtMs: endedAt === null ? null : Date.parse(endedAt),
        view: isThinking
          ? { type: 'line', icon: 'thinking', title, about: summary?.text, details: textDetail(text) }
          : { type: 'said', text: text ?? '', isGrowing },
      }),
    ];
  });
}

/** Everything that the run did beside its reply, in order. `reply` is the finished one: its words are not said twice. */
export function workEntries(live: LiveRun, reply: string, speech: Speech): WorkEntry[] {
  const { run, runId, asides } = live;
  const events = run?.events ?? [];
  const isOver = run !== null && !run.pending;
  const entries = [
    ...toolEntries(events, runId, isOver, speech),
    ...routeEntries(events, speech),
    ...noteEntries(events, speech),
    ...saidEntries(live, reply),
    ...asideEntries(asides, isOver, speech.t),
  ];
  return buildRunTimelineTree(entries).map(({ entry }) => entry);
}

const groupOf = ({ view }: WorkEntry) => (view.type === 'line' ? view.icon : null);

/** Many steps of one kind in a row become one line. Only of a run that is over: nothing folds up while somebody reads it. */
export const foldedWork = (entries: readonly WorkEntry[]) =>
  foldRunTimeline(
    entries.map(entry => ({ entry, children: [] })),
    { minimum: 4, groupOf },
  );
