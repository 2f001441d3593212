/** Keeps the state of each conversation's runs, follows those that go on, and tells the window what changes. */

import {
  describeAssistantArtifactFactConflict,
  newAssistantArtifactFactConflicts,
} from '../../core-adapter/artifacts/runArtifacts.ts';
import type { Fetch } from '../../core-adapter/core-access/clientContractFetch.ts';
import {
  type ProductContextFacts,
  productContextUiStreamCompileWanted,
} from '../../core-adapter/core-access/productContextFacts.ts';
import { isAssistantRunTerminalStatusV1 } from '../../core-adapter/fact-forms/assistantRunStatus.ts';
import type { AssistantRunEvent } from '../../core-adapter/fact-forms/observation.ts';
import { AssistantRunStreamError, resumeAssistantRun } from '../../core-adapter/run-stream/assistantRunClient.ts';
import { type AssistantRunAction, reduceAssistantRunState } from '../../core-adapter/run-stream/assistantRunReducer.ts';
import { tolerateAssistantRunReplayConflict } from '../../core-adapter/run-stream/state/eventTolerance.ts';
import { type AssistantRunState, createAssistantRunState } from '../../core-adapter/run-stream/state/runState.ts';
import type { Cancel, Clock } from '../../shared/clock.ts';
import type { Log } from '../../shared/log.ts';
import { own } from '../../shared/reading/read.ts';
import type { RunStartWhileHidden } from '../device-node/polling/devicePollPause.ts';
import type { ConversationScopes } from '../shared/core-requests/chatRequests.ts';
import type { createArtifactCards } from './artifactCards.ts';
import type { HeldConversation, HeldConversations } from './heldConversations.ts';
import { changesProjection, emitCanonicalAssistantRunEvent } from './runEvents.ts';

export interface RunStreamRelayOptions {
  held: HeldConversations;
  bffBaseUrl: string;
  productContextFacts(): ProductContextFacts | null;
  scopes: ConversationScopes;
  hiddenStart: Pick<RunStartWhileHidden, 'active' | 'noteRunStatus'>;
  /** Hears every event that a stream brings, and none that a page of the history holds. */
  observeRunEvent(sessionId: string, event: AssistantRunEvent): void;
  /** Hears when no more events of a run come: it is over, was stopped, or can't be followed. */
  runLeft(sessionId: string, runId: string): void;
  artifactCards: Pick<ReturnType<typeof createArtifactCards>, 'complete'>;
  log: Log;
  /** Calls back each time the computer wakes up. */
  onWake?(listener: () => void): Cancel;
  clock: Clock;
  fetch?: Fetch;
}

/** What the store of agent tasks asks about a run. */
export interface AgentTaskRunFacts {
  route: unknown;
  lastSeq: number;
  terminal: boolean;
  assistantMessageId?: string;
}

export type RunStreamRelay = ReturnType<typeof createRunStreamRelay>;

