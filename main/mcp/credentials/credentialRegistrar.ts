/**
 * Gives the Runner the credentials of connectors that run on this computer: it can't read the keychain itself. It gets them
 * when a person turns a connector on, and whenever it says that it lacks one.
 */
import {
  environmentName,
  headerName,
  keychainCredentialRef,
  mcpDeviceId,
  mcpServerId,
} from '../../../core-contracts/mcp/forms.ts';
import { headerEnvironmentName, type SecretGrantRequest } from '../../../core-contracts/mcp/grants.ts';
import { isMcpOAuthKeychainItem } from '../../../core-contracts/mcp/oauthRefs.ts';
import { passedSince } from '../../../shared/clock.ts';
import type { Log } from '../../../shared/log.ts';
import { orNull, own, type Read, readable, record, where } from '../../../shared/reading/read.ts';
import { object, oneOf } from '../../../shared/reading/values.ts';
import { createWorkInTurn } from '../../../shared/workByKey.ts';
import type { HandedCredential, ServerEnabled } from '../../../window-contract/requests/runner/connectorSignIn.ts';
import { codeOfFailure, hostError } from '../../runner/connection/hostError.ts';
import { type AccountsFile, createAccountsFile, NOBODY } from './accountsFile.ts';
import type { DeviceKeychain } from './keychain.ts';

export const KEYCHAIN_CREDENTIAL_MISSING = 'keychain_credential_missing';
/** As many as a configuration can name. */
const MAX_CREDENTIALS = 128;
const MAX_SERVERS = 128;
export const DEVICE_MCP_SECRET_GRANT = Object.freeze({ ttlMs: 600_000, maxUses: 50 });
export const DEVICE_MCP_SECRET_LIMITS = Object.freeze({ ttlMs: 3_600_000, maxUses: 1_000 }); // assumed
export const DEVICE_MCP_NEEDS_AUTH_RETRY_MS = 60_000;

/** What a sign-in left in the keychain is never handed over as it is: it holds the means to get new tokens. */
const grantable = where(keychainCredentialRef, ref => !isMcpOAuthKeychainItem(ref));

const credential = record({
  credentialRef: grantable,
  envName: environmentName,
  target: oneOf(['env', 'header']),
});
type Credential = Read<typeof credential>;

export interface DeviceMcpServerCredentials {
  serverId: string;
  /** Null when the configuration names no device. */
  deviceId: string | null;
  credentials: Credential[];
}

const entries = (holder: unknown, key: string) => Object.entries(object(own(object(holder) ?? {}, key)) ?? {});

/** The credentials that a connector of this computer needs from the keychain; null for any other configuration. */
export function deviceMcpCredentialsOf(config: unknown): DeviceMcpServerCredentials | null {
  const given = object(config) ?? {};
  const site = object(own(given, 'executionSite')) ?? {};
  const serverId = mcpServerId(own(given, 'serverId'));
  if (serverId === undefined || own(site, 'kind') !== 'runner') return null;
  const ofEnvironment = entries(own(given, 'launch'), 'envRefs').flatMap(([name, value]): Credential[] => {
    const told = object(value) ?? {};
    const credentialRef = own(told, 'kind') === 'credential' ? grantable(own(told, 'ref')) : undefined;
    const envName = environmentName(name);
    return credentialRef && envName ? [{ credentialRef, envName, target: 'env' }] : [];
  });
  const ofHeaders = entries(given, 'headerRefs').flatMap(([name, ref]): Credential[] => {
    const credentialRef = grantable(ref);
    const header = headerName(name);
    return credentialRef && header ? [{ credentialRef, envName: headerEnvironmentName(header), target: 'header' }] : [];
  });
  return {
    serverId,
    deviceId: mcpDeviceId(own(site, 'deviceId')) ?? null,
    credentials: [...ofEnvironment, ...ofHeaders].slice(0, MAX_CREDENTIALS),
  };
}

export interface DeviceMcpCredentialStore {
  load(): Readonly<Record<string, unknown>>;
  save(servers: Readonly<Record<string, DeviceMcpServerCredentials>>): void;
}

export const createServersFile = (path: string): AccountsFile => createAccountsFile(path, 'servers');

export const createJsonFileDeviceMcpCredentialStore = (
  file: AccountsFile,
  account: string = NOBODY,
): DeviceMcpCredentialStore => ({
  load: () => object(file.load(account)) ?? {},
  save: servers => file.save(account, Object.keys(servers).length > 0 ? servers : null),
});

