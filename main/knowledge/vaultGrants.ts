/** Which folders of notes each account has granted on this computer. A folder that the person picked is the grant. */
import { createHash } from 'node:crypto';
import { realpathSync } from 'node:fs';
import { basename, isAbsolute, parse } from 'node:path';
import { knowledgeVeskIdOf } from '../../core-adapter/knowledge/veskScope.ts';
import { VAULT_SOURCE_ID } from '../../core-contracts/knowledge/vault.ts';
import { isRecord } from '../../shared/reading/read.ts';
import { cut } from '../../shared/reading/values.ts';
import type { VaultFolderTrouble } from '../../window-contract/requests/vault.ts';
import { isInside } from '../shared/files/fileNames.ts';
import {
  createFolderSight,
  type FolderIdentity,
  folderIdentity,
  identityOf,
  isChosenFolder,
  isEmptyPlace,
} from '../shared/files/folderIdentity.ts';
import { realPathOf } from '../shared/files/realPath.ts';
import type { KeyValueStore } from '../shared/stores/keyValueStore.ts';
import { VaultSyncError } from './vaultPaths.ts';

export interface VaultAuthorization {
  id: string;
  /** The account that it belongs to. */
  ownerKey: string;
  rootPath: string;
  /** Null where an older version kept it. */
  root: FolderIdentity | null;
  /** Stands for the path at Core, which never hears of that. */
  rootHash: string;
  label: string;
  sourceId: string | null;
  authorizedAt: string;
  revokedAt: string | null;
  /** Core has not said that it knows of its end, and may keep the notes. */
  isUnconfirmed?: true;
  /** Absent for the default agent. */
  veskId?: string;
}

const STORE_KEY = 'knowledgeVaults';
const DIGEST = /^[0-9a-f]{64}$/;
const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');
const text = (value: unknown) => (typeof value === 'string' ? value : '');

export const vaultRootHash = (deviceNodeId: string, realRoot: string): string =>
  sha256(`vault-root-v1:${deviceNodeId}:${realRoot}`);
export const vaultOwnerKey = (contextId: string): string => sha256(`vault-owner-v1:${contextId}`);

function readGrant(value: unknown): VaultAuthorization[] {
  if (!isRecord(value)) return [];
  const [rootPath, rootHash, ownerKey] = [text(value['rootPath']), text(value['rootHash']), text(value['ownerKey'])];
  if (!isAbsolute(rootPath) || !DIGEST.test(rootHash) || ownerKey === '') return [];
  const sourceId = text(value['sourceId']);
  const veskId = knowledgeVeskIdOf(value);
  return [
    {
      id: text(value['id']),
      ownerKey,
      rootPath,
      root: folderIdentity(value['root']) ?? null,
      rootHash,
      label: text(value['label']) || 'Obsidian',
      sourceId: VAULT_SOURCE_ID.test(sourceId) ? sourceId : null,
      authorizedAt: text(value['authorizedAt']),
      revokedAt: text(value['revokedAt']) || null,
      ...(value['isUnconfirmed'] === true && { isUnconfirmed: true }),
      ...(veskId !== null && { veskId }),
    },
  ];
}

/** What the folder really is, when it may be a vault. */
export function validateRoot(path: string, homeDir: string): string {
  const invalid = (message: string) => new VaultSyncError('vault_root_invalid', message);
  if (!isAbsolute(path)) throw invalid('Choose a folder.');
  const [root, home] = [realFolder(path), realFolder(homeDir) ?? homeDir];
  if (root === null) throw invalid('The chosen folder is not available.');
  if (root === parse(root).root || isInside(root, home)) {
    const message = 'Choose the vault folder itself, not your home folder or a whole disk.';
    throw new VaultSyncError('vault_root_too_broad', message);
  }
  return root;
}

function realFolder(path: string): string | null {
  const real = realPathOf(path);
  return real !== null && identityOf(real) ? real : null;
}

/** On Windows older versions knew the folders of a mapped drive by its letter. */
function realPathOfOld(path: string): string | null {
  try {
    return realpathSync(path);
  } catch {
    return null;
  }
}

export interface VaultGrantsOptions {
  store: Pick<KeyValueStore, 'get' | 'set'>;
  /** Null when signed out. */
  ownerKey(): string | null;
  deviceNodeId(): string;
  /** A folder went away, or is back. */
  seenAnew?(): void;
}

const TROUBLES: Readonly<Record<VaultFolderTrouble, string>> = {
  vault_root_unavailable: 'The vault folder is not available.',
  vault_root_changed: 'The vault folder moved since it was authorized.',
};

const unavailable = () => new VaultSyncError('vault_root_unavailable', TROUBLES.vault_root_unavailable);
const notAuthorized = () =>
  new VaultSyncError('vault_not_authorized_on_device', 'This vault is not authorized on this Mac.');

