/** What the window knows of one run: its facts, and what comes live beside them. Each event gives the next state. */

import {
  currentCallReplyText,
  mergeDurableRunRecords,
  mergeRunEventLists,
} from '../../../core-adapter/conversation-facts/messages/chatFlowMerge.ts';
import {
  type AssistantRunTextSegment,
  applyAssistantRunTextSegmentsUpdate,
  assistantRunAnswerText,
  mergeAssistantRunTextSegments,
} from '../../../core-adapter/conversation-facts/progress/assistantRunTextSegments.ts';
import type { AssistantRunEvent } from '../../../core-adapter/fact-forms/observation.ts';
import type { PresentedAssistantRun } from '../../../core-adapter/run-stream/presentMessage.ts';
import type { UiComponentLiveDraft } from '../../../core-adapter/ui-components/componentDrafts.ts';
import { withDifference } from '../../../shared/difference.ts';
import { GrowingList } from '../../../shared/growingList.ts';
import type { EventPayloads, RunProgressPresentation } from '../../../window-contract/eventPayloads.ts';
import { committedCommentaries } from './commentaries.ts';

type Payload<Channel extends keyof EventPayloads> = EventPayloads[Channel];

type Segments = readonly AssistantRunTextSegment[];

export interface LiveRun {
  readonly runId: string;
  /** Null until Core has told of the run as a whole. */
  readonly run: PresentedAssistantRun | null;
  /** Those of the run, which lists them only for who looks at them. */
  readonly events: GrowingList<AssistantRunEvent>;
  /** It ran while this window was looking. */
  readonly wasSeen: boolean;
  readonly segments: Segments;
  /** Those that are not the reply: thoughts, and notes on the way. */
  readonly asides: Segments;
  readonly turn: Omit<Payload<'chat:turnLive'>, 'sessionId' | 'runId'> | null;
  readonly steps: Payload<'chat:stepProgress'>['steps'];
  /** The components of the reply that are still being written. */
  readonly drafts: readonly UiComponentLiveDraft[];
  readonly statusLine: Payload<'chat:statusLine'>['statusLine'] | null;
  readonly progress: RunProgressPresentation | null;
  /** Set while the line to it is away. */
  readonly outage: Pick<Payload<'chat:error'>, 'code' | 'lost' | 'error'> | null;
}

export const newLiveRun = (runId: string): LiveRun => ({
  runId,
  run: null,
  events: new GrowingList(),
  wasSeen: false,
  segments: [],
  asides: [],
  turn: null,
  steps: [],
  drafts: [],
  statusLine: null,
  progress: null,
  outage: null,
});

export const isRunning = ({ run }: Pick<LiveRun, 'run'>): boolean => run?.pending === true;

function withSegments(held: LiveRun, segments: Segments): LiveRun {
  const asides = segments.filter(({ kind }) => kind !== 'answer');
  const isSame = asides.length === held.asides.length && asides.every((one, at) => one === held.asides[at]);
  return { ...held, segments, asides: isSame ? held.asides : asides };
}

/** The window is told of new events alone. They stand behind the others, but for those that fill a gap. */
function withEvents(held: GrowingList<AssistantRunEvent>, told: readonly AssistantRunEvent[]) {
  const isInOrder = told.every(({ seq }, at) => seq > ((at > 0 ? told[at - 1] : held.at(-1))?.seq ?? 0));
  if (!isInOrder) return new GrowingList(mergeRunEventLists(held.toArray(), told) as unknown as AssistantRunEvent[]);
  return told.reduce((events, event) => events.with(event), held);
}

/** Events are merged apart: lists of thousands, gone through with each new event, would block the page. */
function mergedRun(held: PresentedAssistantRun | null, told: PresentedAssistantRun, events: LiveRun['events']) {
  const { events: _, ...facts } = told;
  // The copy leaves out the events, too, since they are defined and not enumerated.
  const merged = mergeDurableRunRecords(held && { ...held }, facts) as PresentedAssistantRun;
  let listed: readonly AssistantRunEvent[] | undefined;
  return Object.defineProperty(merged, 'events', { get: () => (listed ??= events.toArray()) });
}