const readCredentials = readable(credential, { look: MAX_CREDENTIALS });
const readStored = record({ deviceId: orNull(mcpDeviceId), credentials: readCredentials });

export interface CredentialRegistrarOptions {
  deviceId(): string | null;
  keychain?: Pick<DeviceKeychain, 'available' | 'read'> | null;
  runnerReady?(): boolean;
  /** Rejects with a code when the Runner did not take it. */
  grant(request: SecretGrantRequest): Promise<unknown>;
  store?: DeviceMcpCredentialStore;
  log: Pick<Log, 'info' | 'warn'>;
  now?(): number;
  ttlMs?: unknown;
  maxUses?: unknown;
}

/** The Runner did not refuse: it was not there, or is too old. */
const NOBODY_THERE: readonly string[] = [
  ...['runner_unavailable', 'runner_disconnected', 'runner_not_listening', 'runner_connect_failed'],
  ...['runner_connect_timeout', 'runner_request_timeout', 'runner_method_unsupported', 'rpc_method_not_found'],
];

const wholeOr = (value: unknown, fallback: number) => {
  const number = Math.trunc(Number(value));
  return Number.isNaN(number) ? fallback : number;
};

export class DeviceMcpCredentialRegistrar {
  readonly #options: CredentialRegistrarOptions;
  /** Oldest first. */
  readonly #servers = new Map<string, DeviceMcpServerCredentials>();
  #hasLoaded = false;
  readonly #attempts = new Map<string, number>();
  readonly #running = new Map<string, Promise<ServerEnabled>>();
  readonly #inTurn = createWorkInTurn<string>();
  readonly #bounds: Pick<SecretGrantRequest, 'ttlMs' | 'maxUses'>;

