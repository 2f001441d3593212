/**
 * Signs people in to the connectors of this computer. Whatever it must remember lies in the keychain. All that changes one
 * credential happens in turn, so that neither an older token nor one that was given up comes back over a newer one.
 */
import { createHash } from 'node:crypto';
import { MCP_OAUTH_FLOW_TTL_MS, type McpOAuthStartReason } from '../../../core-contracts/mcp/forms.ts';
import { MCP_OAUTH_CREDENTIAL_REF, parseKernelMcpOAuthRef } from '../../../core-contracts/mcp/oauthRefs.ts';
import { nullable, or, orNull, type Read, readable, record, to } from '../../../shared/reading/read.ts';
import { any, count, oneOf, text, time } from '../../../shared/reading/values.ts';
import { createJoinedWork, createWorkInTurn } from '../../../shared/workByKey.ts';
import type { McpOAuthSignedIn } from '../../../window-contract/requests/runner/connectorSignIn.ts';
import {
  type AuthorizationServer,
  type McpOAuthClient,
  mcpOAuthCanonicalResource,
  mcpOAuthChooseRegistration,
  mcpOAuthChooseScopes,
  mcpOAuthDiscoverProtectedResource,
  mcpOAuthSelectServer,
  type Preregistered,
  scopeList,
} from './discovery.ts';
import { isMcpOAuthFailure, McpOAuthFailure } from './failure.ts';
import {
  mcpOAuthAuthorizationUrl,
  mcpOAuthCheckAuthorizationResponse,
  mcpOAuthOpenExternal,
  mcpOAuthPkcePair,
  mcpOAuthRandomState,
  mcpOAuthRegisterClient,
} from './flow.ts';
import { createMcpOAuthDeviceGuard, type GuardOptions } from './guard.ts';
import { createMcpOAuthHttp, type McpOAuthHttpOptions } from './http.ts';
import { type McpOAuthLoopback, startMcpOAuthLoopback } from './loopback.ts';
import { mcpOAuthExchangeCode, mcpOAuthRefresh, mcpOAuthRevoke, type RemoteRevocation } from './tokens.ts';

/** A token that ends sooner is exchanged before anybody gets it. */
export const MCP_OAUTH_REFRESH_AHEAD_MS = 60_000;
const MAX_SHOWN_SCOPES = 64;
const MAX_SERVERS = 32;

/** Text by name. A failed read throws: it must never pass for "nothing there". */
export interface McpOAuthKeychain {
  get(name: string): Promise<string | null>;
  set(name: string, text: string): Promise<void>;
  delete(name: string): Promise<void>;
  list(): readonly string[];
}

/** What the client looks at in the configuration of a connector. */
export interface DeviceServerConfig {
  serverId: string;
  url: string;
  executionSite: { kind: string };
}

/** Where a client is reached and how: the defaults serve the application, others are for a network of one's own. */
export interface McpOAuthChannel
  extends Pick<GuardOptions, 'resolveHost'>,
    Pick<McpOAuthHttpOptions, 'ca' | 'route' | 'onRequest'> {
  now?(): number;
  presets?: Readonly<Record<string, Preregistered>>;
  cimdClientId?: string;
  loopbackTimeoutMs?: number;
}

export interface McpOAuthDeviceClientOptions extends McpOAuthChannel {
  keychain: McpOAuthKeychain;
  openExternal(url: string): Promise<unknown>;
}

export type RefreshRefusal =
  'refresh_rejected' | 'credential_scope_mismatch' | 'issuer_changed' | 'expired' | 'refresh_unavailable';
type Refused = { ok: false; reason: RefreshRefusal };

const strings = or(readable(text()), [] as string[]);
const scopes = or(to(any, scopeList), [] as string[]);

const readCredential = record({
  status: or(oneOf(['active', 'needs_reauth']), 'needs_reauth' as const),
  reason: orNull(oneOf(['issuer_changed', 'expired', 'refresh_rejected'])),
  issuer: text(),
  resource: orNull(text()),
  clientId: or(text(), ''),
  registrationKind: or(text(), 'dcr'),
  prmServers: strings,
  server: orNull(
    record({
      issuer: text(),
      tokenEndpoint: text(),
      revocationEndpoint: nullable(text()),
      tokenEndpointAuthMethods: strings,
    }),
  ),
  scopesRequested: scopes,
  scopes,
  expiresAt: orNull(time),
  accessToken: orNull(text()),
  refreshToken: orNull(text()),
  version: or(count, 1),
});
type Credential = Read<typeof readCredential>;

