import { homedir } from 'node:os';
import { join } from 'node:path';
import { app, shell } from 'electron';
import type { ProductContext } from '../../core-adapter/core-access/productContext.ts';
import { type FileHashStore, PersistentFileHashCache } from '../shared/files/fileHashCache.ts';
import { logger } from '../shared/platform/logger.ts';
import { pickFolder } from '../shared/processWide.wiring.ts';
import { vaultOwnerKey } from './vaultGrants.ts';
import { registerVaultSyncIpc, VaultSync, type VaultSyncOptions } from './vaultSync.ts';

export interface DesktopVaultHub
  extends Pick<VaultSyncOptions, 'store' | 'deviceNodeId' | 'coreRequest' | 'userRequest' | 'requestPoll' | 'emit'> {
  fileHashes(): FileHashStore;
  currentContextBinding(): ProductContext | null;
  /** Called after each poll of the device. */
  onPolled(listener: (outcome: { kind: string }) => void): () => void;
}

const pickVault = (startAt: string) =>
  pickFolder({
    title: 'Choose your Obsidian vault',
    startAt,
    isExisting: true,
  });

export function openDesktopVault({ fileHashes, currentContextBinding, onPolled, ...hub }: DesktopVaultHub) {
  let cache: PersistentFileHashCache | null = null;
  // Its file is large, and read only by who has a vault.
  const hashes = () => {
    cache ??= new PersistentFileHashCache(fileHashes(), 'vaults');
    return cache;
  };
  const vault = new VaultSync({
    ...hub,
    pickFolder: pickVault,
    homeDir: homedir(),
    log: logger.of('ipc'),
    hashCache: {
      scope: name => hashes().scope(name),
      replace: (name, entries) => hashes().replace(name, entries),
      drop: name => hashes().drop(name),
    },
    ownerKey() {
      const context = currentContextBinding();
      return context && vaultOwnerKey(context.contextId);
    },
    trashItem: path => shell.trashItem(path),
    defaultVaultPath: () => join(app.getPath('documents'), 'Obsidian'),
  });
  let stopListening = () => {};
  return {
    vault,
    handlers: registerVaultSyncIpc(vault),
    start(): void {
      vault.refreshWatchers();
      stopListening = onPolled(({ kind }) => void (kind === 'ok' && vault.poll()));
    },
    stop(): void {
      stopListening();
      vault.stopWatching();
    },
  };
}
