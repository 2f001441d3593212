/**
 * Brings the card of a fresh reply. A run's events say only that a version exists; what the window shows of it is read
 * once, as soon as the reply names it.
 */
import { artifactVersionsToRead, readAssistantArtifactSnapshot } from '../../core-adapter/run-stream/artifactReads.ts';
import { presentAssistantRunMessage } from '../../core-adapter/run-stream/presentMessage.ts';
import type { AssistantRunState } from '../../core-adapter/run-stream/state/runState.ts';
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

const NO_ANSWER = { ok: false, status: 0 };

const messageIn = (state: AssistantRunState, messageId: string) =>
  state.messages.findLast(message => message.messageId === messageId);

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
      try {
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
        if (!shown?.assistantArtifact) return;
        updates.add('conversation:artifact', { sessionId, message: windowMessage(sessionId, shown) });
      } catch (error) {
        log.warn('The version that a reply names could not be taken in.', { ...version, reason: messageOf(error) });
      }
    },
  };
}
