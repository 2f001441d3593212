/** What the window asks of runs beyond the chat: to start one, and to list what it made. */
import { runGatewayRoutes } from '../../core-contracts/run-stream/routes.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { isRecord } from '../../shared/reading/read.ts';
import { parseRetryAfterMs } from '../../shared/retryAfter.ts';
import type { ChatSendAnswer, CloudArtifact } from '../../window-contract/requests/chat.ts';
import type { IpcAnswer } from '../../window-contract/requests/request.ts';
import { type AskBff, durableRunError } from '../shared/core-requests/chatRequests.ts';
import type { JsonAnswer } from '../shared/core-requests/fetchJson.ts';
import { retryAfterOf } from '../shared/core-requests/userRequests.ts';
import { type ChatSend, newMessage } from './chatSend.ts';
import { normalizeDesktopCloudArtifact, readObjectString } from './cloudArtifact.ts';
import type { DurableJsonResult, FetchDurableJson } from './durableRuns.ts';

function resultOf({ ok, status, data }: JsonAnswer): DurableJsonResult {
  const success = ok && !(isRecord(data) && data['ok'] === false);
  return { success, status, payload: data, ...(!success && { error: durableRunError(data, status) }) };
}

/** For the BFF: a refusal because of too many requests says how long to wait. */
export const fetchBrellAssistantJson =
  (askBff: AskBff): FetchDurableJson =>
  async (token, pathAndQuery, request) => {
    const answer = await askBff(pathAndQuery, { token, ...request });
    const retryAfterMs = answer.status === 429 ? parseRetryAfterMs(retryAfterOf(answer)) : null;
    return { ...resultOf(answer), ...(retryAfterMs !== null && { retryAfterMs }) };
  };

/** For the Core gateway. */
export const fetchCoreDurableJson =
  (askGateway: AskBff): FetchDurableJson =>
  async (token, pathAndQuery, request) =>
    resultOf(await askGateway(pathAndQuery, { token, ...request }));

interface DurableRunAsked {
  userText: string;
  attachments?: unknown[];
  clientMessageId?: string;
}

export interface DurableRunRequestsOptions {
  fetchCoreDurableJson: FetchDurableJson;
  send: Pick<ChatSend, 'handleCanonicalAssistantRunSend'>;
  userToken(): string;
}

export function createDurableRunRequests({ fetchCoreDurableJson, send, userToken }: DurableRunRequestsOptions) {
  return {
    /** Starts a run without the composer. */
    async handleCreateDurableRun(
      sessionId: string | null,
      { userText, attachments, clientMessageId }: DurableRunAsked,
    ): Promise<ChatSendAnswer> {
      if (userToken() === '') return { success: false, error: 'Sign in before creating a durable run.' };
      const conversationId = (sessionId ?? '').trim();
      if (conversationId === '') return { success: false, error: 'sessionId is required.' };
      const never = new AbortController().signal;
      try {
        const message = newMessage(userText, conversationId, attachments, { clientMessageId });
        return await send.handleCanonicalAssistantRunSend(message, never);
      } catch (error) {
        return { success: false, error: messageOf(error) };
      }
    },

    async handleListDurableRunArtifacts(runId: string | null): Promise<IpcAnswer & { artifacts: CloudArtifact[] }> {
      const failure = (error: string) => ({ success: false, artifacts: [], error });
      const token = userToken();
      if (token === '') return failure('Sign in before loading durable run artifacts.');
      const id = (runId ?? '').trim();
      if (id === '') return failure('runId is required.');
      try {
        const path = runGatewayRoutes.artifacts.path({ runId: id });
        const { success, payload, error } = await fetchCoreDurableJson(token, path);
        if (!success) return failure(error ?? 'Durable run artifacts unavailable.');
        const { artifacts } = isRecord(payload) ? payload : {};
        const entries: unknown[] = Array.isArray(artifacts) ? artifacts : [];
        const read = entries.map(entry => normalizeDesktopCloudArtifact(entry, conversationOf(entry)));
        return { success: true, artifacts: read.filter(artifact => artifact !== null), payload };
      } catch (error) {
        return failure(messageOf(error));
      }
    },
  };
}

const conversationOf = (entry: unknown) =>
  readObjectString(entry, 'conversationId', 'conversation_id', 'sessionId', 'session_id');
