/** Which folder of this computer belongs to which project, for every account that was signed in here. */
import { createHash } from 'node:crypto';
import { isAbsolute } from 'node:path';
import { workspaceProjectId } from '../../../core-contracts/projects/projectWorkspace.ts';
import { or, orNull, type Read, readable, record, where } from '../../../shared/reading/read.ts';
import { digest, text } from '../../../shared/reading/values.ts';
import type { KeyValueStore } from '../../shared/stores/keyValueStore.ts';

const BINDINGS = 'localFolderBindings';

const binding = record({
  id: or(text(), ''),
  ownerKey: text(),
  projectId: workspaceProjectId,
  rootPath: where(text(), isAbsolute),
  rootPathDigest: digest,
  /** Which folder of the disk it is: another one may stand at its path by now. Empty where an older version kept it. */
  rootInode: or(text(), ''),
  rootLabel: or(text(), 'folder'),
  deviceNodeId: or(text(), ''),
  lastImportId: or(text(), ''),
  lastImportAt: or(text(), ''),
  authorizedAt: or(text(), ''),
  revokedAt: orNull(text()),
});
export type FolderBinding = Read<typeof binding>;
const bindings = or(readable(binding), Object.freeze([]) as readonly FolderBinding[]);

/** What this computer knows of a project's folder. */
export interface LocalFolderInfo {
  rootLabel: string;
  lastImportAt: string | null;
  localChangesPending?: boolean;
  /** The last changes of the project could not be saved in the folder. */
  isBehind?: boolean;
  /** Changed here and in the project: the folder has kept them as they were. */
  keptFiles?: readonly string[];
  /** `runner`: the Local Runner has it, and nothing of it was imported. */
  source?: 'import' | 'runner';
}
export type LastImport = Pick<
  FolderBinding,
  'rootPath' | 'rootInode' | 'rootLabel' | 'deviceNodeId' | 'lastImportId' | 'lastImportAt'
>;

export interface FolderBindingsOptions {
  store: Pick<KeyValueStore, 'get' | 'set'>;
  /** Empty while nobody is signed in. */
  ownerKey(): string;
  now(): number;
}

export function createFolderBindings({ store, ownerKey, now }: FolderBindingsOptions) {
  const all = (): readonly FolderBinding[] => bindings(store.get(BINDINGS));
  const save = (next: readonly FolderBinding[]) => store.set(BINDINGS, next);
  const time = () => new Date(now()).toISOString();

  /** Revokes those that pass; whether there was one. */
  function revoke(isMeant: (one: FolderBinding) => boolean): boolean {
    const held = all();
    if (!held.some(one => one.revokedAt === null && isMeant(one))) return false;
    const revokedAt = time();
    save(held.map(one => (one.revokedAt === null && isMeant(one) ? { ...one, revokedAt } : one)));
    return true;
  }

  return {
    all,
    active: (): FolderBinding[] => {
      const owner = ownerKey();
      return owner === '' ? [] : all().filter(one => one.ownerKey === owner && one.revokedAt === null);
    },
    revokeProject(projectId: string): boolean {
      const owner = ownerKey();
      return owner !== '' && revoke(one => one.ownerKey === owner && one.projectId === projectId);
    },
    /** After an import: for one account a folder has one project, and a project one folder. */
    remember(of: { ownerKey: string; rootPathDigest: string; projectId: string }, last: LastImport): void {
      const { ownerKey: owner, rootPathDigest: root, projectId } = of;
      revoke(one => one.ownerKey === owner && (one.rootPathDigest === root) !== (one.projectId === projectId));
      const held = all();
      const isIt = (one: FolderBinding) =>
        one.revokedAt === null && one.ownerKey === owner && one.rootPathDigest === root && one.projectId === projectId;
      if (held.some(isIt)) {
        save(held.map(one => (isIt(one) ? { ...one, ...last } : one)));
        return;
      }
      const id = createHash('sha256').update(`${owner}:${root}:${projectId}`).digest('hex').slice(0, 24);
      save([...held, { id, ...of, ...last, authorizedAt: time(), revokedAt: null }]);
    },
  };
}
