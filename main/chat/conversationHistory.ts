/** The messages of a conversation: the newest fifty when it is opened, then page by page the older ones. */
import { hydrateAssistantMessageAttachmentPresentations } from '../../core-adapter/attachments/messageAttachments.ts';
import type { AssistantRunState } from '../../core-adapter/run-stream/state/runState.ts';
import { attachmentRoutes } from '../../core-contracts/attachments/routes.ts';
import { conversationRoutes } from '../../core-contracts/conversations/routes.ts';
import { MESSAGE_PAGE } from '../../core-contracts/conversations/values.ts';
import { coreErrorCode } from '../../shared/coreErrorBody.ts';
import type { Log } from '../../shared/log.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { WindowMessage } from '../../window-contract/requests/chat.ts';
import type { UploadedFiles } from '../attachments/uploadedFiles.ts';
import { type AskBff, durableRunError } from '../shared/core-requests/chatRequests.ts';
import type { SendEvent } from './conversationUpdates.ts';
import type { HeldConversation, HeldConversations } from './heldConversations.ts';
import type { RunStreamRelay } from './runStreamRelay.ts';
import type { UnsentMessages } from './unsent.ts';
import { canonicalMessagesForRenderer, unsentMessage } from './windowMessages.ts';

export interface ConversationHistoryOptions {
  held: HeldConversations;
  relay: Pick<RunStreamRelay, 'reduceAssistantRunFacts' | 'reconnectCanonicalAssistantRun'>;
  unsent: Pick<UnsentMessages, 'messages'>;
  uploaded: Pick<UploadedFiles, 'of'>;
  askBff: AskBff;
  userToken(): string;
  send: SendEvent;
  log: Log;
}

const ATTACHMENT_TIMEOUT_MS = 30_000;

export function createConversationHistory(options: ConversationHistoryOptions) {
  const { held, relay, unsent, uploaded, askBff, userToken, send, log } = options;

  function signedIn(): string {
    const token = userToken();
    if (token === '') throw new Error('Sign in before loading VeskBrell conversation history.');
    return token;
  }

  async function page({ sessionId, ended }: HeldConversation, path: string, token: string): Promise<unknown> {
    const { ok, status, data } = await askBff(path, { token, scopeOf: sessionId, signal: ended });
    ended.throwIfAborted();
    if (!ok) throw new Error(durableRunError(data, status));
    return data;
  }

  async function canonicalMessagesForRendererWithAttachments(
    conversation: HeldConversation,
    state: AssistantRunState,
    token: string,
  ): Promise<WindowMessage[]> {
    const { sessionId, ended, attachments: known } = conversation;
    const presented = await hydrateAssistantMessageAttachmentPresentations({
      conversationId: sessionId,
      known,
      messages: canonicalMessagesForRenderer(sessionId, state),
      uploaded: uploaded.of,
      async read({ attachmentId }) {
        const { ok, status, data } = await askBff(attachmentRoutes.get.path({ attachmentId }), {
          token,
          scopeOf: sessionId,
          signal: ended,
          timeoutMs: ATTACHMENT_TIMEOUT_MS,
        });
        if (ok) return data;
        throw Object.assign(new Error(durableRunError(data, status)), { code: coreErrorCode(data) });
      },
    });
    ended.throwIfAborted();
    // A reply that was finished meanwhile has been told already: without it this answer would take it away again.
    const byId = new Map(presented.map(message => [message.id, message]));
    return canonicalMessagesForRenderer(sessionId, conversation.state ?? state).map(
      message => byId.get(message.id) ?? message,
    );
  }

  const tellCursor = (sessionId: string, { historyCursor }: AssistantRunState) =>
    send('conversation:history', { sessionId, ...historyCursor });

  /** Opens the conversation: the window hears of its title, of how far back it reaches, and of the runs that go on. */
  async function load(conversation: HeldConversation, token: string): Promise<AssistantRunState> {
    const { sessionId, updates } = conversation;
    const path = conversationRoutes.hydrate.path({ conversationId: sessionId, messageLimit: MESSAGE_PAGE });
    // At once, since a run may go on before Core has answered, or without an answer.
    updates.startOver();
    const body = await page(conversation, path, token);
    updates.startOver();
    // One that ended while nobody followed it is told as well: a page may still show it at work.
    const before = conversation.state?.pendingRunIds ?? [];
    const state = relay.reduceAssistantRunFacts(conversation, { type: 'hydrateResponse', body });
    const { autoTitle, pendingRunIds, runs } = state;
    if (autoTitle) send('conversation:autoTitle', { sessionId, autoTitle });
    tellCursor(sessionId, state);
    for (const runId of new Set([...before, ...pendingRunIds])) updates.run(runId);
    updates.flush();
    const streams = pendingRunIds.map(runId =>
      relay.reconnectCanonicalAssistantRun(conversation, runId, runs.get(runId)?.clientMessageId ?? '', token),
    );
    Promise.all(streams).catch(error => log.warn(`Assistant Run reconnect paused: ${messageOf(error)}`));
    return state;
  }

  async function handleLoadMessages(sessionId: string): Promise<WindowMessage[]> {
    const token = signedIn();
    const conversation = held.of(sessionId);
    // Before Core is asked: what arrives meanwhile is among its messages.
    const left = unsent.messages().filter(one => one.sessionId === sessionId);
    const state = await load(conversation, token);
    const messages = await canonicalMessagesForRendererWithAttachments(conversation, state, token);
    const stored = new Set(messages.map(({ id }) => id));
    return [...messages, ...left.filter(one => !stored.has(one.clientMessageId)).map(unsentMessage)];
  }

  /** All messages that are held by then, not only the older ones. */
  async function handleLoadOlderMessages(sessionId: string) {
    const token = signedIn();
    const conversation = held.of(sessionId);
    let state = conversation.state ?? (await load(conversation, token));
    const { hasMoreMessages, beforeConversationSeq } = state.historyCursor;
    if (hasMoreMessages && beforeConversationSeq !== null) {
      const asked = { conversationId: sessionId, beforeConversationSeq, limit: MESSAGE_PAGE };
      const body = await page(conversation, conversationRoutes.messages.path(asked), token);
      state = relay.reduceAssistantRunFacts(conversation, { type: 'historyResponse', body });
      tellCursor(sessionId, state);
    }
    const messages = await canonicalMessagesForRendererWithAttachments(conversation, state, token);
    return { success: true as const, messages, hasMoreMessages: state.historyCursor.hasMoreMessages };
  }

  return { handleLoadMessages, handleLoadOlderMessages };
}
