/**
 * Folds the live frames of a run into its state. They are previews: only a run that still goes on takes them, and what
 * Core has committed since wins over them.
 */
import {
  type AssistantRunCommentaryDeltaFrame,
  applyAssistantRunCommentaryDelta,
} from '../conversation-facts/progress/assistantRunCommentary.ts';
import {
  ASSISTANT_RUN_ACTIVITY_CLOCK_KEYS,
  type AssistantRunActivityClocks,
  type AssistantRunActivityFrame,
} from '../conversation-facts/progress/assistantRunDelivery.ts';
import {
  type AssistantRunTextSegment,
  type AssistantRunTextSegmentFrame,
  assistantRunAnswerText,
  continueAssistantRunTextSegments,
  mergeAssistantRunTextSegments,
} from '../conversation-facts/progress/assistantRunTextSegments.ts';
import { withEntry, withNewestEntry } from '../fact-forms/stateMaps.ts';
import type { AssistantRunBrowserCursorFrame } from '../run-step-facts/browser/browserFacts.ts';
import {
  applyUiComponentDeltaFrame,
  applyUiComponentDowngradingFrame,
  applyUiComponentOpenFrame,
  applyUiWidgetChunkFrame,
  type UiComponentLiveDraft,
} from '../ui-components/componentDrafts.ts';
import {
  ASSISTANT_RUN_UI_COMPONENT_DOWNGRADING_FRAME_TYPE,
  ASSISTANT_RUN_UI_COMPONENT_OPEN_FRAME_TYPE,
  ASSISTANT_RUN_UI_WIDGET_CHUNK_FRAME_TYPE,
  type UiComponentDeltaFrame,
  type UiComponentDowngradingFrame,
  type UiComponentOpenFrame,
  type UiWidgetChunkFrame,
} from '../ui-components/componentFrames.ts';
import { type AssistantRunDraftDeltaFrame, applyAssistantRunDraftDeltaFrame } from './frames/assistantRunDraftDelta.ts';
import {
  type AssistantRunReplySegment,
  type AssistantRunReplySegmentFrame,
  applyAssistantRunReplySegmentFrame,
} from './frames/assistantRunReplySegments.ts';
import {
  type AssistantRunDeltaFrame,
  applyAssistantRunDeltaAfterSegments,
  type LiveTextStream,
} from './frames/assistantRunTextDelta.ts';
import { type AssistantRunStepProgressFrame, applyAssistantRunStepProgressFrame } from './frames/stepProgress.ts';
import { type AssistantRunRecord, type AssistantRunState, runEnded } from './state/runState.ts';
import { settledFactsOf } from './state/settledFacts.ts';

export { applyAssistantRunDeltaAfterSegments };

/** The run while it takes live frames. */
const liveRun = (state: AssistantRunState, runId: string): AssistantRunRecord | null =>
  runEnded(state, runId) ? null : state.runs.get(runId)!;

/** The run while this message of its is being written. */
function writingRun(state: AssistantRunState, runId: string, messageId: string): AssistantRunRecord | null {
  const run = liveRun(state, runId);
  return run && run.assistantMessageId === messageId && !settledFactsOf(run.events).replied ? run : null;
}

const NO_SEGMENTS: readonly AssistantRunTextSegment[] = [];
const NEW_STREAM: LiveTextStream = { mode: 'text-v1', deltaBase: null, deltaChars: 0 };

/** Whether the piece goes on where the text of these segments ends. */
function goesOn(segments: readonly AssistantRunTextSegment[], piece: AssistantRunTextSegmentFrame): boolean {
  const last = segments.at(-1);
  if (last?.segmentSeq !== piece.segmentSeq) return !last || last.segmentSeq < piece.segmentSeq;
  return last.kind === piece.kind && last.text?.length === piece.offset;
}

export function applyTextSegmentFrame(
  state: AssistantRunState,
  frame: AssistantRunTextSegmentFrame,
): AssistantRunState {
  const { runId, messageId, kind, delta } = frame;
  if (!writingRun(state, runId, messageId)) return state;
  const held = state.textSegmentsByRunId?.get(runId) ?? NO_SEGMENTS;
  const segments = continueAssistantRunTextSegments(held, frame);
  if (segments === held) return state;

  const { ephemeralDeltasByMessageId: replies } = state;
  const stream = state.liveTextStreamByRunId?.get(runId) ?? NEW_STREAM;
  const { isOfSegments: wasOfSegments = false } = stream;
  const grows = wasOfSegments && goesOn(held, frame);
  const isOfSegments = kind === 'answer' || grows;
  const next = { ...state, textSegmentsByRunId: withEntry(state.textSegmentsByRunId, runId, segments) };
  if (kind === 'answer') {
    // A reply comes in thousands of pieces, and may have hundreds of segments.
    const reply = grows ? (replies.get(messageId) ?? '') + delta : assistantRunAnswerText(segments);
    next.ephemeralDeltasByMessageId = withEntry(replies, messageId, reply);
  }
  if (isOfSegments === wasOfSegments) return next;
  const liveTextStreamByRunId = withEntry(state.liveTextStreamByRunId, runId, { ...stream, isOfSegments });
  return { ...next, liveTextStreamByRunId };
}