export function createVaultGrants({ store, ownerKey, deviceNodeId, seenAnew }: VaultGrantsOptions) {
  /** By their root, while Core is asked: it may have work for one before its answer comes. */
  const pending = new Map<string, VaultAuthorization>();

  const all = (): VaultAuthorization[] => {
    const stored = store.get(STORE_KEY);
    return Array.isArray(stored) ? stored.flatMap(readGrant) : [];
  };
  const save = (grants: readonly VaultAuthorization[]) => store.set(STORE_KEY, grants);
  function own(): VaultAuthorization[] {
    const owner = ownerKey();
    return owner === null ? [] : all().filter(one => one.ownerKey === owner);
  }
  const active = () => own().filter(one => one.revokedAt === null);

  /** Whether it was granted for this real folder. */
  function isRootOf(grant: VaultAuthorization, path: string): boolean {
    const old = realPathOf(grant.rootPath) === path ? realPathOfOld(grant.rootPath) : null;
    return [path, old ?? path].some(form => vaultRootHash(deviceNodeId(), form) === grant.rootHash);
  }

  function look(grant: VaultAuthorization): { path: string } | { trouble: VaultFolderTrouble } {
    const path = realFolder(grant.rootPath);
    if (path === null) return { trouble: 'vault_root_unavailable' };
    // Another folder would be taken for one whose notes were deleted.
    const isThere =
      isRootOf(grant, path) &&
      isChosenFolder(path, grant.root, root => {
        if (grant.sourceId !== null) save(all().map(one => (one.id === grant.id ? { ...one, root } : one)));
      });
    return isThere ? { path } : { trouble: 'vault_root_changed' };
  }

  const sight = createFolderSight(path => {
    // One of an older version takes its identity.
    for (const one of active()) if (one.rootPath === path && !one.root?.born) look(one);
    seenAnew?.();
  });

  return {
    pending,
    all,
    save,
    own,
    active,
    /** Core has forgotten the notes of a vault, or they are its own again. */
    confirm: (sourceId: string) =>
      save(
        all().map(one => {
          const { isUnconfirmed: _, ...rest } = one;
          return one.sourceId === sourceId ? rest : one;
        }),
      ),
    /** For what is shown and watched: why nothing may be done in its folder, as it was last seen. */
    see(grant: VaultAuthorization): { trouble: VaultFolderTrouble | null; place: string | null } {
      const { isThere, place } = sight(grant.rootPath, grant.root);
      const trouble = place === null ? 'vault_root_unavailable' : 'vault_root_changed';
      return { trouble: isThere ? null : trouble, place };
    },
    grantFor(sourceId: string): VaultAuthorization & { sourceId: string } {
      const found = VAULT_SOURCE_ID.test(sourceId) ? active().find(one => one.sourceId === sourceId) : undefined;
      if (!found) throw notAuthorized();
      return { ...found, sourceId };
    },
    /** The grant for a folder: the one that is there already, or a new one. */
    grantOf(rootPath: string, owner: string, veskId: string | null, now: string): VaultAuthorization {
      const rootHash = vaultRootHash(deviceNodeId(), rootPath);
      const held = active().find(
        one => one.sourceId !== null && (one.veskId ?? null) === veskId && isRootOf(one, rootPath),
      );
      if (held && isEmptyPlace(rootPath, held.root)) throw unavailable();
      // The person has chosen it again, whatever stood there before.
      const root = identityOf(rootPath);
      if (held) return { ...held, root };
      return {
        id: sha256(`${owner}:${rootHash}:${veskId ?? ''}:${now}`).slice(0, 24),
        ownerKey: owner,
        rootPath,
        root,
        rootHash,
        sourceId: null,
        authorizedAt: now,
        revokedAt: null,
        label: cut(basename(rootPath).normalize('NFC'), 120) || 'Obsidian',
        ...(veskId !== null && { veskId }),
      };
    },
    /** Where a task works. Asked anew before each step that leads out of here, or into the folder. */
    rootFor(rootHash: string, sourceId: string): string {
      const connecting = pending.get(rootHash)?.ownerKey === ownerKey() ? pending.get(rootHash) : undefined;
      const held = active().find(one => one.rootHash === rootHash && one.sourceId === sourceId);
      const isChosenAnew = connecting?.sourceId === null || connecting?.sourceId === sourceId;
      // Core may give a folder that is connected again another number, and ask for its notes before it has told it.
      const grant = isChosenAnew ? connecting : (held ?? connecting);
      if (!grant) throw notAuthorized();
      const found = look(grant);
      if ('trouble' in found) throw new VaultSyncError(found.trouble, TROUBLES[found.trouble]);
      return found.path;
    },
  };
}
export type VaultGrants = ReturnType<typeof createVaultGrants>;
