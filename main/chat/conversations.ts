/** The account's conversations. Core keeps them, and every answer is for whoever asked. */
import { randomUUID } from 'node:crypto';
import { projectConversationSummary } from '../../core-adapter/conversation-facts/messages/conversationMetadata.ts';
import type { AssistantRunInFlightRegistry } from '../../core-adapter/run-stream/inFlightRuns.ts';
import { conversationRoutes } from '../../core-contracts/conversations/routes.ts';
import { CONVERSATION_LIST_LIMIT } from '../../core-contracts/conversations/values.ts';
import { isRecord, own } from '../../shared/reading/read.ts';
import { count } from '../../shared/reading/values.ts';
import type { ConversationSession } from '../../window-contract/requests/chat.ts';
import { type AskBff, durableRunError, isGone } from '../shared/core-requests/chatRequests.ts';
import { retryAtOf } from '../shared/core-requests/userRequests.ts';
import { followingLoss, readOrLost } from '../shared/platform/lostAnswers.ts';
import type { SendEvent } from './conversationUpdates.ts';
import type { HeldConversations } from './heldConversations.ts';
import type { RunCancel } from './runCancel.ts';

export interface ConversationsOptions {
  held: HeldConversations;
  cancel: Pick<RunCancel, 'handleCancelChat'>;
  attempts: AssistantRunInFlightRegistry;
  askBff: AskBff;
  userToken(): string;
  ownerKeys(): readonly string[];
  /** Whoever keeps something of a conversation lets go of it when it is deleted. */
  conversationDeleted(sessionId: string): void;
  send: SendEvent;
}

const NO_METADATA = 'VeskBrell did not return conversation metadata.';

/** Null for a record that does not read. */
export const coreConversationSession: (value: unknown) => ConversationSession | null = projectConversationSummary;

export function createConversations(options: ConversationsOptions) {
  const { held, cancel, attempts, askBff, userToken, ownerKeys, conversationDeleted, send } = options;

  function signedIn(refusal: string): string {
    const token = userToken();
    if (token === '') throw new Error(refusal);
    return token;
  }

  /** The body of Core's answer. Throws for a refusal, and when somebody else is signed in by then. */
  async function ask(path: string, request: Parameters<AskBff>[1], { mayBeGone = false } = {}) {
    const identity = held.identity();
    const answer = await askBff(path, request);
    const { ok, status, data } = answer;
    identity.throwIfAborted();
    if (!ok && !(mayBeGone && isGone(answer))) {
      throw Object.assign(new Error(durableRunError(data, status)), retryAtOf(answer));
    }
    return { status, body: isRecord(data) ? data : {} };
  }

  function sessionIn({ conversation }: Record<string, unknown>): ConversationSession {
    const session = coreConversationSession(conversation);
    if (!session) throw new Error(NO_METADATA);
    return session;
  }

  /** Asks once more where the answer got lost. Only for what Core does once, however often it is asked. */
  async function askUntilKnown(path: string, request: Parameters<AskBff>[1]) {
    const identity = held.identity();
    const first = followingLoss(() => ask(path, request));
    try {
      return await first.answer;
    } catch (error) {
      if (!first.isLost() || identity.aborted) throw error;
      return ask(path, request);
    }
  }

  /** The same key gives the same conversation: its asker keeps it until the answer is known. */
  async function handleCreateCoreBackedSession(
    label: unknown,
    projectId: unknown,
    key: string = randomUUID(),
  ): Promise<ConversationSession> {
    const token = signedIn('Sign in before starting a VeskBrell conversation.');
    const title = typeof label === 'string' ? label.trim() : '';
    const conversationId = `conversation-${key}`;
    const { body } = await askUntilKnown(conversationRoutes.create.path(), {
      token,
      method: 'POST',
      body: {
        conversationId,
        idempotencyKey: `create-${conversationId}`,
        ...(title && { title }),
        projectId: projectId || null,
      },
    });
    return sessionIn(body);
  }

  /** Fails when somebody else changed the conversation in between. */
  async function handleUpdateCoreConversationMetadata(sessionId: string, changes: unknown) {
    const token = signedIn('Sign in to update a VeskBrell conversation.');
    const path = conversationRoutes.metadata.path({ conversationId: sessionId });
    const { body: held } = await ask(path, { token, scopeOf: sessionId });
    const { conversation } = held;
    const expectedVersion = count(isRecord(conversation) ? own(conversation, 'version') : undefined);
    if (expectedVersion === undefined) throw new Error('VeskBrell metadata version is unavailable.');
    const { body } = await ask(path, {
      token,
      scopeOf: sessionId,
      method: 'PATCH',
      body: {
        ...(isRecord(changes) && changes),
        expectedVersion,
        idempotencyKey: `metadata-${randomUUID()}`,
      },
    });
    const session = readOrLost(() => sessionIn(body));
    send('conversation:metadata', { session });
    return { success: true as const, session };
  }

  /** The newest ones, as many as Core lists at once. */
  async function handleListCoreSessions(): Promise<ConversationSession[]> {
    const token = userToken();
    if (token === '') return [];
    const { body } = await ask(conversationRoutes.list.path({ limit: CONVERSATION_LIST_LIMIT }), { token });
    const { conversations } = body;
    // An answer without a list does not say that there are none.
    if (!Array.isArray(conversations)) throw new Error(NO_METADATA);
    const sessions = conversations.map(coreConversationSession).filter(session => session !== null);
    if (sessions.length === 0 && conversations.length > 0) throw new Error(NO_METADATA);
    return sessions.sort((left, right) => right.updatedAt - left.updatedAt);
  }

  async function handleGetCoreSession(sessionId: string): Promise<ConversationSession | null> {
    const token = userToken();
    if (token === '') return null;
    const path = conversationRoutes.metadata.path({ conversationId: sessionId });
    const { status, body } = await ask(path, { token, scopeOf: sessionId }, { mayBeGone: true });
    // Null says that it is gone, which an answer that can't be read does not.
    return status === 404 ? null : sessionIn(body);
  }

  async function handleDeleteCoreSession(sessionId: string): Promise<{ success: true }> {
    const token = signedIn('Sign in before deleting a VeskBrell conversation.');
    const path = conversationRoutes.delete.path({ conversationId: sessionId });
    await cancel.handleCancelChat(sessionId, 'session_deleted');
    await ask(path, { token, method: 'DELETE', scopeOf: sessionId }, { mayBeGone: true });
    held.forget(sessionId);
    for (const owner of ownerKeys()) attempts.clearSession(sessionId, owner);
    conversationDeleted(sessionId);
    return { success: true };
  }

  return {
    handleCreateCoreBackedSession,
    handleUpdateCoreConversationMetadata,
    handleListCoreSessions,
    handleGetCoreSession,
    handleDeleteCoreSession,
  };
}
