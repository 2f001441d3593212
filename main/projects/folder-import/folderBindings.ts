/** Which folder of this computer belongs to which project, for every account that was signed in here. */
import { createHash } from 'node:crypto';
import { isAbsolute } from 'node:path';
import { workspaceProjectId } from '../../../core-contracts/projects/projectWorkspace.ts';
import { isRecord, or, orNull, type Read, readable, record, where } from '../../../shared/reading/read.ts';
import { digest, text } from '../../../shared/reading/values.ts';
import { type FolderIdentity, folderIdentity, isChosenFolder } from '../../shared/files/folderIdentity.ts';
import type { KeyValueStore } from '../../shared/stores/keyValueStore.ts';

const BINDINGS = 'localFolderBindings';

const binding = record({
  id: or(text(), ''),
  ownerKey: text(),
  projectId: workspaceProjectId,
  rootPath: where(text(), isAbsolute),
  rootPathDigest: digest,
  /** Null where an older version kept it. */
  root: orNull(folderIdentity),
  rootLabel: or(text(), 'folder'),
  deviceNodeId: or(text(), ''),
  lastImportId: or(text(), ''),
  lastImportAt: or(text(), ''),
  authorizedAt: or(text(), ''),
  revokedAt: orNull(text()),
});
export type FolderBinding = Read<typeof binding>;
const bindings = or(
  readable((value: unknown) => {
    // An older version kept the number alone.
    const number = isRecord(value) && !value['root'] ? value['rootInode'] : null;
    return binding(number ? { ...(value as object), root: { number } } : value);
  }),
  Object.freeze([]) as readonly FolderBinding[],
);

/** What this computer knows of a project's folder. */
export interface LocalFolderInfo {
  rootLabel: string;
  lastImportAt: string | null;
  localChangesPending?: boolean;
  /** The last changes of the project could not be saved in the folder. */
  isBehind?: boolean;
  /** It is not there now, or another one stands at its path. */
  isAway?: boolean;
  /** Changed here and in the project: the folder has kept them as they were. */
  keptFiles?: readonly string[];
  /** In the project alone: this system can't hold their names. */
  unheldFiles?: readonly string[];
  /** `runner`: the Local Runner has it, and nothing of it was imported. */
  source?: 'import' | 'runner';
}
export type LastImport = Pick<
  FolderBinding,
  'rootPath' | 'root' | 'rootLabel' | 'deviceNodeId' | 'lastImportId' | 'lastImportAt'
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

  const isOne = (left: FolderBinding, right: FolderBinding) =>
    left.revokedAt === right.revokedAt &&
    left.ownerKey === right.ownerKey &&
    left.rootPathDigest === right.rootPathDigest &&
    left.projectId === right.projectId;

  return {
    all,
    /** Whether its folder is there, and no other one at its path. */
    isThere: (one: FolderBinding): boolean =>
      isChosenFolder(one.rootPath, one.root, (root: FolderIdentity) =>
        save(all().map(held => (isOne(held, one) ? { ...held, root } : held))),
      ),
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