  constructor(options: CredentialRegistrarOptions) {
    this.#options = options;
    const { ttlMs = DEVICE_MCP_SECRET_GRANT.ttlMs, maxUses = DEVICE_MCP_SECRET_GRANT.maxUses } = options;
    this.#bounds = {
      ttlMs: Math.min(Math.max(wholeOr(ttlMs, 0), 1_000), DEVICE_MCP_SECRET_LIMITS.ttlMs),
      maxUses: Math.min(Math.max(wholeOr(maxUses, 1), 1), DEVICE_MCP_SECRET_LIMITS.maxUses),
    };
    this.#isLoaded();
  }

  /** False while what is stored can't be read. Nothing is written over it then, and it is read again when it is next needed. */
  #isLoaded(): boolean {
    if (this.#hasLoaded) return true;
    let stored: Readonly<Record<string, unknown>>;
    try {
      stored = this.#options.store?.load() ?? {};
    } catch {
      return false;
    }
    this.#hasLoaded = true;
    const since = [...this.#servers];
    this.#servers.clear();
    for (const [serverId, value] of Object.entries(stored)) {
      const read = mcpServerId(serverId) === undefined ? undefined : readStored(value);
      if (read && this.#servers.size < MAX_SERVERS) this.#servers.set(serverId, { serverId, ...read });
    }
    for (const [serverId, server] of since) this.#servers.set(serverId, server);
    return true;
  }

  #persist() {
    try {
      if (!this.#isLoaded()) throw hostError('credential_references_unread');
      this.#options.store?.save(Object.fromEntries(this.#servers));
    } catch {
      this.#options.log.warn(
        'Could not save the device MCP credential references; a later needs_auth asks the plugin page again.',
      );
    }
  }

  async enableServer(config: unknown): Promise<ServerEnabled> {
    const server = deviceMcpCredentialsOf(config);
    if (!server) return { ok: false, code: 'mcp_server_config_invalid' };
    this.#isLoaded();
    const { serverId, deviceId } = server;
    const own = this.#options.deviceId();
    if (deviceId !== null && own && own !== deviceId) return { ok: false, code: 'mcp_server_not_on_this_device' };
    this.#servers.delete(serverId);
    const [oldest] = this.#servers.keys();
    if (oldest !== undefined && this.#servers.size >= MAX_SERVERS) this.#forget(oldest);
    this.#servers.set(serverId, server);
    this.#persist();
    // One that is under way may still hand over the credentials of before.
    return this.#register(serverId);
  }

  /** A value is another one now: whoever uses it gets it. */
  async valueStored(credentialRef: string): Promise<void> {
    this.#isLoaded();
    for (const { serverId, credentials } of this.#servers.values()) {
      if (credentials.some(one => one.credentialRef === credentialRef)) await this.#register(serverId);
    }
  }

  forgetServer(serverId: string): void {
    this.#isLoaded();
    if (this.#servers.has(serverId)) {
      this.#forget(serverId);
      this.#persist();
    }
  }

  /** Gives back what they had named. Throws where that can't be read: nobody could clear it away any more. */
  forgetAll(): string[] {
    if (!this.#isLoaded()) throw hostError('credential_references_unread');
    const named = [...this.#servers.values()].flatMap(({ credentials }) => credentials);
    this.#servers.clear();
    this.#attempts.clear();
    this.#persist();
    return named.map(({ credentialRef }) => credentialRef);
  }

  #forget(serverId: string) {
    this.#servers.delete(serverId);
    this.#attempts.delete(serverId);
  }

  /** Null when the report calls for nothing. */
  async onServerState({
    serverId,
    status,
    reason,
  }: {
    serverId: string;
    status: unknown;
    reason: unknown;
  }): Promise<ServerEnabled | null> {
    this.#isLoaded();
    if (status !== 'needs_auth' || reason !== KEYCHAIN_CREDENTIAL_MISSING || !this.#servers.has(serverId)) return null;
    const running = this.#running.get(serverId);
    if (running) return running;
    const last = this.#attempts.get(serverId);
    const now = () => this.#now();
    if (last !== undefined && passedSince({ now }, last) <= DEVICE_MCP_NEEDS_AUTH_RETRY_MS) return null;
    return this.#register(serverId);
  }

  #now() {
    return (this.#options.now ?? Date.now)();
  }

  #register(serverId: string) {
    const work = this.#inTurn(serverId, () => {
      this.#attempts.set(serverId, this.#now());
      return this.#registerNow(serverId);
    });
    this.#running.set(serverId, work);
    void work
      .finally(() => {
        if (this.#running.get(serverId) === work) this.#running.delete(serverId);
      })
      .catch(() => {});
    return work;
  }

  async #registerNow(serverId: string): Promise<ServerEnabled> {
    const server = this.#servers.get(serverId);
    if (!server) return { ok: false, code: 'mcp_server_config_invalid' };
    const isReady = this.#options.runnerReady?.() ?? true;
    const results: HandedCredential[] = [];
    for (const one of server.credentials) results.push({ ...one, ...(await this.#hand(serverId, one, isReady)) });
    const failed = results.filter(({ outcome }) => outcome !== 'granted');
    const registered = results.length - failed.length;
    const { log } = this.#options;
    const begin = `Device MCP server ${serverId}: registered ${registered}`;
    if (failed.length > 0) {
      const codes = [...new Set(failed.map(({ code, outcome }) => code ?? outcome))].join(', ');
      log.warn(`${begin} of ${results.length} keychain credential(s) with the Local Runner (${codes}).`);
    } else if (results.length > 0) log.info(`${begin} keychain credential(s) with the Local Runner.`);
    return { ok: true, serverId, registered, results };
  }

  /** The value lives no longer than this call. */
  async #hand(
    serverId: string,
    { credentialRef, envName }: Credential,
    isReady: boolean,
  ): Promise<Pick<HandedCredential, 'outcome' | 'code'>> {
    const { keychain, grant } = this.#options;
    if (!isReady) return { outcome: 'runner_unavailable', code: 'runner_unavailable' };
    if (!keychain?.available()) return { outcome: 'keychain_unavailable' };
    let value: string | null;
    try {
      value = await keychain.read(credentialRef);
    } catch (error) {
      return { outcome: 'keychain_unavailable', code: codeOfFailure(error, 'keychain_read_failed') };
    }
    if (!value) return { outcome: 'keychain_item_missing' };
    // The keychain may have asked the person first, and they may have removed the connector meanwhile.
    const isNamed = this.#servers.get(serverId)?.credentials.some(one => one.credentialRef === credentialRef);
    if (!isNamed) return { outcome: 'runner_refused', code: 'mcp_server_forgotten' };
    try {
      await grant({ envName, value, credentialRef, ...this.#bounds });
      return { outcome: 'granted' };
    } catch (error) {
      const code = codeOfFailure(error, 'secret_grant_failed');
      return { outcome: NOBODY_THERE.includes(code) ? 'runner_unavailable' : 'runner_refused', code };
    }
  }
}
