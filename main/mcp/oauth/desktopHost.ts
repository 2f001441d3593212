/** What joins the client with the Runner and Core: tokens go to the one, what is signed in without them to the other. */
import type { McpOAuthStartReason } from '../../../core-contracts/mcp/forms.ts';
import { MCP_OAUTH_START_REASONS } from '../../../core-contracts/mcp/forms.ts';
import { ifReads, isRecord, own, readable, record } from '../../../shared/reading/read.ts';
import { oneOf, text } from '../../../shared/reading/values.ts';
import type { McpOAuthSignedIn } from '../../../window-contract/requests/runner/connectorSignIn.ts';
import type { DeviceServerConfig, McpOAuthDeviceClient, RefreshRefusal } from './deviceClient.ts';

export interface TokenGrant {
  credentialRef: string;
  value: string;
  ttlMs: number;
  maxUses: number;
}

export interface HandledAuthorization {
  requestId: string;
  outcome: 'completed' | 'failed' | 'unknown_server';
}

export interface McpOAuthDeviceStateReportV1 {
  v: 1;
  states: McpOAuthSignedIn[];
  handled?: HandledAuthorization[];
}

export type McpOAuthRefreshed = { refreshed: true; expiresAt: string | null } | { refreshed: false; reason: string };

export interface McpOAuthDesktopHostOptions {
  client: McpOAuthDeviceClient;
  /** The connectors of this device. Rejects when nobody can say which these are. */
  configs(): Promise<readonly DeviceServerConfig[]>;
  grantToRunner(grant: TokenGrant): Promise<unknown>;
  reportToCore(report: McpOAuthDeviceStateReportV1): Promise<unknown>;
  /** A sign-in that Core asked for has come to its end. */
  onHandled?(): void;
  grantTtlMs?: number;
  grantUses?: number;
  now?(): number;
}

const MIN_GRANT_MS = 1_000;

const readPending = readable(
  record({
    requestId: text(200),
    serverId: text(128),
    reason: ifReads(oneOf(MCP_OAUTH_START_REASONS)),
  }),
);
/** What Core wants a person to sign in for on this computer. */
export const pendingAuthorizations = (answer: unknown) =>
  (isRecord(answer) && readPending(own(answer, 'pendingAuthorizations'))) || [];

export type McpOAuthDesktopHost = ReturnType<typeof createMcpOAuthDesktopHost>;

export function createMcpOAuthDesktopHost(options: McpOAuthDesktopHostOptions) {
  const { client, configs, grantToRunner, reportToCore, onHandled, now = Date.now } = options;
  const { grantTtlMs = 600_000, grantUses = 50 } = options;
  /** What one account's Core asked for is no matter of the next one's. */
  const begin = () => ({ seen: new Set<string>(), handled: [] as HandledAuthorization[], last: Promise.resolve() });
  let asked = begin();

  const configOf = async (serverId: string) => (await configs()).find(config => config.serverId === serverId);

  /** Null once the Runner has it, or why there is no token to grant. */
  async function grant(credentialRef: string, config: DeviceServerConfig): Promise<RefreshRefusal | null> {
    const token = await client.accessToken(credentialRef, { config });
    if (!token.ok) return token.reason;
    const left = token.expiresAt === null ? 0 : Date.parse(token.expiresAt) - now();
    const ttlMs = Math.max(MIN_GRANT_MS, Math.min(left || grantTtlMs, grantTtlMs));
    await grantToRunner({ credentialRef, value: token.accessToken, ttlMs, maxUses: grantUses });
    return null;
  }

  async function authorizeAsked(requestId: string, serverId: string, reason?: McpOAuthStartReason) {
    const mine = asked;
    const outcome = await (async () => {
      const config = await configOf(serverId);
      if (!config) return 'unknown_server' as const;
      await client.authorize({ config, ...(reason && { reason }) });
      return 'completed' as const;
    })().catch(() => 'failed' as const);
    mine.handled.push({ requestId, outcome });
    if (mine === asked) onHandled?.();
  }

  return {
    async handleRefreshRequest(serverId: string, credentialRef: string): Promise<McpOAuthRefreshed> {
      const refused = (reason: string) => ({ refreshed: false as const, reason });
      try {
        const config = await configOf(serverId);
        if (!config) return refused('unknown_credential');
        const fresh = await client.refresh(credentialRef, { config, force: true });
        if (!fresh.ok) return refused(fresh.reason);
        const refusal = await grant(credentialRef, config);
        return refusal === null ? { refreshed: true, expiresAt: fresh.expiresAt } : refused(refusal);
      } catch {
        return refused('refresh_unavailable');
      }
    },

    /** Hands over every token that is good for something, and tells how many these were. */
    async grantForRun(): Promise<number> {
      let granted = 0;
      for (const { status, serverId, credentialRef } of await client.states()) {
        const config = status === 'active' ? await configOf(serverId) : undefined;
        if (config && (await grant(credentialRef, config)) === null) granted++;
      }
      return granted;
    },

    /** Ends with Core's answer. The person may take their time with what Core asks for: it waits in a row of its own. */
    async sync(): Promise<void> {
      const mine = asked;
      const states = await client.states();
      if (mine !== asked) return;
      const handled = mine.handled.splice(0);
      const report = { v: 1 as const, states, ...(handled.length > 0 && { handled }) };
      for (const { requestId, serverId, reason } of pendingAuthorizations(await reportToCore(report))) {
        if (mine.seen.has(requestId)) continue;
        mine.seen.add(requestId);
        mine.last = mine.last.then(async () => {
          if (mine === asked) await authorizeAsked(requestId, serverId, reason);
        });
      }
    },

    identityChanged(): void {
      asked = begin();
    },
  };
}
