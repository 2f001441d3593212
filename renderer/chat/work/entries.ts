import { commentaryCoveredByReply } from '../../../core-adapter/conversation-facts/messages/chatFlowMerge.ts';
import type { AssistantRunTextSegment } from '../../../core-adapter/conversation-facts/progress/assistantRunTextSegments.ts';
import {
  buildRunTimelineTree,
  type RunTimelineStatus,
} from '../../../core-adapter/conversation-facts/timeline/runTimeline.ts';
import type { AssistantRunEvent } from '../../../core-adapter/fact-forms/observation.ts';
import type { AssistantRunBrowserActionFact } from '../../../core-adapter/run-step-facts/browser/browserFacts.ts';
import type { AssistantRunKernelReadPlane } from '../../../core-adapter/run-step-facts/kernel/kernelReadPlane.ts';
import {
  type AssistantRunToolActivity,
  summarizeAssistantRunToolSteps,
} from '../../../core-adapter/run-step-facts/toolActivity.ts';
import { own } from '../../../shared/reading/read.ts';
import type { ChatMessage } from '../state/chatState.ts';
import { commentariesIn } from '../state/commentaries.ts';
import { type ChatWords, type Speech, textDetail, type WorkEntry, workEntry } from '../state/lines.ts';
import type { LiveRun } from '../state/liveRun.ts';
import { chatToolEntries } from './chatToolLines.ts';
import { kernelEntries } from './kernelLines.ts';
import { noteEntries } from './noteLines.ts';
import { researchEntries } from './researchLines.ts';
import { routeEntries } from './routeLines.ts';
import { taskEntries, underTheirSteps } from './taskLines.ts';
import { toolLine } from './toolLine.ts';

/** An answer without a step has so many events, and one that fails lacks that of its text. */
const PLAIN_EVENTS = 6;
/** On these ways Core writes an answer or a page, and does nothing beside it that its events don't tell. */
const PLAIN_ROUTES: ReadonlySet<unknown> = new Set([undefined, 'chat_answer', 'artifact_create', 'artifact_edit']);

type Earlier = Pick<ChatMessage, 'durableRun' | 'assistantArtifact' | 'uiComponentFacts'>;
/** Whether a run of earlier days may have done more than answer; its events are read only when somebody asks. */
export function mayHaveWork({ durableRun: run, assistantArtifact: result, uiComponentFacts = [] }: Earlier): boolean {
  if (!run) return false;
  const plain = run.status === 'succeeded' ? PLAIN_EVENTS : PLAIN_EVENTS - 1;
  // Each file of a result has an event, and so have the list of them and its version.
  const brought = (result ? result.fileCount + 2 : 0) + uiComponentFacts.length;
  return !PLAIN_ROUTES.has(run.route) || run.lastSnapshotSeq > plain + brought;
}

type Events = readonly AssistantRunEvent[];
/** After everything else that follows the same event. */
const LAST = 1_000;

const TOOL_STATUSES = {
  started: 'running',
  awaiting_confirmation: 'waiting',
  completed: 'done',
  failed: 'failed',
} as const;

/** What the assistant did not do in its browser, although its call came to an end. */
const BROWSER_STATUSES: Partial<Record<AssistantRunBrowserActionFact['outcome'], RunTimelineStatus>> = {
  refused: 'failed',
  failed: 'failed',
  unavailable: 'failed',
  declined: 'cancelled',
  sensitive_field: 'cancelled',
  user_takeover: 'cancelled',
};
const LEFT_TO_PERSON: readonly unknown[] = ['sensitive_field', 'user_takeover'];

/** `isNewest` while the run goes on and has called nothing since. */
function statusOf(tool: AssistantRunToolActivity, isOver: boolean, isNewest: boolean): RunTimelineStatus {
  const { status, settled, command, previewProbe, browserAction } = tool;
  if (!settled) return isOver ? 'cancelled' : TOOL_STATUSES[status];
  // The tool did its part, and the tests that it ran failed all the same, or the preview that it looked at.
  if (command?.exitCode || command?.timedOut || previewProbe?.ok === false) return 'failed';
  if (isNewest && LEFT_TO_PERSON.includes(browserAction?.outcome)) return 'waiting';
  return (browserAction && BROWSER_STATUSES[browserAction.outcome]) ?? TOOL_STATUSES[status];
}

function toolEntries(events: Events, runId: string, isOver: boolean, speech: Speech): WorkEntry[] {
  const places = new Map<unknown, number>();
  for (const { seq, payload } of events) {
    const call = own(payload, 'toolCallId');
    if (call !== undefined && !places.has(call)) places.set(call, seq);
  }
  let lastPage: string | null = null;
  return summarizeAssistantRunToolSteps(runId, events).map((tool, at, all) => {
    const view = toolLine(tool, speech, { lastPage, isOver });
    lastPage = tool.browserAction?.url ?? lastPage;
    return workEntry({
      key: tool.toolCallId,
      kind: tool.kind === 'command' || tool.kind === 'file' ? tool.kind : 'observe',
      status: statusOf(tool, isOver, !isOver && at === all.length - 1),
      seq: places.get(tool.toolCallId) ?? null,
      startedAtMs: tool.startedAt,
      endedAtMs: tool.settled ? tool.updatedAt : null,
      view,
    });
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
          : { type: 'said', text: text ?? '', isGrowing: endedAt === null },
      }),
    ];
  });
}

/** Of thoughts that Core no longer has, it keeps what they were about. */
function keptThoughts({ run, asides }: LiveRun, t: ChatWords): WorkEntry[] {
  if (!run || run.pending || asides.some(({ kind }) => kind === 'thinking')) return [];
  return (run.thinkingSummaries ?? []).map(({ blockIndex, text }) =>
    workEntry({
      key: `thought:${blockIndex}`,
      kind: 'reflection',
      status: 'done',
      seq: 0,
      segment: blockIndex,
      view: { type: 'line', icon: 'thinking', title: t.thought, about: text, details: textDetail(text) },
    }),
  );
}

/** Everything that the run did beside its reply, in order. `reply` is the finished one: its words are not said twice. */
export function workEntries(
  live: LiveRun,
  reply: string,
  speech: Speech,
  kernel: AssistantRunKernelReadPlane | null = null,
): readonly WorkEntry[] {
  const { run, runId, asides } = live;
  const events = run?.events ?? [];
  const isOver = run !== null && !run.pending;
  const entries = [
    ...toolEntries(events, runId, isOver, speech),
    ...chatToolEntries(events, isOver, speech),
    ...researchEntries(runId, events, isOver, speech),
    ...taskEntries(runId, events, isOver, speech),
    ...kernelEntries(kernel, reply, speech),
    ...routeEntries(events, isOver, speech),
    ...noteEntries(events, speech),
    ...saidEntries(live, reply),
    ...asideEntries(asides, isOver, speech.t),
    ...keptThoughts(live, speech.t),
  ];
  return underTheirSteps(buildRunTimelineTree(entries).map(({ entry }) => entry));
}