const sameSegment = (left: AssistantRunTextSegment, right: AssistantRunTextSegment | undefined) =>
  right !== undefined &&
  left.text === right.text &&
  left.kind === right.kind &&
  left.afterSeq === right.afterSeq &&
  left.endedAt === right.endedAt;

/** Takes the segments that Core read out for a run: a stream never repeats what was said before it began. */
export function applyReadTextSegments(
  state: AssistantRunState,
  { runId, segments: read }: { runId: string; segments: readonly AssistantRunTextSegment[] },
): AssistantRunState {
  const messageId = state.runs.get(runId)?.assistantMessageId;
  const run = messageId ? writingRun(state, runId, messageId) : null;
  const held = state.textSegmentsByRunId?.get(runId) ?? NO_SEGMENTS;
  const merged = mergeAssistantRunTextSegments(held, read);
  const isKnown = merged.length === held.length && merged.every((segment, at) => sameSegment(segment, held[at]));
  if (!run || isKnown) return state;
  const reply = assistantRunAnswerText(merged);
  return {
    ...state,
    textSegmentsByRunId: withEntry(state.textSegmentsByRunId, runId, merged),
    ephemeralDeltasByMessageId: withEntry(state.ephemeralDeltasByMessageId, run.assistantMessageId, reply),
  };
}

export function applyTextDeltaFrame(state: AssistantRunState, frame: AssistantRunDeltaFrame): AssistantRunState {
  const { runId, messageId, delta } = frame;
  // An empty piece does not tell whether this connection begins anew, and the next one does.
  if (delta === '' || !writingRun(state, runId, messageId)) return state;
  const held = state.ephemeralDeltasByMessageId.get(messageId) ?? '';
  const heldStream = state.liveTextStreamByRunId?.get(runId) ?? NEW_STREAM;
  const { text, stream } = applyAssistantRunDeltaAfterSegments(held, delta, heldStream);
  return {
    ...state,
    liveTextStreamByRunId: withEntry(state.liveTextStreamByRunId, runId, stream),
    ephemeralDeltasByMessageId:
      text.length === held.length
        ? state.ephemeralDeltasByMessageId
        : withEntry(state.ephemeralDeltasByMessageId, messageId, text),
  };
}

/** A new connection counts its plain text from its own beginning, and marks the reply anew. */
export function applyStreamStart(state: AssistantRunState, runId: string, mode: string): AssistantRunState {
  if (runEnded(state, runId)) return state;
  const { replySegmentsByRunId } = state;
  return {
    ...state,
    liveTextStreamByRunId: withEntry(state.liveTextStreamByRunId, runId, { ...NEW_STREAM, mode }),
    ...(replySegmentsByRunId?.get(runId)?.length && {
      replySegmentsByRunId: withEntry(replySegmentsByRunId, runId, []),
    }),
  };
}

const NO_MARKS: readonly AssistantRunReplySegment[] = [];

export function applyReplySegmentFrame(
  state: AssistantRunState,
  frame: AssistantRunReplySegmentFrame,
): AssistantRunState {
  const { runId, messageId } = frame;
  if (!writingRun(state, runId, messageId)) return state;
  const held = state.replySegmentsByRunId?.get(runId) ?? NO_MARKS;
  const segments = applyAssistantRunReplySegmentFrame(held, frame);
  return segments === held
    ? state
    : { ...state, replySegmentsByRunId: withEntry(state.replySegmentsByRunId, runId, segments) };
}

export function applyStepProgressFrame(
  state: AssistantRunState,
  frame: AssistantRunStepProgressFrame,
): AssistantRunState {
  const { runId, stepId } = frame;
  if (!liveRun(state, runId)) return state;
  const steps = state.stepProgressByRunId?.get(runId);
  const held = steps?.get(stepId);
  const step = applyAssistantRunStepProgressFrame(held, frame);
  if (step === held) return state;
  const next = withNewestEntry(steps, stepId, step);
  return { ...state, stepProgressByRunId: withEntry(state.stepProgressByRunId, runId, next) };
}