const readClient = record({
  issuer: text(),
  kind: or(text(), 'dcr'),
  clientId: text(),
  clientSecret: orNull(text()),
});

/** The same eight digits for one issuer, whenever it is asked. */
export const mcpOAuthIss8 = (issuer: string): string => createHash('sha256').update(issuer).digest('hex').slice(0, 8);
const clientName = (issuer: string) => `cred:keychain:mcp.oauth-client.${mcpOAuthIss8(issuer)}`;

/** Nothing that is no longer good for anything stays in it. */
function writtenCredential({ reason, accessToken, refreshToken, ...entry }: Credential): string {
  const isActive = entry.status === 'active';
  return JSON.stringify({ ...entry, ...(isActive ? { accessToken, refreshToken } : { reason }) });
}

function stateOf(name: string, entry: Credential): McpOAuthSignedIn {
  const { issuer, status, expiresAt, scopes } = entry;
  return {
    serverId: parseKernelMcpOAuthRef(name)!.serverId,
    issuer,
    credentialRef: name,
    scopesGranted: scopes.slice(0, MAX_SHOWN_SCOPES),
    accessExpiresAt: status === 'active' ? expiresAt : null,
    status,
  };
}

export type McpOAuthDeviceClient = ReturnType<typeof createMcpOAuthDeviceClient>;