export function createRunStreamRelay(options: RunStreamRelayOptions) {
  const { held, bffBaseUrl, productContextFacts, scopes, hiddenStart, observeRunEvent, runLeft, log, clock, fetch } =
    options;
  const stateOf = ({ sessionId, state }: HeldConversation) => state ?? createAssistantRunState(sessionId);

  function keep(conversation: HeldConversation, next: AssistantRunState, facts: unknown) {
    const before = conversation.state;
    conversation.state = next;
    scopes.noteObjects(conversation.sessionId, facts);
    for (const conflict of newAssistantArtifactFactConflicts(before?.artifactState ?? {}, next.artifactState)) {
      log.warn(describeAssistantArtifactFactConflict(conversation.sessionId, conflict));
    }
    if (!hiddenStart.active() || before?.runs === next.runs) return;
    for (const [runId, { status }] of next.runs) {
      if (before?.runs.get(runId)?.status !== status) hiddenStart.noteRunStatus(runId, status);
    }
  }

  /** Throws for an answer that contradicts what is held, and for one that comes after the conversation's end. */
  function reduceAssistantRunFacts(conversation: HeldConversation, action: AssistantRunAction): AssistantRunState {
    const { ended, state, updates } = conversation;
    ended.throwIfAborted();
    const next = reduceAssistantRunState(stateOf(conversation), action);
    keep(conversation, next, action);
    // Whoever opens the conversation is told of the runs that go on, and has the others in the messages.
    if (action.type === 'runResponse' || action.type === 'eventsPage') {
      for (const [runId, run] of next.runs) if (state?.runs.get(runId) !== run) updates.run(runId);
    }
    updates.flush();
    return next;
  }

  function tellNewEvents(conversation: HeldConversation, runId: string, known: ReadonlySet<AssistantRunEvent>) {
    for (const event of conversation.state?.runs.get(runId)?.events ?? []) {
      if (!known.has(event)) emitCanonicalAssistantRunEvent(conversation, { kind: 'event', event }, log);
    }
  }

  /** Core may answer with a run that is over, whose reply no stream will bring. */
  function reduceCreateResponse(conversation: HeldConversation, runId: string, body: unknown): void {
    const known = new Set(conversation.state?.runs.get(runId)?.events);
    const state = reduceAssistantRunFacts(conversation, { type: 'runResponse', source: 'create', body });
    if (state.runs.get(runId)?.pending === false) tellNewEvents(conversation, runId, known);
    conversation.updates.flush();
  }

  /** Null when Core's answer disagrees with what is held. It has stopped the run all the same. */
  function reduceCancelResponse(
    conversation: HeldConversation,
    runId: string,
    body: unknown,
    warnings: Pick<Log, 'warn'> = log,
  ): AssistantRunState | null {
    const known = new Set(conversation.state?.runs.get(runId)?.events);
    const state = tolerateAssistantRunReplayConflict(
      () => reduceAssistantRunFacts(conversation, { type: 'runResponse', source: 'cancel', body }),
      reason => warnings.warn(`${CANCEL_CONFLICT} (${reason}; run ${runId}).`),
    );
    if (state) tellNewEvents(conversation, runId, known);
    if (state) conversation.updates.run(runId);
    conversation.updates.flush();
    return state;
  }

  function openCanonicalAssistantRunStream(
    conversation: HeldConversation,
    runId: string,
    clientMessageId: string,
    token: string,
  ): Promise<AssistantRunState> {
    const { sessionId, ended, updates } = conversation;
    return resumeAssistantRun({
      conversationId: sessionId,
      runId,
      state: stateOf(conversation),
      getState: () => conversation.state,
      baseUrl: bffBaseUrl,
      headers: { Authorization: `Bearer ${token}`, ...scopes.headersFor(sessionId) },
      signal: ended,
      textStream: 'text-v2',
      replySegments: true,
      liveProgress: true,
      uiStream: productContextUiStreamCompileWanted(productContextFacts()),
      onState(next, frame) {
        if (ended.aborted) return;
        keep(conversation, next, frame);
        updates.soon();
        if (frame) emitCanonicalAssistantRunEvent(conversation, frame, log);
        if (frame?.kind === 'event') {
          observeRunEvent(sessionId, frame.event);
          const { type, messageId } = frame.event;
          if (type === 'assistant_content_done') {
            void options.artifactCards.complete(conversation, messageId, token, reduceAssistantRunFacts);
          }
        }
        if (changesProjection(frame)) updates.run(runId, clientMessageId);
      },
      onLine: line => updates.add('chat:error', { sessionId, runId, ...line }),
      clock,
      ...(options.onWake && { onWake: options.onWake }),
      ...(fetch && { fetch }),
    });
  }

  /** Rejects when the run cannot be followed any more; the window has been told then. */
  async function follow(conversation: HeldConversation, runId: string, clientMessageId: string, token: string) {
    try {
      return await openCanonicalAssistantRunStream(conversation, runId, clientMessageId, token);
    } catch (error) {
      const { sessionId, updates } = conversation;
      const refused = error instanceof AssistantRunStreamError ? error : null;
      const code = refused ? (refused.code ?? `http_${refused.status}`) : 'assistant_run_unreadable';
      const told = refused ? { error: refused.message } : {};
      updates.add('chat:error', { sessionId, runId, code, reconnecting: false, lost: true, ...told });
      throw error;
    }
  }

  /** At most one stream for a run: whoever comes later shares it. */
  function reconnectCanonicalAssistantRun(
    conversation: HeldConversation,
    runId: string,
    clientMessageId: string,
    token: string,
  ): Promise<AssistantRunState> {
    const { streams, state, ended } = conversation;
    if (ended.aborted || !state?.runs.get(runId)?.pending) return Promise.resolve(stateOf(conversation));
    const live = streams.get(runId);
    if (live) {
      log.debug('Assistant Run resume stream reused.', { runId });
      return live;
    }
    const stream = follow(conversation, runId, clientMessageId, token).finally(() => {
      if (streams.get(runId) === stream) streams.delete(runId);
      runLeft(conversation.sessionId, runId);
    });
    streams.set(runId, stream);
    return stream;
  }

  /** Null when the run is not held. */
  function agentTaskRunFacts(sessionId: string, runId: string): AgentTaskRunFacts | null {
    const state = held.find(sessionId)?.state;
    const run = state?.runs.get(runId);
    if (!run) return null;
    const { status, lastSnapshotSeq, lastContiguousSeq, events, assistantMessageId } = run;
    return {
      route: own(state?.routeDecisionsByRunId.get(runId) ?? {}, 'route') ?? null,
      lastSeq: Math.max(lastSnapshotSeq, lastContiguousSeq, events.length),
      terminal: isAssistantRunTerminalStatusV1(status),
      ...(assistantMessageId && { assistantMessageId }),
    };
  }

  return {
    reduceAssistantRunFacts,
    reduceCreateResponse,
    reduceCancelResponse,
    reconnectCanonicalAssistantRun,
    agentTaskRunFacts,
  };
}

const CANCEL_CONFLICT = 'Assistant run cancel accepted by Core; its replay disagrees with the held run facts';