export function applyCommentaryDeltaFrame(
  state: AssistantRunState,
  frame: AssistantRunCommentaryDeltaFrame,
): AssistantRunState {
  const { runId, segmentId } = frame;
  const run = liveRun(state, runId);
  if (!run || settledFactsOf(run.events).commentaries.has(segmentId)) return state;
  const drafts = state.commentaryDraftsByRunId?.get(runId);
  const held = drafts?.get(segmentId);
  const draft = applyAssistantRunCommentaryDelta(held, frame);
  if (draft === held) return state;
  const next = withNewestEntry(drafts, segmentId, draft);
  return { ...state, commentaryDraftsByRunId: withEntry(state.commentaryDraftsByRunId, runId, next) };
}

export function applyDraftDeltaFrame(state: AssistantRunState, frame: AssistantRunDraftDeltaFrame): AssistantRunState {
  const { runId } = frame;
  const run = liveRun(state, runId);
  if (!run || settledFactsOf(run.events).published) return state;
  const held = state.webpageDraftLiveByRunId?.get(runId);
  const live = applyAssistantRunDraftDeltaFrame(held, frame);
  return live === held
    ? state
    : { ...state, webpageDraftLiveByRunId: withEntry(state.webpageDraftLiveByRunId, runId, live) };
}

export function applyBrowserCursorFrame(
  state: AssistantRunState,
  frame: AssistantRunBrowserCursorFrame,
): AssistantRunState {
  const { runId, seq } = frame;
  const held = state.browserCursorByRunId?.get(runId);
  if (runEnded(state, runId) || (held && held.seq > seq)) return state;
  if (held?.at === frame.at && JSON.stringify(held) === JSON.stringify(frame)) return state;
  return { ...state, browserCursorByRunId: withEntry(state.browserCursorByRunId, runId, frame) };
}

/** The run's clocks. The same ones again are no news. */
export function withRunActivity(
  state: AssistantRunState,
  runId: string,
  activity: AssistantRunActivityClocks,
): AssistantRunState {
  const held = state.activityByRunId?.get(runId);
  if (held && ASSISTANT_RUN_ACTIVITY_CLOCK_KEYS.every(key => held[key] === activity[key])) return state;
  return { ...state, activityByRunId: withEntry(state.activityByRunId, runId, activity) };
}

export const applyActivityFrame = (
  state: AssistantRunState,
  { runId, activity }: AssistantRunActivityFrame,
): AssistantRunState => (liveRun(state, runId) ? withRunActivity(state, runId, activity) : state);

export type UiComponentFrame =
  UiComponentOpenFrame | UiComponentDeltaFrame | UiComponentDowngradingFrame | UiWidgetChunkFrame;

function applyToDraft(held: UiComponentLiveDraft | undefined, frame: UiComponentFrame) {
  if (frame.type === ASSISTANT_RUN_UI_COMPONENT_OPEN_FRAME_TYPE) return applyUiComponentOpenFrame(held, frame);
  if (frame.type === ASSISTANT_RUN_UI_COMPONENT_DOWNGRADING_FRAME_TYPE) {
    return applyUiComponentDowngradingFrame(held, frame);
  }
  if (frame.type === ASSISTANT_RUN_UI_WIDGET_CHUNK_FRAME_TYPE) return applyUiWidgetChunkFrame(held, frame);
  return applyUiComponentDeltaFrame(held, frame);
}

const NO_DRAFTS: ReadonlyMap<string, UiComponentLiveDraft> = new Map();

export function applyUiComponentFrame(state: AssistantRunState, frame: UiComponentFrame): AssistantRunState {
  const { runId, componentId, attemptGeneration } = frame;
  const run = liveRun(state, runId);
  const isForeign =
    frame.type === ASSISTANT_RUN_UI_COMPONENT_OPEN_FRAME_TYPE && run?.assistantMessageId !== frame.messageId;
  if (!run || isForeign || settledFactsOf(run.events).components.has(componentId)) return state;

  const drafts = state.uiComponentDraftsByRunId?.get(runId) ?? NO_DRAFTS;
  // All drafts of a run are of one attempt: a newer one begins without those of the attempt before.
  const [first] = drafts.values();
  if (first && first.attemptGeneration > attemptGeneration) return state;
  const kept = first && first.attemptGeneration < attemptGeneration ? NO_DRAFTS : drafts;
  const held = kept.get(componentId);
  const draft = applyToDraft(held, frame);
  if (draft === held && kept === drafts) return state;
  const next = draft ? withNewestEntry(kept, componentId, draft) : kept;
  return { ...state, uiComponentDraftsByRunId: withEntry(state.uiComponentDraftsByRunId, runId, next) };
}
