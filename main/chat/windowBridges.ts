/** Requests of the pages that reach Core in the user's name: each only along its own paths, with a body made anew. */
import { CORE_CAPABILITY_CENTER_JSON_PATHS } from '../../core-contracts/hub/capabilityCenter.ts';
import { isLocalRunnerRelayPath } from '../../core-contracts/hub/userRoutes.ts';
import { agentTaskRoutes } from '../../core-contracts/tasks/routes.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { parseRetryAfterMs } from '../../shared/retryAfter.ts';
import type { IpcAnswer } from '../../window-contract/requests/request.ts';
import type { FetchJsonOptions, JsonAnswer } from '../shared/core-requests/fetchJson.ts';
import { bridgedAnswer } from '../shared/core-requests/relayedAnswer.ts';
import type { BffUserAnswer, UserRequests } from '../shared/core-requests/userRequests.ts';

export interface WindowBridgesOptions {
  bffUserJsonRequest: UserRequests['bffUserJsonRequest'];
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
  gatewayBaseUrl: string;
  userToken(): string;
}

const refusal = (error: string): IpcAnswer => ({ success: false, status: 400, error });

export function createWindowBridges({
  bffUserJsonRequest,
  fetchJson,
  gatewayBaseUrl,
  userToken,
}: WindowBridgesOptions) {
  async function bridge(request: Promise<BffUserAnswer>): Promise<IpcAnswer> {
    try {
      return bridgedAnswer(await request);
    } catch (error) {
      return { success: false, error: messageOf(error) };
    }
  }

  return {
    async handleLocalRunnerRelayRequest(
      path: string,
      { method, body }: { method: 'GET' | 'POST' | 'PUT' | 'DELETE'; body?: unknown },
    ): Promise<IpcAnswer> {
      if (!isLocalRunnerRelayPath(path, method)) return refusal('local_runner_relay_path_invalid');
      const carries = method === 'POST' || method === 'PUT';
      const sent = carries ? (body === undefined ? {} : body) : undefined;
      try {
        const answer = await bffUserJsonRequest(method, path, sent);
        const retryAfterMs = answer.status === 429 ? parseRetryAfterMs(answer.retryAfter) : null;
        return { ...bridgedAnswer(answer), ...(retryAfterMs !== null && { retryAfterMs }) };
      } catch (error) {
        return { success: false, error: messageOf(error) };
      }
    },

    handleBackgroundTasksList: (conversationId: string) =>
      bridge(bffUserJsonRequest('GET', agentTaskRoutes.backgroundTasks.path({ conversationId }))),

    handleContinuousTaskRequest: (path: string, body?: object) =>
      bridge(bffUserJsonRequest(body ? 'POST' : 'GET', path, body)),

    async handleCoreCapabilityFetchJson(path: string): Promise<IpcAnswer> {
      try {
        const url = gatewayBaseUrl + normalizeCoreCapabilityJsonPath(path);
        const token = userToken();
        const headers = { Accept: 'application/json', ...(token !== '' && { Authorization: `Bearer ${token}` }) };
        return bridgedAnswer(await fetchJson(url, { headers, timeoutMs: 10_000 }));
      } catch (error) {
        return { success: false, error: messageOf(error) };
      }
    },
  };
}

/** The path and query that a page means, also when it names a whole address. Throws for any but the listed paths. */
export function normalizeCoreCapabilityJsonPath(value: string): string {
  const asked = value.trim();
  if (asked === '' || asked.startsWith('//')) throw new Error('core_path_required');
  const isAddress = /^https?:\/\//i.test(asked);
  const { pathname, search } = isAddress
    ? new URL(asked)
    : new URL(asked.startsWith('/') ? asked : `/${asked}`, 'https://core.invalid');
  if (!CORE_CAPABILITY_CENTER_JSON_PATHS.has(pathname)) throw new Error(`core_path_not_allowed:${pathname}`);
  return pathname + search;
}
