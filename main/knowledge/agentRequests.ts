/** The window's requests about the person's agents, sent to the BFF in the person's name. */
import { type VeskRequest, veskAreaRequestHeaders } from '../../core-adapter/knowledge/agentArea.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { AgentAnswer } from '../../window-contract/requests/knowledge.ts';
import type { FetchJsonOptions, JsonAnswer } from '../shared/core-requests/fetchJson.ts';

export interface AgentRequestsOptions {
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
  /** The empty text when signed out. */
  userToken(): string;
  baseUrl: string;
}

const refused = (status: number, code: string, message: string): AgentAnswer => ({
  ok: false,
  status,
  data: { ok: false, code, message },
});
const SIGN_IN = ['vesk_area_auth_required', 'Sign in to VeskBrell first.'] as const;

export function createVeskAreaHandler({ fetchJson, userToken, baseUrl }: AgentRequestsOptions) {
  return async (request: VeskRequest | AgentAnswer): Promise<AgentAnswer> => {
    if ('ok' in request) return request;
    const token = userToken();
    if (token === '') return refused(401, ...SIGN_IN);
    const { method, path, body } = request;
    try {
      const { ok, status, data } = await fetchJson(baseUrl + path, {
        method,
        headers: { ...veskAreaRequestHeaders(request), Authorization: `Bearer ${token}` },
        ...(body !== undefined && { body: JSON.stringify(body) }),
        allowNonJson: true,
        redirect: 'error',
        timeoutMs: 15_000,
      });
      // What one account's agents know is never shown to the next.
      return userToken() === token ? { ok, status, data } : refused(401, ...SIGN_IN);
    } catch (error) {
      return refused(0, 'vesk_area_unreachable', messageOf(error));
    }
  };
}
