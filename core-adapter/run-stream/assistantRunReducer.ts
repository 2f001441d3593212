/** The one way into the state of a conversation's runs. It throws for what the state cannot take in, and changes nothing then. */
import { sameJson } from '../../shared/json.ts';
import {
  mergeAssistantArtifactBffSnapshot,
  mergeAssistantArtifactConversion,
  mergeAssistantArtifactPreviewDescriptor,
  mergeAssistantArtifactRepairReceipt,
  mergeAssistantIWorkNativeDocument,
} from '../artifacts/runArtifacts.ts';
import type { AssistantRunTextSegment } from '../conversation-facts/progress/assistantRunTextSegments.ts';
import type { AssistantRunEvent } from '../fact-forms/observation.ts';
import { withKeptValues } from '../fact-forms/stateMaps.ts';
import { applyHistoryResponse, applyHydrateResponse } from './conversationPages.ts';
import { applyDurableEvent, withArtifacts } from './durableEvents.ts';
import { applyReadTextSegments, applyStreamStart } from './liveFolds.ts';
import { foldLiveFrame, type LiveFrame } from './liveFrames.ts';
import { pruneLivePreviews } from './livePrunes.ts';
import { applyEventsPage, applyRunResponse, type RunResponse } from './runAnswers.ts';
import type { AssistantRunRecord, AssistantRunState } from './state/runState.ts';
import { settledFactsOf } from './state/settledFacts.ts';
import { pruneWaitingUser } from './state/waitingState.ts';

export { applyDurableEvent } from './durableEvents.ts';
export { applySnapshot } from './state/runSnapshots.ts';

/** What a run's stream brings: an event that Core keeps, or a frame that it does not. */
export type RunStreamFrame = { kind: 'event'; event: AssistantRunEvent } | { kind: 'live'; live: LiveFrame };

export type AssistantRunAction =
  | ({ type: 'runResponse' } & RunResponse)
  | { type: 'eventsPage' | 'hydrateResponse' | 'historyResponse'; body: unknown }
  | { type: 'artifactSnapshotResponse'; artifactId: string; artifactVersionId: string; body: unknown }
  /** What the BFF answers about a version, beside the version itself. */
  | ({ body: unknown; artifactId: string; artifactVersionId: string } & (
      | { type: 'artifactPreviewResponse' | 'artifactRepairResponse' | 'artifactIWorkNativeResponse' }
      | { type: 'artifactConversionResponse'; conversionId?: string }
    ))
  /** A line to a run's stream is open. `mode` is how it brings the reply's text. */
  | { type: 'streamStart'; runId: string; mode: string }
  | { type: 'streamFrame'; frame: RunStreamFrame }
  /** Segments that Core read out: a stream never repeats the text from before it began. */
  | { type: 'textSegments'; runId: string; segments: readonly AssistantRunTextSegment[] };

export function reduceAssistantRunStateOnce(state: AssistantRunState, action: AssistantRunAction): AssistantRunState {
  switch (action.type) {
    case 'runResponse':
      return applyRunResponse(state, action);
    case 'eventsPage':
      return applyEventsPage(state, action.body);
    case 'hydrateResponse':
      return applyHydrateResponse(state, action.body);
    case 'historyResponse':
      return applyHistoryResponse(state, action.body);
    case 'artifactSnapshotResponse':
      return withArtifacts(state, held => mergeAssistantArtifactBffSnapshot(held, action.body));
    case 'artifactPreviewResponse':
      return withArtifacts(state, held => mergeAssistantArtifactPreviewDescriptor(held, action.body, action));
    case 'artifactConversionResponse':
      return withArtifacts(state, held => mergeAssistantArtifactConversion(held, action.body, action));
    case 'artifactIWorkNativeResponse':
      return withArtifacts(state, held => mergeAssistantIWorkNativeDocument(held, action.body, action));
    case 'artifactRepairResponse':
      return withArtifacts(state, held => mergeAssistantArtifactRepairReceipt(held, action.body, action));
    case 'streamStart':
      return applyStreamStart(state, action.runId, action.mode);
    case 'streamFrame': {
      const { frame } = action;
      return frame.kind === 'event' ? applyDurableEvent(state, frame.event) : foldLiveFrame(state, frame.live);
    }
    case 'textSegments':
      return applyReadTextSegments(state, action);
  }
}

/** Whether a reply that was followed live has been committed, or will never be. */
function isReplyOver({ messages }: AssistantRunState, run: AssistantRunRecord): boolean {
  if (settledFactsOf(run.events).replied) return true;
  // A run can be known to have ended before its last events are here.
  const isWhole = run.replayNeededAfterSeq === null || messages.some(one => one.messageId === run.assistantMessageId);
  return !run.pending && isWhole;
}

function pruneReplyText(state: AssistantRunState): AssistantRunState {
  const { ephemeralDeltasByMessageId: held } = state;
  if (held.size === 0) return state;
  const over = new Set<string>();
  for (const run of state.runs.values()) {
    if (held.has(run.assistantMessageId) && isReplyOver(state, run)) over.add(run.assistantMessageId);
  }
  const kept = withKeptValues(held, (text, messageId) => (over.has(messageId) ? undefined : text));
  return kept === held ? state : { ...state, ephemeralDeltasByMessageId: kept };
}

function withPendingRuns(state: AssistantRunState): AssistantRunState {
  const pendingRunIds = [...state.runs.values()].filter(run => run.pending).map(run => run.runId);
  return sameJson(pendingRunIds, state.pendingRunIds) ? state : { ...state, pendingRunIds };
}

/** The state after an action; the very same state when the action changes nothing. */
export function reduceAssistantRunState(state: AssistantRunState, action: AssistantRunAction): AssistantRunState {
  const next = pruneLivePreviews(state, reduceAssistantRunStateOnce(state, action));
  return next.runs === state.runs ? next : withPendingRuns(pruneReplyText(pruneWaitingUser(next)));
}
