/** Core's list of the account's MCP servers, and the values that it keeps for them. No value is ever answered or logged. */
import { mcpConfigurationRoutes } from '../../core-contracts/mcp/kernelRoutes.ts';
import { own } from '../../shared/reading/read.ts';
import { cut, object } from '../../shared/reading/values.ts';
import { hostError } from '../runner/connection/hostError.ts';
import type { FetchJsonOptions, JsonAnswer } from '../shared/core-requests/fetchJson.ts';
import type { CredentialPut } from './credentials/importCredentials.ts';

export interface CoreMcpConfigsOptions {
  coreUrl: string;
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
  /** Empty while nobody is signed in. */
  userToken(): string;
  timeoutMs: number;
}

const MAX_CONFIGS = 256;
const is2xx = ({ status }: JsonAnswer) => status >= 200 && status < 300;

export function createCoreMcpConfigs({ coreUrl, fetchJson, userToken, timeoutMs }: CoreMcpConfigsOptions) {
  const ask = (token: string, path: string, more: Pick<FetchJsonOptions, 'method' | 'body'> = {}) =>
    fetchJson(coreUrl + path, {
      headers: { accept: 'application/json', 'content-type': 'application/json', authorization: `Bearer ${token}` },
      // Neither the token nor a credential follows a redirect.
      allowNonJson: true,
      redirect: 'error' as const,
      timeoutMs,
      ...more,
    });

  return {
    async coreMcpCredentialPut(endpointId: string, ref: string, value: string): Promise<CredentialPut> {
      const token = userToken();
      if (token === '') return { ok: false, code: 'not_signed_in' };
      const path = mcpConfigurationRoutes.configCredential.pathOrNull({
        mcpEndpointId: endpointId,
        mcpCoreCredentialRef: ref,
      });
      if (path === null) return { ok: false, code: 'mcp_credential_invalid' };
      try {
        const answer = await ask(token, path, { method: 'PUT', body: JSON.stringify({ value }) });
        const told = object(answer.data) ?? {};
        const code = own(object(own(told, 'error')) ?? {}, 'code');
        if (is2xx(answer) && own(told, 'ok') !== false) return { ok: true, code: null };
        return { ok: false, code: typeof code === 'string' ? cut(code, 96) : null };
      } catch {
        return { ok: false, code: 'core_unreachable', unreachable: true };
      }
    },

    /** None for an account without the feature. Any other failure is one: it must not read as "no such server". */
    async coreMcpConfigs(): Promise<unknown[]> {
      const token = userToken();
      if (token === '') return [];
      const answer = await ask(token, mcpConfigurationRoutes.configs.path()).catch(() => null);
      if (answer?.status === 404) return [];
      const configs = answer && is2xx(answer) ? own(object(answer.data) ?? {}, 'configs') : null;
      if (!Array.isArray(configs)) throw hostError('core_mcp_configs_unavailable');
      return configs.slice(0, MAX_CONFIGS);
    },
  };
}