export function createMcpOAuthDeviceClient(options: McpOAuthDeviceClientOptions) {
  const { keychain, resolveHost, ca, route, onRequest, now = Date.now, presets = {}, cimdClientId } = options;
  const inTurn = createWorkInTurn<string>();
  const joined = createJoinedWork<string, Refused | { ok: true; expiresAt: string | null }>();

  async function entryOf<Entry>(name: string, read: (value: unknown) => Entry | undefined): Promise<Entry | null> {
    const kept = await keychain.get(name);
    if (!kept) return null;
    try {
      return read(JSON.parse(kept)) ?? null;
    } catch {
      return null;
    }
  }
  /** Renewed, and refused by the keychain. What that still holds is spent, so these count until it takes them. */
  const unsaved = new Map<string, Credential>();
  const credentialOf = async (name: string) => unsaved.get(name) ?? entryOf(name, readCredential);
  async function put(name: string, entry: Credential) {
    await keychain.set(name, writtenCredential(entry));
    unsaved.delete(name);
  }
  async function keep(name: string, entry: Credential) {
    unsaved.set(name, entry);
    await put(name, entry).catch(() => {});
  }

  /** In the order in which they were first stored. */
  async function credentials(serverId?: string) {
    const found: { name: string; n: number; entry: Credential }[] = [];
    for (const name of keychain.list()) {
      const parts = MCP_OAUTH_CREDENTIAL_REF.test(name) ? parseKernelMcpOAuthRef(name) : null;
      if (!parts || (serverId !== undefined && parts.serverId !== serverId)) continue;
      const entry = await credentialOf(name);
      if (entry) found.push({ name, n: parts.n, entry });
    }
    return found;
  }

  function channelTo(serverUrl: string, signal?: AbortSignal) {
    const guard = createMcpOAuthDeviceGuard({ serverUrl, ...(resolveHost && { resolveHost }) });
    return { guard, http: createMcpOAuthHttp({ guard, ca, route, onRequest, signal }) };
  }
  type Http = ReturnType<typeof channelTo>['http'];

  async function clientOf({ issuer, clientId }: Credential): Promise<McpOAuthClient> {
    const registered = await entryOf(clientName(issuer), readClient);
    return { clientId, clientSecret: registered?.clientId === clientId ? registered.clientSecret : null };
  }

  /** The next sign-in registers anew. */
  const forgetClient = (issuer: string, clientId: string) =>
    inTurn(clientName(issuer), async () => {
      const registered = await entryOf(clientName(issuer), readClient);
      if (registered?.clientId === clientId) await keychain.delete(clientName(issuer));
    }).catch(() => {});

  const registrationFor = (http: Http, server: AuthorizationServer, redirectUri: string) =>
    inTurn(clientName(server.issuer), async () => {
      const { issuer } = server;
      const known = await entryOf(clientName(issuer), readClient);
      if (known?.issuer === issuer) return { ...known, isReused: true };
      const preset = presets[issuer];
      const choice = mcpOAuthChooseRegistration({ server, preregistered: preset, cimdClientId });
      if (choice.kind === 'unavailable') {
        const message = 'This authorization server needs an application registration first.';
        throw new McpOAuthFailure('oauth_registration_unavailable', message, { redirectUri });
      }
      if (choice.kind !== 'dcr') {
        return { kind: choice.kind, clientId: choice.clientId, clientSecret: null, isReused: false };
      }
      const client = await mcpOAuthRegisterClient({ http, server, redirectUri, applicationType: 'native' });
      await keychain.set(clientName(issuer), JSON.stringify({ issuer, kind: 'dcr', ...client }));
      return { kind: 'dcr', ...client, isReused: false };
    });

  async function authorize({
    config,
    challenge,
    reason = 'first',
    loopbackTimeoutMs = options.loopbackTimeoutMs ?? MCP_OAUTH_FLOW_TTL_MS,
    openExternal = options.openExternal,
    signal,
  }: {
    config: DeviceServerConfig;
    challenge?: { resourceMetadataUrl?: string | null; scope?: string | null };
    reason?: McpOAuthStartReason;
    loopbackTimeoutMs?: number;
    /** Opens the page of this sign-in alone. */
    openExternal?(url: string): Promise<unknown>;
    /** Ends it for who gives it up before there is a page. */
    signal?: AbortSignal;
  }): Promise<{ state: McpOAuthSignedIn }> {
    if (config.executionSite.kind !== 'runner') {
      const message = 'Only device servers are authorized on the device.';
      throw new McpOAuthFailure('device_oauth_unsupported', message, { why: 'not_runner_site' });
    }
    const { serverId, url: serverUrl } = config;
    const resource = mcpOAuthCanonicalResource(serverUrl);
    const { guard, http } = channelTo(serverUrl, signal);
    const { resourceMetadataUrl = null } = challenge ?? {};
    const facts = await mcpOAuthDiscoverProtectedResource({ http, serverUrl, resourceMetadataUrl });
    const existing = await credentials(serverId);
    for (const { name, entry } of existing) {
      if (entry.status !== 'active' || facts.authorizationServers.includes(entry.issuer)) continue;
      await inTurn(name, async () => {
        const fresh = await credentialOf(name);
        if (fresh?.status === 'active') await put(name, { ...fresh, status: 'needs_reauth', reason: 'issuer_changed' });
      });
    }
    const server = await mcpOAuthSelectServer({
      http,
      guard,
      authorizationServers: facts.authorizationServers,
      preferIssuers: existing.map(({ entry }) => entry.issuer),
    });
    const { issuer } = server;

    const loopback = await startMcpOAuthLoopback({ timeoutMs: loopbackTimeoutMs });
    try {
      const client = await registrationFor(http, server, loopback.registeredRedirectUri);
      const previous = existing.find(({ entry }) => entry.issuer === issuer)?.entry;
      const asked = mcpOAuthChooseScopes({
        challengeScope: challenge?.scope,
        prmScopes: facts.scopesSupported,
        asScopes: server.scopesSupported,
        previous: previous?.scopesRequested,
        stepUp: reason === 'step_up',
      });
      const pkce = mcpOAuthPkcePair();
      const code = await askPerson({ loopback, server, client, resource, scopes: asked, pkce, openExternal });
      const granted = await mcpOAuthExchangeCode({
        http,
        server,
        client,
        code,
        resource,
        verifier: pkce.verifier,
        redirectUri: loopback.redirectUri,
        requestedScopes: asked,
        now: now(),
      }).catch(async error => {
        if (isMcpOAuthFailure(error) && error.detail?.['error'] === 'invalid_client') {
          await forgetClient(issuer, client.clientId);
        }
        throw error;
      });
      const { tokenEndpoint, revocationEndpoint, tokenEndpointAuthMethods } = server;
      return await store(serverId, reason, {
        status: 'active',
        reason: null,
        issuer,
        resource,
        clientId: client.clientId,
        registrationKind: client.kind,
        prmServers: facts.authorizationServers.slice(0, MAX_SERVERS),
        server: {
          issuer,
          tokenEndpoint,
          revocationEndpoint,
          tokenEndpointAuthMethods: [...tokenEndpointAuthMethods],
        },
        scopesRequested: asked,
        ...granted,
        version: 1,
      });
    } finally {
      loopback.close();
    }
  }

  /** Opens the page, and waits for the code that the person is sent back with. */
  async function askPerson({
    loopback,
    server,
    client,
    resource,
    scopes,
    pkce,
    openExternal,
  }: {
    loopback: McpOAuthLoopback;
    server: AuthorizationServer;
    client: McpOAuthClient & { isReused: boolean };
    resource: string;
    scopes: readonly string[];
    pkce: ReturnType<typeof mcpOAuthPkcePair>;
    openExternal(url: string): Promise<unknown>;
  }): Promise<string> {
    const state = mcpOAuthRandomState();
    const { redirectUri } = loopback;
    const { clientId } = client;
    const page = mcpOAuthAuthorizationUrl({
      server,
      clientId,
      redirectUri,
      state,
      challenge: pkce.challenge,
      resource,
      scopes,
    });
    await mcpOAuthOpenExternal(page, { expectedHost: new URL(page).host, openExternal });
    const params = await loopback.result;
    if (!params) {
      // A server that forgot this application shows an error, and sends nobody back. Other credentials need a secret.
      if (client.isReused && client.clientSecret === null) await forgetClient(server.issuer, clientId);
      const message = 'The authorization was not completed in time.';
      throw new McpOAuthFailure('expired', message, { why: 'loopback_timeout' });
    }
    if (params.state !== state) {
      const message = 'The authorization answer does not belong to this request.';
      throw new McpOAuthFailure('oauth_state_invalid', message);
    }
    const { issuer: expectedIssuer, issParameterSupported } = server;
    const answer = mcpOAuthCheckAuthorizationResponse({ params, expectedIssuer, issParameterSupported });
    if (answer.ok) return answer.code;
    const detail = answer.code === 'oauth_denied' ? { error: answer.error } : null;
    throw new McpOAuthFailure(answer.code, 'The authorization answer was refused.', detail);
  }

  /** A further account of one issuer gets a number of its own, any other sign-in the place of the last one. */
  const store = (serverId: string, reason: McpOAuthStartReason, entry: Credential) =>
    inTurn(serverId, async () => {
      const { issuer } = entry;
      const before = (await credentials(serverId)).filter(one => one.entry.issuer === issuer);
      const last = Math.max(0, ...before.map(({ n }) => n));
      const n = reason === 'switch_account' ? last + 1 : Math.max(1, last);
      const name = `cred:keychain:mcp.${serverId}.oauth.${mcpOAuthIss8(issuer)}.${n}`;
      const asked = [...(before[0]?.entry.scopesRequested ?? []), ...entry.scopesRequested];
      const stored = { ...entry, scopesRequested: [...new Set(asked)] };
      await inTurn(name, () => put(name, stored));
      return { state: stateOf(name, stored) };
    });

  function refusalOf(name: string, entry: Credential | null, config?: DeviceServerConfig): RefreshRefusal | null {
    const parts = parseKernelMcpOAuthRef(name);
    if (!entry || !parts) return 'refresh_rejected';
    if (config) {
      const isFor = parts.serverId === config.serverId && entry.resource === mcpOAuthCanonicalResource(config.url);
      if (!isFor) return 'credential_scope_mismatch';
    }
    if (!entry.prmServers.includes(entry.issuer)) return 'issuer_changed';
    return entry.status === 'active' ? null : (entry.reason ?? 'refresh_rejected');
  }

  async function refreshOnce(name: string, config: DeviceServerConfig | undefined, force: boolean) {
    const refused = (reason: RefreshRefusal): Refused => ({ ok: false, reason });
    const entry = await credentialOf(name);
    const refusal = refusalOf(name, entry, config);
    if (!entry || refusal) return refused(refusal ?? 'refresh_rejected');
    if (unsaved.has(name)) await keep(name, entry);
    const { expiresAt, refreshToken, server, resource } = entry;
    if (!force && expiresAt && Date.parse(expiresAt) - now() > MCP_OAUTH_REFRESH_AHEAD_MS) {
      return { ok: true as const, expiresAt };
    }
    const end = async (reason: 'expired' | 'refresh_rejected') => {
      await put(name, { ...entry, status: 'needs_reauth', reason });
      return refused(reason);
    };
    if (!refreshToken || !server || !resource) return end('expired');
    try {
      const { http } = channelTo(config?.url ?? resource);
      const client = await clientOf(entry);
      const { rotated: _, ...fresh } = await mcpOAuthRefresh({
        http,
        server,
        client,
        refreshToken,
        resource,
        now: now(),
      });
      const scopes = fresh.scopes.length > 0 ? fresh.scopes : entry.scopes;
      await keep(name, { ...entry, ...fresh, scopes, version: entry.version + 1 });
      return { ok: true as const, expiresAt: fresh.expiresAt };
    } catch (error) {
      if (!isMcpOAuthFailure(error) || error.code !== 'refresh_rejected') throw error;
      if (error.detail?.['error'] === 'invalid_client') await forgetClient(entry.issuer, entry.clientId);
      return end('refresh_rejected');
    }
  }

  /** Who asks while it runs gets the same result: most servers take a refresh token once. */
  async function refresh(
    name: string,
    { config, force = false }: { config?: DeviceServerConfig; force?: boolean } = {},
  ) {
    // A wrong configuration is the caller's fault, and not the server's.
    if (config) mcpOAuthCanonicalResource(config.url);
    return joined(name, () =>
      inTurn(name, () => refreshOnce(name, config, force)).catch(
        (): Refused => ({ ok: false, reason: 'refresh_unavailable' }),
      ),
    );
  }

  async function accessToken(name: string, { config }: { config?: DeviceServerConfig } = {}) {
    const refreshed = await refresh(name, { ...(config && { config }) });
    if (!refreshed.ok) return refreshed;
    let entry: Credential | null;
    try {
      entry = await credentialOf(name);
    } catch {
      return { ok: false, reason: 'refresh_unavailable' } satisfies Refused;
    }
    // The refresh may have been another's, for another configuration.
    const refusal = refusalOf(name, entry, config);
    if (refusal || !entry?.accessToken) return { ok: false, reason: refusal ?? 'refresh_rejected' } satisfies Refused;
    return { ok: true as const, accessToken: entry.accessToken, expiresAt: entry.expiresAt };
  }

  const revoke = (name: string): Promise<{ revoked: boolean; remoteRevocation: RemoteRevocation }> =>
    inTurn(name, async () => {
      const entry = await credentialOf(name);
      if (!entry) return { revoked: false, remoteRevocation: 'unsupported' };
      const remoteRevocation = await revokeRemotely(entry).catch(() => 'failed' as const);
      await keychain.delete(name);
      unsaved.delete(name);
      return { revoked: true, remoteRevocation };
    });

  /** Leaves no account signed in, and nothing that could sign one in. */
  async function forgetAll(): Promise<void> {
    const accounts = keychain.list().filter(name => MCP_OAUTH_CREDENTIAL_REF.test(name));
    await Promise.allSettled(accounts.map(revoke));
    // Their secrets were needed until now. What could not be read goes as well.
    await Promise.all(keychain.list().map(name => inTurn(name, () => keychain.delete(name))));
    unsaved.clear();
  }

  async function revokeRemotely(entry: Credential): Promise<RemoteRevocation> {
    const { server, resource, refreshToken, accessToken } = entry;
    if (!server || !resource || !(refreshToken || accessToken)) return 'unsupported';
    const client = await clientOf(entry);
    const { http } = channelTo(resource);
    return (await mcpOAuthRevoke({ http, server, client, refreshToken, accessToken })).remote;
  }

  return Object.freeze({
    authorize,
    refresh,
    accessToken,
    revoke,
    forgetAll,
    states: async () => (await credentials()).map(({ name, entry }) => stateOf(name, entry)),
  });
}
