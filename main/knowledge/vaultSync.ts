/** Lets Core read a folder of notes that the person picked, and write to it where they allow that. */
import { knowledgeVeskHeaders } from '../../core-adapter/knowledge/veskScope.ts';
import { NAMED_AGENT_ID } from '../../core-contracts/conversation-facts/messages.ts';
import {
  VAULT_SOURCE_ID,
  VAULT_WRITE_ID,
  vaultDeviceRoutes,
  vaultUserRoutes,
} from '../../core-contracts/knowledge/vault.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import type { Log } from '../../shared/log.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';
import type {
  VaultAnswer,
  VaultConnected,
  VaultListEntry,
  VaultSyncUpdate,
  VaultTaskRecord,
} from '../../window-contract/requests/vault.ts';
import { NativeArtifactError } from '../device-node/keys/nativeArtifactError.ts';
import type { GatewayUserAnswer } from '../shared/core-requests/userRequests.ts';
import type { PersistentFileHashCache } from '../shared/files/fileHashCache.ts';
import { askedAgain } from '../shared/platform/lostAnswers.ts';
import { createVaultClaims, hasRefused } from './vaultClaims.ts';
import { createVaultGrants, type VaultAuthorization, type VaultGrantsOptions, validateRoot } from './vaultGrants.ts';
import { VaultSyncError } from './vaultPaths.ts';
import { createVaultTasks, vaultCacheScope } from './vaultTasks.ts';
import { createVaultWatchers, type VaultWatch } from './vaultWatch.ts';

export interface VaultSyncOptions extends Omit<VaultGrantsOptions, 'seenAnew'> {
  hashCache: Pick<PersistentFileHashCache, 'scope' | 'replace' | 'drop'>;
  /** Wakes the device's poll. */
  requestPoll(): void;
  /** Signed with the device key. */
  coreRequest(
    method: string,
    path: string,
    body: unknown,
    timeoutMs?: number,
    veskId?: string | null,
  ): Promise<unknown>;
  userRequest(
    method: string,
    path: string,
    body?: unknown,
    headers?: Readonly<Record<string, string>>,
  ): Promise<GatewayUserAnswer>;
  trashItem?(absolutePath: string): Promise<void>;
  /** Null when the person picks none. */
  pickFolder(defaultPath: string): Promise<string | null>;
  defaultVaultPath(): string;
  homeDir: string;
  emit(update: VaultSyncUpdate): void;
  watch?: VaultWatch;
  autoSyncDelayMs?: number;
  clock?: Clock;
  log: Log;
}

const LOCAL_ID = /^[0-9a-f]{24}$/;
const CODE = /^[a-z0-9_.:-]{1,96}$/;
const recordIn = (value: unknown): JsonRecord => (isRecord(value) ? value : {});

export class VaultSync {
  readonly #of: VaultSyncOptions;
  readonly #clock: Clock;
  readonly #grants: ReturnType<typeof createVaultGrants>;
  readonly #claims: ReturnType<typeof createVaultClaims>;
  readonly #watchers: ReturnType<typeof createVaultWatchers>;
  readonly #lastTasks = new Map<string, VaultTaskRecord>();
  /** Vaults to which the person no longer lets Core write, until it hands out nothing that is older than that. */
  readonly #writingOff = new Map<string, { isKnown: boolean }>();

  /** Vaults of whose end Core is being told, or does not want to hear. */
  readonly #ending = new Map<string, Promise<boolean>>();