/** It has delivered its reply, and its subtasks still run. */
export const goesOnBehind = ({ statusLine }: Pick<LiveRun, 'statusLine'>): boolean =>
  statusLine?.state === 'delivered_background';

/** With the line that Core gave when it was asked for it: no frame brings the one of before this page. */
export function withReadStatusLine(held: LiveRun, statusLine: NonNullable<LiveRun['statusLine']>): LiveRun {
  if ((held.statusLine?.rev ?? 0) > (statusLine.rev ?? 0)) return held;
  return { ...held, statusLine: isRunning(held) || goesOnBehind({ statusLine }) ? statusLine : null };
}

type Folds = { readonly [Channel in keyof EventPayloads]?: (held: LiveRun, payload: Payload<Channel>) => LiveRun };

const folds = {
  'runtime:run'(held, { run: told }) {
    const events = withEvents(held.events, told.events);
    const run = mergedRun(held.run, told, events);
    // A run that is told again after it was lost is followed again.
    if (run.pending) return { ...held, run, events, wasSeen: true, outage: held.outage?.lost ? null : held.outage };
    const turn = held.turn && { ...held.turn, drafts: [], waitingUser: null };
    const statusLine = goesOnBehind(held) ? held.statusLine : null;
    return { ...held, run, events, turn, steps: [], statusLine, progress: null, outage: null };
  },
  'chat:textSegments'(held, update) {
    const segments = applyAssistantRunTextSegmentsUpdate(held.segments, update);
    // What it did before it wrote is over.
    return segments === held.segments ? held : { ...withSegments(held, segments), progress: null };
  },
  'chat:turnLive'(held, { sessionId: _, runId: __, ...update }) {
    return { ...held, turn: { ...held.turn, ...update } };
  },
  'chat:stepProgress': (held, { steps }) => ({ ...held, steps }),
  'chat:uiComponentLive': (held, { drafts }) => ({
    ...held,
    drafts: withDifference(held.drafts, drafts) as LiveRun['drafts'],
  }),
  'chat:statusLine': (held, { statusLine }) => ({ ...held, statusLine }),
  'chat:stream': (held, { progress }) => ({ ...held, progress }),
  'chat:error'(held, { code, reconnecting, lost, error }) {
    if (!reconnecting && !lost) return held.outage ? { ...held, outage: null } : held;
    return { ...held, outage: { code, ...(lost && { lost }), ...(error && { error }) } };
  },
} satisfies Folds;

export type RunChannel = keyof typeof folds;
export const RUN_CHANNELS = Object.keys(folds) as RunChannel[];

export const foldRunEvent = <Channel extends RunChannel>(
  held: LiveRun,
  channel: Channel,
  payload: Payload<Channel>,
): LiveRun => (folds[channel] as (held: LiveRun, payload: Payload<Channel>) => LiveRun)(held, payload);

/** With the text that Core kept of the run. */
export function withReadSegments(held: LiveRun, read: readonly AssistantRunTextSegment[]): LiveRun {
  const segments = mergeAssistantRunTextSegments(held.segments, read);
  return segments.length === 0 ? held : withSegments(held, segments);
}

/** Where the reply begins, and the length of the text for which that was looked up. */
const cuts = new WeakMap<object, { at: number; of: number }>();

/**
 * The reply as far as it has come. What the assistant said before it used its tools streams like a reply, and stands
 * among the steps once it is committed.
 */
export function liveReply(held: LiveRun): string {
  const text = assistantRunAnswerText(held.segments);
  const commentaries = committedCommentaries(held.events);
  if (commentaries.length === 0) return text;
  const known = cuts.get(held.events);
  // The text only grows, so the place is looked up again only now and then.
  if (known && text.length >= known.of && text.length < known.of * 1.1) return text.slice(known.at).trimStart();
  const reply = currentCallReplyText(text, commentaries);
  if (reply !== '') cuts.set(held.events, { at: text.length - reply.length, of: text.length });
  return reply;
}
