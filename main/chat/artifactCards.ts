/**
 * Brings the card of a fresh reply. A run's events say only that a version exists; what the window shows of it is read
 * once, as soon as the reply names it.
 */
import { cardSeries } from '../../core-adapter/artifacts/assistantArtifactCard.ts';
import { artifactVersionsToRead, readAssistantArtifactSnapshot } from '../../core-adapter/run-stream/artifactReads.ts';
import { presentAssistantRunMessage } from '../../core-adapter/run-stream/presentMessage.ts';
import type { AssistantRunState } from '../../core-adapter/run-stream/state/runState.ts';
import { AssistantArtifactReferenceV1 } from '../../core-contracts/artifacts/assistantArtifact.ts';
import type { Clock } from '../../shared/clock.ts';
import type { Log } from '../../shared/log.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { AskBff } from '../shared/core-requests/chatRequests.ts';
import type { HeldConversation } from './heldConversations.ts';
import type { RunStreamRelay } from './runStreamRelay.ts';
import { windowMessage } from './windowMessages.ts';

export interface ArtifactCardsOptions {
  askBff: AskBff;
  clock: Clock;
  log: Log;
}

type Version = AssistantArtifactReferenceV1;

const NO_ANSWER = { ok: false, status: 0 };

/** How many earlier ones may each new one follow. */
const EARLIER = 5;

const messageIn = (state: AssistantRunState, messageId: string) =>
  state.messages.findLast(message => message.messageId === messageId);

/** The newest of its kind before this one, as far as nothing has followed them yet: only Core knows whether it does. */
function mayBeFollowed({ messages, artifactState }: AssistantRunState, { artifactVersionId }: Version) {
  const { snapshotsByVersionId } = artifactState;
  const kind = snapshotsByVersionId.get(artifactVersionId)?.version.artifactKind;
  const earlier = messages.flatMap(({ messageId, artifactCard }) => {
    const version = artifactCard && AssistantArtifactReferenceV1(artifactCard);
    const held = version && snapshotsByVersionId.get(version.artifactVersionId);
    if (!held || held.version.artifactKind !== kind || version.artifactVersionId === artifactVersionId) return [];
    return cardSeries(artifactState, held)?.supersededBy ? [] : [{ messageId, version }];
  });
  return earlier.slice(-EARLIER);
}

export function createArtifactCards({ askBff, clock, log }: ArtifactCardsOptions) {
  return {
    /** Does nothing for a message without a card, or whose version is known. */
    async complete(
      conversation: HeldConversation,
      messageId: string,
      token: string,
      fold: RunStreamRelay['reduceAssistantRunFacts'],
    ): Promise<void> {
      const { sessionId, state, ended, updates } = conversation;
      const fresh = state && messageIn(state, messageId);
      const [version] = fresh ? artifactVersionsToRead(state, [fresh]) : [];
      if (!version) return;
      const read = async (messageId: string, version: Version) => {
        const next = await readAssistantArtifactSnapshot({
          ...version,
          conversationId: sessionId,
          signal: ended,
          clock,
          ask: path => askBff(path, { token, scopeOf: sessionId, signal: ended }).catch(() => NO_ANSWER),
          reduce: action => fold(conversation, action),
        });
        const message = next && messageIn(next, messageId);
        const shown = message && presentAssistantRunMessage(next, message);
        if (!shown?.assistantArtifact) return null;
        updates.add('conversation:artifact', { sessionId, message: windowMessage(sessionId, shown) });
        return next;
      };
      try {
        const next = await read(messageId, version);
        for (const one of next ? mayBeFollowed(next, version) : []) await read(one.messageId, one.version);
      } catch (error) {
        log.warn('The version that a reply names could not be taken in.', { ...version, reason: messageOf(error) });
      }
    },
  };
}