  constructor(options: VaultSyncOptions) {
    const { clock = systemClock, emit } = options;
    this.#of = options;
    this.#clock = clock;
    this.#grants = createVaultGrants({ ...options, seenAnew: () => this.#watchers.refresh() });
    const tasks = createVaultTasks({
      ...options,
      clock,
      grants: this.#grants,
      isWritingOff: sourceId => this.#writingOff.has(sourceId),
      ended: (sourceId, task) => void this.#lastTasks.set(sourceId, task),
    });
    this.#claims = createVaultClaims({
      ...options,
      ...tasks,
      clock,
      askingForWrites: () => {
        for (const [sourceId, { isKnown }] of this.#writingOff) if (isKnown) this.#writingOff.delete(sourceId);
      },
      hasVaults: () => {
        const active = this.#grants.active().length > 0;
        return { active, any: active || (options.ownerKey() !== null && this.#grants.pending.size > 0) };
      },
    });
    this.#watchers = createVaultWatchers({
      ...options,
      clock,
      active: this.#grants.active,
      see: this.#grants.see,
      troubled: sourceId => emit({ sourceId, phase: 'folder_changed' }),
      sync: id => this.sync(id),
      requested: sourceId => {
        this.#workWaits();
        emit({ sourceId, phase: 'auto_sync_requested' });
      },
    });
  }

  #entry(grant: VaultAuthorization): VaultListEntry {
    const { id, label, rootPath, authorizedAt, revokedAt, veskId, isUnconfirmed } = grant;
    const sourceId = grant.sourceId ?? '';
    return {
      id,
      sourceId,
      label,
      rootPath,
      authorizedAt,
      revokedAt,
      lastTask: this.#lastTasks.get(sourceId) ?? null,
      trouble: revokedAt === null ? this.#grants.see(grant).trouble : null,
      isBehind: this.#watchers.isBehind(sourceId),
      ...(isUnconfirmed && { isUnconfirmed }),
      ...(veskId !== undefined && { veskId }),
    };
  }

  list(): VaultListEntry[] {
    return this.#grants
      .own()
      .filter(one => one.sourceId !== null)
      .map(one => this.#entry(one));
  }

  async connect({ veskId = null }: { veskId?: string | null } = {}): Promise<VaultConnected> {
    const { ownerKey, deviceNodeId, coreRequest, log, emit } = this.#of;
    if (veskId !== null && !NAMED_AGENT_ID.test(veskId)) throw unknownVesk();
    const owner = ownerKey();
    if (owner === null) throw new VaultSyncError('not_signed_in', 'Sign in to VeskBrell first.');
    const changed = () =>
      new VaultSyncError('vault_account_changed', 'The signed-in account changed while connecting the vault.');
    const picked = await this.#of.pickFolder(this.#of.defaultVaultPath());
    if (picked === null) return { status: 'cancelled' };
    // The box may have stood open for long: the folder was picked by whoever was signed in then.
    if (ownerKey() !== owner) throw changed();
    const root = validateRoot(picked, this.#of.homeDir);
    const grant = this.#grants.grantOf(root, owner, veskId, new Date(this.#clock.now()).toISOString());
    const { rootHash, label } = grant;
    // Core would hear of its end only after that, and have nothing of what looks connected here.
    const ends = this.#grants
      .own()
      .flatMap(one => (one.rootHash === rootHash ? this.#ending.get(one.sourceId ?? '') : []));
    await Promise.all(ends);
    if (ownerKey() !== owner) throw changed();
    this.#grants.pending.set(rootHash, grant);
    this.#claims.noteActivity();
    let answer: JsonRecord;
    try {
      const path = vaultDeviceRoutes.connect.path();
      // Core knows a folder by its hash: asked again, it binds no second one.
      const ask = async () => {
        if (ownerKey() !== owner) throw changed();
        return coreRequest('POST', path, { rootHash, label }, undefined, veskId);
      };
      answer = recordIn(await askedAgain(ask));
    } finally {
      this.#grants.pending.delete(rootHash);
    }
    const sourceId = own(recordIn(answer['source']), 'sourceId');
    const isBound = own(recordIn(answer['vault']), 'deviceNodeId') === deviceNodeId();
    if (typeof sourceId !== 'string' || !VAULT_SOURCE_ID.test(sourceId) || !isBound) {
      throw new VaultSyncError('vault_connect_invalid', 'VeskBrell returned an invalid vault binding.');
    }
    if (ownerKey() !== owner) throw changed();
    if (this.#grants.all().some(one => one.id === grant.id && one.revokedAt !== null)) {
      // The person has disconnected it meanwhile, and Core may have heard of that first.
      await this.revoke(sourceId);
      return { status: 'cancelled' };
    }
    const connected = { ...grant, sourceId };
    const others = this.#grants.all().filter(one => one.sourceId !== null && one.id !== grant.id);
    this.#grants.save([...others, connected]);
    this.#grants.confirm(sourceId);
    log.info(`Obsidian vault authorized and connected (${sourceId}).`);
    emit({ sourceId, phase: 'connected' });
    this.#watchers.refresh(sourceId);
    this.#workWaits();
    return { status: 'connected', vault: this.#entry(connected), sync: answer['sync'] ?? null };
  }

  async revoke(id: string): Promise<{ revoked: boolean; coreConfirmed: boolean }> {
    const { ownerKey, hashCache, emit } = this.#of;
    const isSource = VAULT_SOURCE_ID.test(id);
    if (!isSource && !LOCAL_ID.test(id)) throw new VaultSyncError('vault_source_invalid', 'Unknown vault.');
    const owner = ownerKey();
    const isMeant = (one: VaultAuthorization) => one.ownerKey === owner && (isSource ? one.sourceId : one.id) === id;
    const all = this.#grants.all();
    const ending = all.filter(one => isMeant(one) && one.revokedAt === null);
    const revokedAt = new Date(this.#clock.now()).toISOString();
    if (ending.length > 0) {
      const ended = { revokedAt, isUnconfirmed: true } as const;
      this.#grants.save(all.map(one => (ending.includes(one) ? { ...one, ...ended } : one)));
    }
    // Nothing is watched any more before Core hears of it.
    this.#watchers.refresh();
    for (const { rootHash } of ending) {
      this.#grants.pending.delete(rootHash);
      hashCache.drop(vaultCacheScope(rootHash));
    }
    const revoked = ending.length > 0;
    const sourceId = isSource ? id : (all.find(isMeant)?.sourceId ?? null);
    if (sourceId === null) return { revoked, coreConfirmed: false };
    const coreConfirmed = await this.#tellEnd(sourceId);
    emit({ sourceId, phase: 'revoked' });
    return { revoked, coreConfirmed };
  }

  /** Core keeps the notes until it has heard of it. */
  #tellEnd(sourceId: string): Promise<boolean> {
    const end = this.#tellEndNow(sourceId);
    this.#ending.set(sourceId, end);
    return end;
  }
  async #tellEndNow(sourceId: string): Promise<boolean> {
    const { ownerKey, coreRequest, log } = this.#of;
    const owner = ownerKey();
    const path = vaultDeviceRoutes.revoke.path({ vaultSourceId: sourceId });
    const ask = async () => {
      const isConnected = this.#grants.active().some(one => one.sourceId === sourceId);
      if (isConnected || ownerKey() !== owner) throw new Error('It is no longer to end.');
      return coreRequest('POST', path, {});
    };
    try {
      await askedAgain(ask);
    } catch (error) {
      if (!isUnknown(error)) {
        log.warn(`Obsidian vault revoke was not confirmed by Core: ${messageOf(error)}`);
        if (!hasRefused(error)) this.#ending.delete(sourceId);
        return false;
      }
    }
    this.#ending.delete(sourceId);
    this.#grants.confirm(sourceId);
    return true;
  }

  /** The line was away when they were disconnected. */
  async #tellEnds(): Promise<void> {
    for (const { sourceId, isUnconfirmed } of this.#grants.own()) {
      if (!isUnconfirmed || sourceId === null || this.#ending.has(sourceId)) continue;
      if (await this.#tellEnd(sourceId)) this.#of.emit({ sourceId, phase: 'revoked' });
    }
  }

  async sync(sourceId: string): Promise<unknown> {
    this.#grants.grantFor(sourceId);
    this.#claims.noteActivity();
    const path = vaultDeviceRoutes.sync.path({ vaultSourceId: sourceId });
    return askedAgain(() => this.#of.coreRequest('POST', path, {}));
  }

  /** The person waits for it. */
  async syncNow(sourceId: string): Promise<unknown> {
    const answer = await this.sync(sourceId);
    this.#workWaits();
    return answer;
  }

  /** Core has work for this computer now. The device's own poll may just be held there for a while: nobody waits for it. */
  #workWaits(): void {
    this.#of.requestPoll();
    void this.#claims.poll();
  }

  async #userCall(method: string, path: string, { veskId }: VaultAuthorization, body?: JsonRecord): Promise<unknown> {
    const { ownerKey, userRequest } = this.#of;
    const owner = ownerKey();
    const { ok, status, data } = await userRequest(method, path, body, knowledgeVeskHeaders({ veskId }));
    if (ownerKey() !== owner) throw new VaultSyncError('vault_account_changed', 'The signed-in account changed.');
    if (ok && own(recordIn(data), 'ok') !== false) return data;
    const code = own(recordIn(own(recordIn(data), 'error')), 'code');
    if (status === 404 && code === undefined) {
      throw new VaultSyncError('vault_write_back_unavailable', 'Write back is not available.');
    }
    const known = typeof code === 'string' && CODE.test(code) ? code : 'vault_write_back_failed';
    throw new VaultSyncError(known, 'VeskBrell refused the vault write-back request.');
  }

  async writeBack(sourceId: string): Promise<unknown> {
    const grant = this.#grants.grantFor(sourceId);
    return this.#userCall('GET', vaultUserRoutes.writeBack.path({ vaultSourceId: sourceId }), grant);
  }

  async setWriteBack(sourceId: string, body: { enabled: boolean; memoryMirror?: boolean }): Promise<unknown> {
    const grant = this.#grants.grantFor(sourceId);
    this.#claims.noteActivity();
    const off = { isKnown: false };
    if (body.enabled) this.#writingOff.delete(sourceId);
    else this.#writingOff.set(sourceId, off);
    try {
      return await this.#userCall('PUT', vaultUserRoutes.writeBack.path({ vaultSourceId: sourceId }), grant, body);
    } finally {
      off.isKnown = true;
    }
  }

  async revertWrite(sourceId: string, writeId: string): Promise<unknown> {
    if (!VAULT_WRITE_ID.test(writeId)) {
      throw new VaultSyncError('vault_write_not_found', 'The vault write was not found.');
    }
    const grant = this.#grants.grantFor(sourceId);
    const answer = await this.#userCall('POST', vaultUserRoutes.revert.path({ vaultWriteId: writeId }), grant, {});
    this.#claims.noteActivity();
    this.#workWaits();
    return answer;
  }

  /** After each poll of the device that reached Core. */
  async poll(): Promise<void> {
    this.#watchers.refresh();
    this.#watchers.catchUp();
    void this.#tellEnds();
    await this.#claims.poll();
  }
  refreshWatchers(): void {
    this.#watchers.refresh();
  }
  stopWatching(): void {
    this.#watchers.stop();
  }
  hasRecentActivity(): boolean {
    return this.#claims.hasRecentActivity();
  }
}

/** Core has no such vault. Where it names none, only the way to it may be missing. */
const isUnknown = (error: unknown) =>
  error instanceof NativeArtifactError && error.status === 404 && error.code !== 'core_http_404';
const unknownVesk = () => new VaultSyncError('vault_vesk_invalid', 'Unknown Vesk.');

/** A vault's answer has its result apart, or a code. */
async function answered<Result>(fallback: string, work: () => Result | Promise<Result>): Promise<VaultAnswer<Result>> {
  try {
    return { success: true, result: await work() };
  } catch (error) {
    const code = (error as { code?: unknown } | null)?.code;
    return { success: false, code: typeof code === 'string' ? code : fallback, error: messageOf(error) };
  }
}

const id = (value: unknown) => String(value ?? '');

export const registerVaultSyncIpc = (vault: VaultSync) => ({
  'knowledgeVault:list': () => answered('vault_list_failed', () => vault.list()),
  'knowledgeVault:connect': (_event: unknown, options: { veskId: string | null }) =>
    answered('vault_connect_failed', () => vault.connect(options)),
  'knowledgeVault:sync': (_event: unknown, source: unknown) =>
    answered('vault_sync_failed', () => vault.syncNow(id(source))),
  'knowledgeVault:revoke': (_event: unknown, source: unknown) =>
    answered('vault_revoke_failed', () => vault.revoke(id(source))),
  'knowledgeVault:writeBack': (_event: unknown, source: unknown) =>
    answered('vault_write_back_failed', () => vault.writeBack(id(source))),
  'knowledgeVault:setWriteBack': (
    _event: unknown,
    source: unknown,
    input: { enabled: boolean; memoryMirror?: boolean },
  ) => answered('vault_write_back_failed', () => vault.setWriteBack(id(source), input)),
  'knowledgeVault:revertWrite': (_event: unknown, source: unknown, write: unknown) =>
    answered('vault_revert_failed', () => vault.revertWrite(id(source), id(write))),
});
