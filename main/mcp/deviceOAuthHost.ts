/**
 * Signs people in to the connectors of this computer. The browser asks them, the keychain keeps what comes of it, the Runner
 * gets tokens for a short time, and Core hears who is signed in to what, but never how.
 */
import {
  MCP_OAUTH_FLOW_TTL_MS,
  MCP_OAUTH_START_REASONS,
  type McpOAuthStartReason,
  mcpDeviceId,
  mcpServerId,
} from '../../core-contracts/mcp/forms.ts';
import { MCP_OAUTH_GRANT_ENV_NAME, type SecretGrantRequest } from '../../core-contracts/mcp/grants.ts';
import { MCP_OAUTH_CREDENTIAL_REF, parseKernelMcpOAuthRef } from '../../core-contracts/mcp/oauthRefs.ts';
import { type Cancel, type Clock, every, passedSince, systemClock } from '../../shared/clock.ts';
import { CoalescedFlight } from '../../shared/coalescedFlight.ts';
import type { Log } from '../../shared/log.ts';
import { isRecord, or, orNull, own, readable, record, where } from '../../shared/reading/read.ts';
import { like, object, oneOf, text, time } from '../../shared/reading/values.ts';
import { createJoinedWork } from '../../shared/workByKey.ts';
import type {
  DeviceMcpOAuthStatus,
  McpOAuthDeviceFlow,
  McpOAuthSignedIn,
} from '../../window-contract/requests/runner/connectorSignIn.ts';
import { idleRefreshIntervalMs, type WindowActivity } from '../device-node/polling/idlePollPolicy.ts';
import { ofEachAccount } from './credentials/accountsFile.ts';
import type { McpOAuthDesktopHost, McpOAuthDeviceStateReportV1, McpOAuthRefreshed } from './oauth/desktopHost.ts';
import type {
  DeviceServerConfig,
  McpOAuthChannel,
  McpOAuthDeviceClient,
  McpOAuthKeychain,
} from './oauth/deviceClient.ts';
import type { McpOAuthLibrary } from './oauthLibrary.ts';

export const MCP_OAUTH_SYNC_INTERVAL_MS = 30_000;
export const MCP_OAUTH_GRANT_INTERVAL_MS = 300_000;
export const MCP_OAUTH_CORE_OFF_RETRY_MS = 600_000;
const CONFIGS_TTL_MS = 30_000;
const MAX_CONFIGS = 64;
const CANCEL_TIMEOUT_MS = 3_000;

export interface DeviceMcpOAuthHostDeps {
  /** Called only where all else is there. */
  library(): McpOAuthLibrary | null;
  keychains: {
    /** Names whoever is signed in; null while nobody is. */
    account(): string | null;
    /** All who have ever signed in to a connector here. */
    accounts(): readonly string[];
    of(account: string): { signIns: McpOAuthKeychain };
  } | null;
  openExternal: ((url: string) => Promise<unknown>) | null;
  channel?: McpOAuthChannel;
  grant(request: SecretGrantRequest): Promise<unknown>;
  /** Rejects with `status` and `code`. */
  reportToCore(report: McpOAuthDeviceStateReportV1): Promise<unknown>;
  /** Rejects when Core does not answer: none is another thing than nobody knows. */
  coreConfigs(): Promise<readonly unknown[]>;
  deviceId(): string | null;
  runnerReady(): boolean;
  windowActivity?(): WindowActivity;
  /** Somebody has signed in or out, or is about to. */
  changed?(): void;
  log: Pick<Log, 'info' | 'warn'>;
  clock?: Clock;
}

interface Flow {
  record: McpOAuthDeviceFlow;
  isCancelled: boolean;
  /** Ends what comes before the person is asked. */
  stop: AbortController;
  /** Where the browser comes back to, once its page was opened. */
  loopback: { redirectUri: string; state: string } | null;
  isUnderWay: boolean;
}

const isRunning = ({ isUnderWay, record: { phase } }: Flow) => isUnderWay && phase === 'authorizing';

type Refused = { ok: false; code: string };
const refused = (code: string): Refused => ({ ok: false, code });

const codedError = (code: string, message = code) => Object.assign(new Error(message), { code });

const safeCode = like(/^[a-z0-9_.:-]{1,96}$/);
const codeOf = (error: unknown, fallback: string) => (isRecord(error) && safeCode(own(error, 'code'))) || fallback;

