/** The window's requests about chats, by channel. */
import type { RequestHandlers } from '../shared/window/requestRegistrar.ts';
import type { Chat } from './chat.ts';
import { handleReplayDurableRun } from './durableRuns.ts';
import { chatCancelSource } from './runCancel.ts';

const conversationId = (value: unknown): string => {
  if (typeof value !== 'string' || value.trim() === '') throw new Error('sessionId is required.');
  return value.trim();
};

export function chatHandlers(chat: Chat) {
  const { held, hiddenStart, started, activity, cancel, sending, durableRuns, runRequests, conversations, history } =
    chat;
  const { runReads, bridges, commandBus, artifactConditions, convertedDocuments } = chat;

  /** Whoever is signed in when the answer comes must be the one who asked. */
  async function forWhoeverAsked<T>(work: () => Promise<T>): Promise<T> {
    const identity = held.identity();
    const answer = await work();
    identity.throwIfAborted();
    return answer;
  }

  /** A stop has to reach this computer's own work quickly: now, and once Core has taken it. */
  async function stopped<T>(stop: () => Promise<T>): Promise<T> {
    activity.note();
    try {
      return await stop();
    } finally {
      activity.note();
    }
  }

  return {
    'chat:send': (_event, message, sessionId, attachments, options) =>
      started(() => sending.handleChatSend(message, sessionId, attachments, options)),
    'chat:cancel': (_event, sessionId, source) => {
      hiddenStart.close();
      const meant = sessionId === null ? null : conversationId(sessionId);
      return stopped(() => cancel.handleCancelChat(meant, chatCancelSource(source)));
    },
    'chat:drafts': (_event, account) => chat.unsent.drafts(account),
    'chat:keepDraft': (_event, account, draft) => chat.unsent.keepDraft(account, draft),

    'run:create': (_event, sessionId, payload) => started(() => runRequests.handleCreateDurableRun(sessionId, payload)),
    'run:get': (_event, runId) => durableRuns.getRun(runId),
    'run:listEvents': (_event, runId, paging) => durableRuns.listEvents(runId, paging),
    'run:cancel': (_event, runId, reason) => stopped(() => durableRuns.cancelRun(runId, reason)),
    'run:replay': (_event, runId) => handleReplayDurableRun(runId),
    'run:listArtifacts': (_event, runId) => forWhoeverAsked(() => runRequests.handleListDurableRunArtifacts(runId)),
    'run:mediaGenerationRead': (_event, runId) => forWhoeverAsked(() => runReads.handleRunMediaGenerationRead(runId)),
    'run:textSegmentsRead': (_event, runId, page) =>
      forWhoeverAsked(() => runReads.handleRunTextSegmentsRead(runId, page)),
    'run:statusLineRead': (_event, about) => forWhoeverAsked(() => runReads.handleStatusLineRead(about)),
    'assistantRun:getKernelToolCalls': (_event, runId) =>
      forWhoeverAsked(() => runReads.handleRunKernelToolCallsRead(runId)),
    'assistantRun:getKernelProvenance': (_event, runId) =>
      forWhoeverAsked(() => runReads.handleRunKernelProvenanceRead(runId)),

    'conversation:create': (_event, label, projectId, key?: string) =>
      conversations.handleCreateCoreBackedSession(label, projectId, key),
    'conversation:updateMetadata': (_event, sessionId, changes) =>
      conversations.handleUpdateCoreConversationMetadata(conversationId(sessionId), changes),
    'conversation:list': () => conversations.handleListCoreSessions(),
    'conversation:get': (_event, sessionId) => conversations.handleGetCoreSession(conversationId(sessionId)),
    'conversation:delete': (_event, sessionId) => conversations.handleDeleteCoreSession(conversationId(sessionId)),
    'conversation:loadMessages': (_event, sessionId) => history.handleLoadMessages(conversationId(sessionId)),
    'conversation:loadOlderMessages': (_event, sessionId) => history.handleLoadOlderMessages(conversationId(sessionId)),

    'conversation:artifactCondition': (_event, sessionId, version) =>
      forWhoeverAsked(() => artifactConditions.handleArtifactCondition(conversationId(sessionId), version)),
    'conversation:repairArtifact': (_event, sessionId, version) =>
      forWhoeverAsked(() => artifactConditions.handleRepairArtifact(conversationId(sessionId), version)),
    'conversation:saveConverted': (_event, sessionId, version, role) =>
      forWhoeverAsked(() => convertedDocuments.handleSaveConvertedArtifact(conversationId(sessionId), version, role)),

    'core:localRunnerRelayRequest': (_event, path, options) =>
      forWhoeverAsked(() => bridges.handleLocalRunnerRelayRequest(path, options)),
    'core:backgroundTasksList': (_event, id) => forWhoeverAsked(() => bridges.handleBackgroundTasksList(id)),
    'core:continuousTaskGet': (_event, path) => forWhoeverAsked(() => bridges.handleContinuousTaskRequest(path)),
    'core:continuousTaskControl': (_event, path, control) =>
      forWhoeverAsked(() => bridges.handleContinuousTaskRequest(path, control)),
    'core:continuousTaskInterject': (_event, path, interjection) =>
      forWhoeverAsked(() => bridges.handleContinuousTaskRequest(path, interjection)),
    'core:capabilityFetchJson': (_event, path) => forWhoeverAsked(() => bridges.handleCoreCapabilityFetchJson(path)),
    'core:commandBusRequest': (_event, path, options) =>
      forWhoeverAsked(() => commandBus.handleCommandBusRequest(path, options)),
  } satisfies RequestHandlers<unknown>;
}
