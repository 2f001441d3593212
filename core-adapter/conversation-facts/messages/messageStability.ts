/** The messages of each conversation as the window holds them, and which late answers may still change them. */
import type { StableChatMessage } from './chatMessageIdentity.ts';
import { mergeStableChatMessages } from './chatMessageMerge.ts';

export { normalizeStableChatMessage, readStableChatTimestamp, type StableChatMessage } from './chatMessageIdentity.ts';
export { sortStableChatMessages } from './chatMessageOrder.ts';
export { mergeStableChatMessages };

type Messages = readonly StableChatMessage[];
type BySession<T> = ReadonlyMap<string, T>;

export interface ChatSessionProjectionState {
  /** The messages of a conversation, merged and in order. */
  readonly factsBySession: BySession<Messages>;
  /** Counts the requests for a conversation's messages, and its clears. */
  readonly generationsBySession: BySession<number>;
  readonly clearEpochsBySession: BySession<number>;
}

/** Goes out with a request for messages, and decides whether its answer still counts. */
export interface ChatSessionProjectionRequest {
  readonly sessionId: string;
  readonly generation: number;
  readonly clearEpoch: number;
}

export interface ChatSessionProjection {
  state: ChatSessionProjectionState;
  applied: boolean;
  targetMessages: Messages;
  /** The same list when the user is looking at this conversation. */
  activeMessages: Messages | null;
}

export const emptyChatSessionProjection: ChatSessionProjectionState = {
  factsBySession: new Map(),
  generationsBySession: new Map(),
  clearEpochsBySession: new Map(),
};

const raised = (counts: BySession<number>, sessionId: string) =>
  new Map(counts).set(sessionId, (counts.get(sessionId) ?? 0) + 1);

export function beginChatSessionProjectionRequest(
  state: ChatSessionProjectionState,
  sessionId: string,
): { state: ChatSessionProjectionState; request: ChatSessionProjectionRequest } {
  const generationsBySession = raised(state.generationsBySession, sessionId);
  const generation = generationsBySession.get(sessionId) ?? 0;
  const clearEpoch = state.clearEpochsBySession.get(sessionId) ?? 0;
  return { state: { ...state, generationsBySession }, request: { sessionId, generation, clearEpoch } };
}

/** Whether no newer request was begun for the conversation, and it was not cleared since. */
export const isChatSessionProjectionRequestCurrent = (
  state: ChatSessionProjectionState,
  { sessionId, generation, clearEpoch }: ChatSessionProjectionRequest,
): boolean =>
  generation === (state.generationsBySession.get(sessionId) ?? 0) &&
  clearEpoch === (state.clearEpochsBySession.get(sessionId) ?? 0);

/** Merges an answer, or one part of it, into the conversation for which it was asked. */
export function applyChatSessionProjection(
  state: ChatSessionProjectionState,
  activeSessionId: string | null,
  request: ChatSessionProjectionRequest,
  incoming: readonly unknown[],
): ChatSessionProjection {
  const { sessionId } = request;
  const applied = isChatSessionProjectionRequestCurrent(state, request);
  const current = state.factsBySession.get(sessionId) ?? [];
  const changes = applied && incoming.length > 0;
  const targetMessages = changes ? mergeStableChatMessages(current, incoming) : current;
  return {
    state: changes ? { ...state, factsBySession: new Map(state.factsBySession).set(sessionId, targetMessages) } : state,
    applied,
    targetMessages,
    activeMessages: activeSessionId === sessionId ? targetMessages : null,
  };
}

/** Forgets the conversation's messages, and refuses every answer that was asked for before. */
export function clearChatSessionProjection(
  state: ChatSessionProjectionState,
  sessionId: string,
): ChatSessionProjectionState {
  const factsBySession = new Map(state.factsBySession);
  factsBySession.delete(sessionId);
  return {
    factsBySession,
    generationsBySession: raised(state.generationsBySession, sessionId),
    clearEpochsBySession: raised(state.clearEpochsBySession, sessionId),
  };
}

/** The end of a long list that the chat shows, and how much it hides. */
export function windowStableChatMessages<Message>(list: readonly Message[], requestedCount: number) {
  const count = Number.isFinite(requestedCount) ? Math.max(0, Math.floor(requestedCount)) : 0;
  const startIndex = Math.max(0, list.length - count);
  return { all: list, visible: list.slice(startIndex), hiddenCount: startIndex, startIndex };
}