const deviceServer = record({
  serverId: mcpServerId,
  url: text(),
  transport: oneOf(['streamable_http', 'legacy_sse']),
  executionSite: record({ kind: oneOf(['runner']), deviceId: mcpDeviceId }),
});

/** A connector that runs here and is reached over HTTP; only such a one has somebody to sign in to. */
export function deviceOAuthConfigOf(entry: unknown, deviceId: string | null): DeviceServerConfig | null {
  const row = object(entry) ?? {};
  const inner = object(own(row, 'config'));
  if (inner && (own(row, 'enabled') === false || own(row, 'lifecycle') === 'disabled')) return null;
  const config = deviceServer(inner ?? row);
  return config && deviceId !== null && config.executionSite.deviceId === deviceId ? config : null;
}

const signedIn = where(
  record({
    serverId: mcpServerId,
    issuer: like(/^https:\/\/\S{1,2040}$/),
    credentialRef: like(MCP_OAUTH_CREDENTIAL_REF),
    scopesGranted: or(readable(like(/^[!#-[\]-~]{1,256}$/), { keep: 64 }), [] as string[]),
    accessExpiresAt: orNull(time),
    status: oneOf(['active', 'needs_reauth', 'revoked']),
  }),
  ({ serverId, credentialRef }) => parseKernelMcpOAuthRef(credentialRef)?.serverId === serverId,
);
export const sanitizeMcpOAuthDeviceState: (value: unknown) => McpOAuthSignedIn | null = orNull(signedIn);

/** Two reports with the same key tell Core nothing new. */
export const mcpOAuthReportKey = ({ states }: Pick<McpOAuthDeviceStateReportV1, 'states'>): string =>
  states
    .map(({ serverId, issuer, credentialRef, scopesGranted, accessExpiresAt, status }) =>
      JSON.stringify([serverId, issuer, credentialRef, [...scopesGranted].sort(), accessExpiresAt, status]),
    )
    .sort()
    .join('\n');

/** Comes back in the place of the browser, and says that the person does not want to. */
export function answerLoopbackCancelled({ redirectUri, state }: { redirectUri: string; state: string }): Promise<void> {
  const url = URL.parse(redirectUri);
  if (url?.protocol !== 'http:' || url.hostname !== '127.0.0.1') {
    return Promise.reject(codedError('loopback_invalid'));
  }
  url.search = new URLSearchParams({
    error: 'access_denied',
    error_description: 'cancelled_by_user',
    state,
  }).toString();
  const { get } = process.getBuiltinModule('node:http');
  return new Promise((resolve, reject) => {
    get(url, { agent: false, signal: AbortSignal.timeout(CANCEL_TIMEOUT_MS) }, response => {
      response.resume().on('end', resolve).on('error', reject);
    }).on('error', reject);
  });
}

export class DeviceMcpOAuthHost {
  readonly #deps: DeviceMcpOAuthHostDeps;
  readonly #clock: Clock;
  readonly #flows = new Map<string, Flow>();
  readonly #starts = createJoinedWork<string, { ok: true; flow: McpOAuthDeviceFlow } | Refused>();
  readonly #reports = new CoalescedFlight();
  #library: McpOAuthLibrary | null | undefined;
  /** Each person's own, so that what one had begun ends with their keychain, and never with another's. */
  readonly #partsOf = ofEachAccount(account => this.make(account));
  readonly #hosts: McpOAuthDesktopHost[] = [];

  /** Given up with the account that it belongs to. */
  #configs: { at: number; list: readonly DeviceServerConfig[] } | null = null;
  #identity = 0;

  #core: DeviceMcpOAuthStatus['core'] = 'unknown';
  #coreOffSince = 0;
  /** Told once, and not with each try of the coming hours. */
  #reportFailure: string | null = null;
  #grantFailure: string | null = null;
  #lastReport: { key: string; at: number; asksForMore: boolean } | null = null;
  #lastGrant: number | null = null;
  #ticks: Cancel | null = null;

  constructor(deps: DeviceMcpOAuthHostDeps) {
    this.#deps = deps;
    this.#clock = deps.clock ?? systemClock;
  }

  /** The client and what joins it with the Runner and Core, which work for whoever is signed in. */
  private make(account: string) {
    const { keychains, openExternal, channel = {}, grant, reportToCore, changed } = this.#deps;
    const library = this.#library!;
    const now = () => this.#clock.now();
    const requireHere = () => {
      if (keychains!.account() !== account) throw codedError('account_changed');
    };
    const client = library.createMcpOAuthDeviceClient({
      now,
      ...channel,
      keychain: keychains!.of(account).signIns,
      async openExternal(url) {
        requireHere();
        return openExternal!(url);
      },
    });
    const host = library.createMcpOAuthDesktopHost({
      client,
      now,
      configs: async () => {
        requireHere();
        return this.#deviceConfigs();
      },
      async grantToRunner(request) {
        requireHere();
        return grant({ envName: MCP_OAUTH_GRANT_ENV_NAME, ...request });
      },
      reportToCore: async report => {
        requireHere();
        const identity = this.#identity;
        const answer = await reportToCore(report);
        if (identity !== this.#identity) return null;
        const pending = isRecord(answer) ? own(answer, 'pendingAuthorizations') : null;
        const key = mcpOAuthReportKey(report);
        const isNew = this.#lastReport?.key !== key;
        this.#lastReport = { key, at: now(), asksForMore: Array.isArray(pending) && pending.length > 0 };
        if (isNew) changed?.();
        return answer;
      },
      onHandled: () => void this.#tellNews(),
    });
    this.#hosts.push(host);
    return { client, host };
  }

  /** Null while nobody is signed in, and where one of the ports is missing. */
  get #parts() {
    const account = this.available() ? this.#deps.keychains!.account() : null;
    return account === null ? null : this.#partsOf(account);
  }

  available(): boolean {
    const { keychains, openExternal, library } = this.#deps;
    if (this.#library === undefined) this.#library = keychains && openExternal ? library() : null;
    return this.#library !== null;
  }

  /** Another account has other connectors, and its Core has heard nothing yet. What the last one had begun ends. */
  identityChanged(): void {
    this.#identity++;
    for (const flow of this.#flows.values()) if (isRunning(flow)) void this.#giveUp(flow);
    this.#flows.clear();
    for (const host of this.#hosts) host.identityChanged();
    this.#configs = null;
    this.#lastReport = null;
    this.#lastGrant = null;
    this.#core = 'unknown';
  }

  async #deviceConfigs(isFresh = false): Promise<readonly DeviceServerConfig[]> {
    const { coreConfigs, deviceId } = this.#deps;
    const held = this.#configs;
    if (!isFresh && held && passedSince(this.#clock, held.at) < CONFIGS_TTL_MS) return held.list;
    const identity = this.#identity;
    try {
      const rows = await coreConfigs();
      if (identity !== this.#identity) throw codedError('identity_changed');
      const own = deviceId();
      const list = rows.flatMap(row => deviceOAuthConfigOf(row, own) ?? []).slice(0, MAX_CONFIGS);
      this.#configs = { at: this.#clock.now(), list };
      return list;
    } catch (error) {
      const known = this.#configs;
      if (!known || identity !== this.#identity) throw error;
      // It still counts, and Core is not asked again for each credential.
      this.#configs = { ...known, at: this.#clock.now() };
      return known.list;
    }
  }

  /** Answers once the sign-in has begun; `status` tells how it goes on. */
  async authorize(serverId: string, reason: string = 'first') {
    if (!this.#parts) return refused('device_oauth_unavailable');
    const why = oneOf(MCP_OAUTH_START_REASONS)(reason);
    if (mcpServerId(serverId) === undefined || why === undefined) return refused('mcp_request_invalid');
    const { client } = this.#parts;
    return this.#starts(`${this.#identity} ${serverId}`, () => this.#begin(client, serverId, why));
  }

  async #begin(client: McpOAuthDeviceClient, serverId: string, reason: McpOAuthStartReason) {
    const running = this.#flows.get(serverId);
    if (running && isRunning(running)) {
      return { ok: true as const, flow: { ...running.record } };
    }
    let config: DeviceServerConfig | undefined;
    try {
      config = (await this.#deviceConfigs(true)).find(one => one.serverId === serverId);
    } catch (error) {
      return refused(codeOf(error, 'core_mcp_configs_unavailable'));
    }
    if (!config) return refused('mcp_server_not_on_this_device');
    const { loopbackTimeoutMs = MCP_OAUTH_FLOW_TTL_MS } = this.#deps.channel ?? {};
    const now = this.#clock.now();
    const flow: Flow = {
      record: {
        serverId,
        phase: 'authorizing',
        reason,
        code: null,
        finishedAt: null,
        startedAt: isoOf(now),
        expiresAt: isoOf(now + loopbackTimeoutMs),
      },
      isCancelled: false,
      stop: new AbortController(),
      loopback: null,
      isUnderWay: true,
    };
    this.#flows.set(serverId, flow);
    void this.#run(client, flow, config);
    this.#deps.changed?.();
    return { ok: true as const, flow: { ...flow.record } };
  }

  async #run(client: McpOAuthDeviceClient, flow: Flow, config: DeviceServerConfig) {
    const { log } = this.#deps;
    const { serverId, reason } = flow.record;
    const end = (phase: 'completed' | 'failed', code: string | null) => {
      flow.record = { ...flow.record, phase, code, finishedAt: isoOf(this.#clock.now()) };
    };
    try {
      await client.authorize({
        config,
        reason,
        openExternal: url => this.#openAuthorization(flow, url),
        signal: flow.stop.signal,
      });
      if (flow.isCancelled) {
        log.info(`Device MCP server ${serverId}: authorization finished after it was cancelled.`);
      }
      end('completed', null);
      log.info(`Device MCP server ${serverId}: authorized (MCP OAuth).`);
    } catch (error) {
      if (!flow.isCancelled) {
        const code = codeOf(error, 'oauth_failed');
        end('failed', code);
        log.warn(`Device MCP server ${serverId}: authorization did not complete (${code}).`);
      }
    }
    flow.isUnderWay = false;
    this.#deps.changed?.();
    await this.#tellNews();
  }

  /** Core and the Runner learn at once what has changed. */
  async #tellNews() {
    await this.sync().catch(() => {});
    await this.grantForRun();
  }

  async #openAuthorization(flow: Flow, url: string) {
    if (flow.isCancelled) {
      throw codedError('oauth_cancelled', 'The authorization was cancelled.');
    }
    const { searchParams } = new URL(url);
    const [redirectUri, state] = [searchParams.get('redirect_uri'), searchParams.get('state')];
    if (redirectUri && state) flow.loopback = { redirectUri, state };
    await this.#deps.openExternal!(url);
  }

  async cancel(serverId: string) {
    if (mcpServerId(serverId) === undefined) return refused('mcp_request_invalid');
    const flow = this.#flows.get(serverId);
    if (!flow || !isRunning(flow)) return refused('oauth_flow_not_found');
    await this.#giveUp(flow);
    this.#deps.log.info(`Device MCP server ${serverId}: authorization cancelled by the user.`);
    this.#deps.changed?.();
    return { ok: true as const, flow: { ...flow.record } };
  }

  async #giveUp(flow: Flow) {
    flow.isCancelled = true;
    if (!flow.loopback) flow.stop.abort();
    const finishedAt = isoOf(this.#clock.now());
    flow.record = { ...flow.record, phase: 'cancelled', code: 'oauth_cancelled', finishedAt };
    if (flow.loopback) await answerLoopbackCancelled(flow.loopback).catch(() => {});
  }

  async revoke(credentialRef: string) {
    if (!this.#parts) return refused('device_oauth_unavailable');
    if (!MCP_OAUTH_CREDENTIAL_REF.test(credentialRef)) return refused('mcp_request_invalid');
    try {
      const { revoked, remoteRevocation } = await this.#parts.client.revoke(credentialRef);
      this.#deps.changed?.();
      await this.sync().catch(() => {});
      return { ok: true as const, revoked, remoteRevocation };
    } catch (error) {
      return refused(codeOf(error, 'oauth_revoke_failed'));
    }
  }

  /** For who clears this computer. Nobody stays signed in. */
  async forgetAll(): Promise<void> {
    if (!this.available()) return;
    const everybody = this.#deps.keychains!.accounts();
    const done = await Promise.allSettled(everybody.map(account => this.#partsOf(account).client.forgetAll()));
    this.#deps.changed?.();
    await this.sync();
    const failed = done.find(one => one.status === 'rejected');
    if (failed) throw failed.reason;
  }

  async status(): Promise<DeviceMcpOAuthStatus> {
    const states = await this.#parts?.client.states().catch(() => null);
    return {
      available: this.available(),
      core: this.#core,
      flows: [...this.#flows.values()].map(({ record: flow }) => ({ ...flow })),
      states: (states ?? []).flatMap(state => sanitizeMcpOAuthDeviceState(state) ?? []),
      unreadable: states === null,
    };
  }

  /** Answers the Runner, whose token a connector refused. The new one goes to it by its own way. */
  async handleRefreshRequest({ serverId, credentialRef }: { serverId?: unknown; credentialRef?: unknown }) {
    const none = (reason: string): McpOAuthRefreshed => ({ refreshed: false, reason });
    if (!this.#parts) return none('refresh_unavailable');
    const [server, ref] = [serverId, credentialRef].map(value => (typeof value === 'string' ? value : ''));
    const isOfServer = MCP_OAUTH_CREDENTIAL_REF.test(ref!) && parseKernelMcpOAuthRef(ref)?.serverId === server;
    if (mcpServerId(server) === undefined || !isOfServer) return none('credential_scope_mismatch');
    const answer = await this.#parts.host.handleRefreshRequest(server!, ref!);
    return answer.refreshed && time(answer.expiresAt) === undefined ? none('refresh_rejected') : answer;
  }

  async grantForRun(): Promise<number> {
    if (!this.#parts || !this.#deps.runnerReady()) return 0;
    try {
      const count = await this.#parts.host.grantForRun();
      this.#lastGrant = this.#clock.now();
      this.#grantFailure = null;
      return count;
    } catch (error) {
      const code = codeOf(error, 'secret_grant_failed');
      if (code !== this.#grantFailure) {
        this.#deps.log.warn(`Could not hand device MCP OAuth grants to the Local Runner (${code}).`);
      }
      this.#grantFailure = code;
      return 0;
    }
  }

  /** Tells Core who is signed in. Everybody who asks gets a report that was made after the own call. */
  sync(): Promise<void> {
    return this.#parts ? this.#reports.run(() => this.#report()) : Promise.resolve();
  }

  /** Core may have something to ask for, which comes with its answer. */
  reportSoon(): void {
    if (this.#deps.runnerReady()) void this.sync();
  }

  async #report() {
    const { log } = this.#deps;
    try {
      await this.#parts!.host.sync();
      this.#core = 'ok';
      this.#reportFailure = null;
    } catch (error) {
      const code = codeOf(error, 'core_failed');
      // Nobody is there to tell it for.
      if (code === 'not_signed_in') return;
      const isOff = (isRecord(error) && own(error, 'status') === 404) || code === 'mcp_oauth_off';
      if (isOff) {
        if (this.#core !== 'off') {
          log.info('Vesk Core has no device MCP OAuth route (switch off or an older Core); the state is not reported.');
        }
        this.#core = 'off';
        this.#coreOffSince = this.#clock.now();
        return;
      }
      // A keychain that does not answer says nothing about Core.
      if (!code.startsWith('keychain_')) this.#core = 'failed';
      if (code !== this.#reportFailure) {
        log.warn(`Could not report the device MCP OAuth state to Vesk Core (${code}).`);
      }
      this.#reportFailure = code;
    }
  }

  async #reportDue(): Promise<boolean> {
    const { windowActivity } = this.#deps;
    const last = this.#lastReport;
    if (!windowActivity || !last || this.#core !== 'ok' || last.asksForMore) return true;
    // The last one was answered a little after its tick: else the next tick would always come too early.
    const sinceLast = passedSince(this.#clock, last.at) + MCP_OAUTH_SYNC_INTERVAL_MS / 2;
    if (sinceLast >= idleRefreshIntervalMs(windowActivity())) return true;
    const states = await this.#parts!.client.states().catch(() => null);
    return !states || mcpOAuthReportKey({ states }) !== last.key;
  }

  async tick(): Promise<void> {
    if (!this.#parts || !this.#deps.runnerReady()) return;
    const since = (moment: number) => passedSince(this.#clock, moment);
    const isDue =
      this.#core === 'off' ? since(this.#coreOffSince) >= MCP_OAUTH_CORE_OFF_RETRY_MS : await this.#reportDue();
    if (isDue) await this.sync();
    if (this.#lastGrant === null || since(this.#lastGrant) >= MCP_OAUTH_GRANT_INTERVAL_MS) await this.grantForRun();
  }

  onRunnerConnected(): void {
    if (!this.#parts) return;
    this.#lastGrant = null;
    void this.tick();
    this.#ticks ??= every(this.#clock, MCP_OAUTH_SYNC_INTERVAL_MS, () => void this.tick());
  }

  stop(): void {
    this.#ticks?.();
    this.#ticks = null;
  }
}

const isoOf = (ms: number) => new Date(ms).toISOString();
