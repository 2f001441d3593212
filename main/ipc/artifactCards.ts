/**
 * Brings the card of a fresh reply. A run's events say only that a version exists; what the window shows of it is read
 * once, as soon as the reply names it.
 */
import { coreReconnectDelayMs } from '../../core-adapter/core-access/coreReconnect.ts';
import { presentAssistantRunMessage } from '../../core-adapter/run-stream/presentMessage.ts';
import type { AssistantRunState } from '../../core-adapter/run-stream/runState.ts';
import { artifactRoutes } from '../../core-contracts/artifact-workspace/routes.ts';
import { type Clock, pause } from '../../shared/clock.ts';
import type { Log } from '../../shared/log.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { own } from '../../shared/reading/read.ts';
import type { AskBff } from './chatRequests.ts';
import type { HeldConversation } from './heldConversations.ts';
import type { RunStreamRelay } from './runStreamRelay.ts';
import { windowMessage } from './windowMessages.ts';

export interface ArtifactCardsOptions {
  askBff: AskBff;
  clock: Clock;
  log: Log;
}

const TRIES = 5;
/** Core may have committed the version a moment before it can show it. */
const isPassing = (status: number) => status === 404 || status === 429 || status >= 500;

const shownMessage = (state: AssistantRunState | null, messageId: string) => {
  const message = state?.messages.findLast(one => one.messageId === messageId);
  return state && message ? presentAssistantRunMessage(state, message) : null;
};

export function createArtifactCards({ askBff, clock, log }: ArtifactCardsOptions) {
  async function read({ sessionId, ended }: HeldConversation, token: string, path: string): Promise<unknown> {
    for (let attempt = 1; attempt <= TRIES; attempt++) {
      const answer = await askBff(path, { token, scopeOf: sessionId, signal: ended }).catch(() => null);
      if (ended.aborted) return null;
      if (answer?.ok) return answer.data;
      if (answer && !isPassing(answer.status)) return null;
      await pause(clock, coreReconnectDelayMs(attempt + 1), ended);
    }
    return null;
  }

  return {
    /** Does nothing for a message without a card, or whose version is known. */
    async complete(
      conversation: HeldConversation,
      messageId: string,
      token: string,
      fold: RunStreamRelay['reduceAssistantRunFacts'],
    ): Promise<void> {
      const shown = shownMessage(conversation.state, messageId);
      const card = shown?.artifactCard;
      if (!card || shown.assistantArtifact) return;
      const [artifactId, artifactVersionId] = [own(card, 'artifactId'), own(card, 'artifactVersionId')];
      const path = artifactRoutes.version.pathOrNull({ artifactId, artifactVersionId });
      const body = path && (await read(conversation, token, path));
      if (!body || conversation.ended.aborted) return;
      const ids = { artifactId: String(artifactId), artifactVersionId: String(artifactVersionId) };
      try {
        const state = fold(conversation, { type: 'artifactSnapshotResponse', ...ids, body });
        const message = shownMessage(state, messageId);
        if (!message?.assistantArtifact) return;
        const { sessionId, updates } = conversation;
        updates.add('conversation:artifact', { sessionId, message: windowMessage(sessionId, message) });
      } catch (error) {
        log.warn('The version that a reply names could not be taken in.', { ...ids, reason: messageOf(error) });
      }
    },
  };
}
