/**
 * What the state of a conversation's runs asks of its artifacts. So far this holds for runs without artifacts: their
 * facts are kept with the events of the run, and no version is known here.
 */
import type { AssistantRunEvent } from '../run-stream/runState.ts';

export interface AssistantArtifactState {
  readonly conversationId: string;
}

export const createAssistantArtifactState = (conversationId: string): AssistantArtifactState => ({ conversationId });

/** The artifacts after a durable event about one of them. */
export const applyAssistantArtifactEvent = (
  state: AssistantArtifactState,
  _event: AssistantRunEvent,
): AssistantArtifactState => state;

/** The artifacts after what an answer about the whole conversation tells of them: a page, and versions that cards name. */
export const withConversationArtifacts = (
  state: AssistantArtifactState,
  _answer: { artifactPage?: unknown; referencedArtifacts?: unknown },
): AssistantArtifactState => state;

/** The artifacts after Core's answer about one version. */
export const mergeAssistantArtifactBffSnapshot = (
  state: AssistantArtifactState,
  _body: unknown,
): AssistantArtifactState => state;

/** Throws when a message's card names a version that was never committed. */
export const assertAssistantArtifactCardCommitted = (_state: AssistantArtifactState, _card: unknown): void => {};

export const withholdConversationMessageProjectPlacements = <Body>(body: Body) => ({
  body,
  placementsByMessageId: new Map<string, object>(),
  dropped: 0,
});

export const restoreConversationMessageProjectPlacements = <Message extends { messageId: string }>(
  messages: readonly Message[],
  _placementsByMessageId: ReadonlyMap<string, object>,
): Message[] => [...messages];

/** What the window shows of the version that a card names; null when no snapshot of it is held. Throws for an unknown card. */
export const presentAssistantArtifactCard = (
  _state: AssistantArtifactState,
  _card: unknown,
): Readonly<Record<string, unknown>> | null => null;
