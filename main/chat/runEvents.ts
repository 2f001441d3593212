/** Hands what a run's stream brings to the window, each thing on its channel. */

import { isAssistantRunTerminalEventType } from '../../core-adapter/fact-forms/assistantRunStatus.ts';
import type { AssistantRunEvent } from '../../core-adapter/fact-forms/observation.ts';
import type { RunStreamFrame } from '../../core-adapter/run-stream/assistantRunReducer.ts';
import type { LiveFrame } from '../../core-adapter/run-stream/liveFrames.ts';
import { presentAssistantRunMessage } from '../../core-adapter/run-stream/presentMessage.ts';
import { PROGRESS_STEP_EVENT } from '../../core-contracts/assistant-run/envelope.ts';
import { ASSISTANT_RUN_TERMINAL_EVENTS } from '../../core-contracts/assistant-run/values.ts';
import { RUN_FRAME_TYPES } from '../../core-contracts/run-stream/frameTypes.ts';
import type { Log } from '../../shared/log.ts';
import type { HeldConversation } from './heldConversations.ts';
import { desktopRunProgressPresentation } from './runProgress.ts';
import { windowMessage } from './windowMessages.ts';

const types = RUN_FRAME_TYPES;
/** They change only the live side, which the window hears of by itself. */
const WITHOUT_PROJECTION: ReadonlySet<string> = new Set([
  types.delta,
  types.textSegment,
  types.stepProgress,
  types.commentaryDelta,
  types.activity,
  types.backgroundTaskChanged,
  types.uiComponentOpen,
  types.uiComponentDelta,
  types.uiComponentDowngrading,
  types.browserCursor,
  types.statusLine,
  types.liveProgress,
  types.draftDelta,
  types.webpageDraftDelta,
  types.webpageDraftProgress,
]);
/** Whether the window gets the run anew after this; a step without a frame is a durable one. */
export const changesProjection = (frame: RunStreamFrame | undefined): boolean =>
  frame?.kind !== 'live' || !WITHOUT_PROJECTION.has(frame.live.type);

const PROGRESS: ReadonlySet<string> = new Set([PROGRESS_STEP_EVENT, types.stepProgress]);

/** True for progress of a run that is known to have ended: nobody is told of it any more. */
export function dropProgressFrameAfterTerminal(
  { state }: HeldConversation,
  { type, runId }: { type: string; runId: string },
  log: Pick<Log, 'debug'>,
): boolean {
  const run = PROGRESS.has(type) ? state?.runs.get(runId) : undefined;
  if (!run || run.pending) return false;
  log.debug('Progress frame after the run ended dropped.', { type, runId, status: run.status });
  return true;
}

export function emitCanonicalAssistantRunEvent(
  conversation: HeldConversation,
  frame: RunStreamFrame,
  log: Pick<Log, 'debug'>,
): void {
  if (frame.kind === 'live') tellLiveFrame(conversation, frame.live);
  else if (!dropProgressFrameAfterTerminal(conversation, frame.event, log)) tellEvent(conversation, frame.event);
}

/** Only of frames that no state holds: the others are told from the state. */
function tellLiveFrame({ sessionId, updates }: HeldConversation, live: LiveFrame) {
  if (live.type === types.statusLine) {
    const { runId } = live.frame;
    if (runId !== null) updates.add('chat:statusLine', { sessionId, runId, statusLine: live.frame });
  } else if (live.type === types.liveProgress) {
    updates.add('chat:liveProgress', { sessionId, runId: live.frame.runId, progress: live.frame });
  } else if (live.type === types.backgroundTaskChanged) {
    updates.add('chat:backgroundTasks', { sessionId, change: live.frame });
  }
}

function tellEvent({ sessionId, state, updates }: HeldConversation, event: AssistantRunEvent) {
  const { type, runId, messageId, payload, createdAt: at } = event;
  if (type === PROGRESS_STEP_EVENT) {
    const progress = desktopRunProgressPresentation(payload);
    if (progress) updates.add('chat:stream', { sessionId, runId, progress });
  } else if (type === 'assistant_content_done') {
    const reply = state?.messages.findLast(message => message.messageId === messageId);
    if (!state || !reply) return;
    const message = windowMessage(sessionId, presentAssistantRunMessage(state, reply));
    updates.add('chat:complete', { sessionId, runId, message });
  } else if (isAssistantRunTerminalEventType(type)) {
    const status = ASSISTANT_RUN_TERMINAL_EVENTS[type];
    updates.add('chat:terminal', { sessionId, runId, messageId, type, status, at, payload });
  }
}
