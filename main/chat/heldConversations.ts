/**
 * What the hub holds of conversations: of each until it is deleted, and of all until somebody else is signed in. Who
 * waits for Core keeps the conversation's record in hand. Once that has ended, nothing that still comes is kept or told.
 */
import type { ReadMessageAttachment } from '../../core-adapter/attachments/messageAttachments.ts';
import type { AssistantRunState } from '../../core-adapter/run-stream/state/runState.ts';
import type { Clock } from '../../shared/clock.ts';
import { type ConversationUpdates, createConversationUpdates, type SendEvent } from './conversationUpdates.ts';

export interface HeldConversation {
  readonly sessionId: string;
  /** Aborts at its end. The reason is the error for whoever still waits. */
  readonly ended: AbortSignal;
  /** Null until something of it was folded. */
  state: AssistantRunState | null;
  /** The streams that follow its runs, by run. */
  readonly streams: Map<string, Promise<AssistantRunState>>;
  readonly updates: ConversationUpdates;
  /** What was read of its messages' attachments, by id; null for one that is gone. */
  readonly attachments: Map<string, ReadMessageAttachment | null>;
}

export const AUTHENTICATION_CHANGED = 'authentication_changed';
/** The conversation is there as before, for whoever comes back to it. */
export class AuthenticationChanged extends Error {
  override readonly message = 'Authentication changed. Please retry.';
}

export type HeldConversations = ReturnType<typeof createHeldConversations>;

export function createHeldConversations({ send, clock }: { send: SendEvent; clock: Clock }) {
  const held = new Map<string, HeldConversation>();
  const ends = new WeakMap<HeldConversation, AbortController>();
  let identity = new AbortController();

  function begin(sessionId: string): HeldConversation {
    const end = new AbortController();
    const tell: SendEvent = (channel, payload) => {
      if (!end.signal.aborted) send(channel, payload);
    };
    const conversation: HeldConversation = {
      sessionId,
      ended: end.signal,
      state: null,
      streams: new Map(),
      attachments: new Map(),
      updates: createConversationUpdates({ sessionId, state: () => conversation.state, send: tell, clock }),
    };
    held.set(sessionId, conversation);
    ends.set(conversation, end);
    return conversation;
  }

  function end(conversation: HeldConversation, reason: Error) {
    held.delete(conversation.sessionId);
    conversation.updates.stop();
    ends.get(conversation)?.abort(reason);
  }

  return {
    of: (sessionId: string): HeldConversation => held.get(sessionId) ?? begin(sessionId),
    find: (sessionId: string): HeldConversation | null => held.get(sessionId) ?? null,
    /** The one whose state has the run. */
    ofRun: (runId: string): HeldConversation | null =>
      [...held.values()].find(({ state }) => state?.runs.has(runId)) ?? null,
    all: (): HeldConversation[] => [...held.values()],
    /** Aborts when the identity behind requests changes: an answer from before then is nobody's. */
    identity: (): AbortSignal => identity.signal,
    forget(sessionId: string): void {
      const conversation = held.get(sessionId);
      if (conversation) end(conversation, new Error('This conversation was deleted.'));
    },
    forgetAll(): void {
      const before = identity;
      identity = new AbortController();
      for (const conversation of [...held.values()]) {
        end(conversation, new AuthenticationChanged());
        // They may go on at Core. A page that still shows them reads them again, as whoever is signed in now.
        for (const runId of conversation.state?.pendingRunIds ?? []) {
          const { sessionId } = conversation;
          send('chat:error', { sessionId, runId, code: AUTHENTICATION_CHANGED, reconnecting: false, lost: true });
        }
      }
      before.abort(new AuthenticationChanged());
    },
  };
}
