/** Watches the folders of notes, so that Core reads an edited note again within seconds. */
import { sep } from 'node:path';
import { VAULT_LIMITS } from '../../core-contracts/knowledge/vault.ts';
import type { Cancel, Clock } from '../../shared/clock.ts';
import type { Log } from '../../shared/log.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { watchFolder } from '../shared/files/watchFolder.ts';
import { hasRefused } from './vaultClaims.ts';
import type { VaultAuthorization, VaultGrants } from './vaultGrants.ts';
import { VaultSyncError, vaultChangeRelevant } from './vaultPaths.ts';

export interface VaultWatcher {
  close(): void;
}
export type VaultWatch = (root: string, listener: (name: string | null) => void) => VaultWatcher;

const isHidden = (name: string) => name.split(sep).some(part => part.startsWith('.'));

export const defaultVaultWatch: VaultWatch = (root, heard) => watchFolder(root, { heard, isIgnored: isHidden });

export interface VaultWatchersOptions {
  active(): readonly VaultAuthorization[];
  see: VaultGrants['see'];
  /** That has changed. */
  troubled(sourceId: string): void;
  /** Core's answer, with `created`. */
  sync(sourceId: string): Promise<unknown>;
  requested(sourceId: string): void;
  watch?: VaultWatch;
  autoSyncDelayMs?: number;
  clock: Clock;
  log: Pick<Log, 'info' | 'warn'>;
}

interface Watched {
  rootPath: string;
  /** A watcher says nothing of a folder that was put in the place of its own. */
  place: string | null;
  /** What has changed there may be news to Core: nobody watched, or it could not be told. */
  isBehind: boolean;
  close(): void;
}

export function createVaultWatchers(options: VaultWatchersOptions) {
  const { active, see, troubled, sync, requested, watch: start = defaultVaultWatch, clock, log } = options;
  const { autoSyncDelayMs = VAULT_LIMITS.autoSyncDelayMs } = options;
  const watchers = new Map<string, Watched>();
  const timers = new Map<string, Cancel>();
  const running = new Set<string>();
  const queued = new Set<string>();
  const busy = new Map<string, number>();
  /** Why a folder is not watched now. */
  const unavailable = new Map<string, string>();

  function scheduleAutoSync(sourceId: string): void {
    timers.get(sourceId)?.();
    timers.set(
      sourceId,
      clock.after(autoSyncDelayMs, () => void runAutoSync(sourceId)),
    );
  }

  async function runAutoSync(sourceId: string): Promise<void> {
    timers.delete(sourceId);
    if (running.has(sourceId)) return void queued.add(sourceId);
    const watched = watchers.get(sourceId);
    if (!watched) return;
    running.add(sourceId);
    try {
      const answer = (await sync(sourceId)) as { created?: unknown } | null;
      const created = answer?.created;
      log.info(
        `Obsidian vault change detected; sync requested (${sourceId}, created=${typeof created === 'boolean' ? created : 'unknown'}).`,
      );
      watched.isBehind = false;
      requested(sourceId);
      // An earlier one still runs, and may have listed the folder before this change.
      const times = created === false ? (busy.get(sourceId) ?? 0) + 1 : 0;
      if (times > 0 && times <= VAULT_LIMITS.autoSyncBusyRetries) {
        busy.set(sourceId, times);
        queued.add(sourceId);
      } else busy.delete(sourceId);
    } catch (error) {
      const why = error instanceof VaultSyncError ? error.code : messageOf(error);
      log.warn(`Obsidian vault automatic sync failed (${sourceId}): ${why}`);
      watched.isBehind = !hasRefused(error);
      troubled(sourceId);
    } finally {
      running.delete(sourceId);
      if (queued.delete(sourceId) && watchers.has(sourceId)) scheduleAutoSync(sourceId);
    }
  }

  function stopOne(sourceId: string, watched: Watched) {
    try {
      watched.close();
    } catch {
      // It has ended by itself.
    }
    watchers.delete(sourceId);
    timers.get(sourceId)?.();
    timers.delete(sourceId);
  }

  return {
    /** `connected` was so just now: Core reads all of it by itself. */
    refresh(connected?: string): void {
      const grants = active().flatMap(one => (one.sourceId === null ? [] : [[one.sourceId, one] as const]));
      const wanted = new Map(grants);
      for (const sourceId of unavailable.keys()) if (!wanted.has(sourceId)) unavailable.delete(sourceId);
      for (const [sourceId, watched] of [...watchers]) {
        const grant = wanted.get(sourceId);
        const now = grant && see(grant);
        if (grant?.rootPath === watched.rootPath && now && !now.trouble && [null, now.place].includes(watched.place)) {
          watched.place = now.place;
          continue;
        }
        stopOne(sourceId, watched);
        if (wanted.has(sourceId)) unavailable.set(sourceId, '');
      }
      for (const [sourceId, grant] of wanted) {
        if (watchers.has(sourceId)) continue;
        const { rootPath } = grant;
        const before = unavailable.get(sourceId);
        const { trouble, place } = see(grant);
        let why: string | null = trouble;
        try {
          if (why === null) {
            const watcher = start(rootPath, name => vaultChangeRelevant(name) && scheduleAutoSync(sourceId));
            const isBehind = sourceId !== connected;
            watchers.set(sourceId, { rootPath, place, isBehind, close: () => watcher.close() });
            unavailable.delete(sourceId);
          }
        } catch (error) {
          why = messageOf(error);
        }
        // It is tried again after each poll, and a disk may be away for days.
        if (why === (before ?? null)) continue;
        troubled(sourceId);
        if (why === null) continue;
        unavailable.set(sourceId, why);
        log.warn(`Obsidian vault watcher unavailable (${sourceId}): ${why}`);
      }
    },
    /** Core can be reached. */
    catchUp(): void {
      for (const [sourceId, { isBehind }] of watchers) {
        if (isBehind && !timers.has(sourceId) && !running.has(sourceId)) scheduleAutoSync(sourceId);
      }
    },
    isBehind: (sourceId: string) => watchers.get(sourceId)?.isBehind === true,
    stop(): void {
      for (const [sourceId, watched] of [...watchers]) stopOne(sourceId, watched);
    },
  };
}
