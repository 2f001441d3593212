/**
 * Folders of this computer as projects at Core. The person's choice in the system's box is the permission; the path is for
 * this computer alone, and neither Core nor a page ever learns it.
 */
import { createHash, randomUUID } from 'node:crypto';
import fs from 'node:fs/promises';
import { dirname, isAbsolute, relative, sep } from 'node:path';
import { signedDeviceRoutes } from '../../../core-contracts/device-node/routes.ts';
import { workspaceCheckpointId, workspaceProjectId } from '../../../core-contracts/projects/projectWorkspace.ts';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import type { Log } from '../../../shared/log.ts';
import { isRecord, type JsonRecord, or, own, readable } from '../../../shared/reading/read.ts';
import { digest, text } from '../../../shared/reading/values.ts';
import { createWorkInTurn } from '../../../shared/workByKey.ts';
import type {
  LocalFolderImportProgress,
  LocalFolderImportSummary,
  ProjectSummary,
} from '../../../window-contract/requests/projects.ts';
import { fileOfHashKey, type PersistentFileHashCache } from '../../shared/files/fileHashCache.ts';
import { createFolderSight, identityOf, isEmptyPlace, isSameFolder } from '../../shared/files/folderIdentity.ts';
import type { KeyValueStore } from '../../shared/stores/keyValueStore.ts';
import { LocalFolderImportError } from '../../shared/stores/localFolderImportError.ts';
import { createFolderBindings, type FolderBinding, type LocalFolderInfo } from './folderBindings.ts';
import {
  buildLocalFolderSnapshot,
  FOLDER_CHANGING,
  type LocalFolderSnapshot,
  scanLocalFolder,
} from './folderSnapshot.ts';
import { createFolderWatch, type FolderWatchOptions, type LocalChanges, type SelfWrite } from './folderWatch.ts';
import {
  buildLocalFolderImportRequest,
  importBody,
  labelsOf,
  localFolderRootPathDigest,
  parseLocalFolderImportResponse,
} from './localImportRequest.ts';

const MAX_NAMED_FILES = 50;

export interface LocalFolderProjectsOptions {
  store: Pick<KeyValueStore, 'get' | 'set'>;
  /** Without it everything is read each time. */
  hashCache?: Pick<PersistentFileHashCache, 'scope' | 'replace'>;
  /** Null or empty while nobody is signed in. */
  ownerKey(): string | null;
  deviceId(): string;
  deviceNodeId(): string;
  rootKey(): Uint8Array;
  pickFolder(startAt: string): Promise<string | null>;
  home: string;
  /** Signed with the key of this device. */
  importRequest(path: string, bodyText: string, idempotencyKey: string): Promise<{ status: number; data: unknown }>;
  emit(event: LocalFolderImportProgress): void;
  log: Pick<Log, 'info' | 'warn'>;
  watcher?: FolderWatchOptions['watcher'];
  onLocalChanges?: FolderWatchOptions['onChanged'];
  clock?: Clock;
}

/** What the last save from Core left in a folder. */
export interface WriteBack {
  checkpointId: string;
  /** By path inside the project. */
  digests: Record<string, string>;
}

/** What a save has put into a folder, by path inside the project; null for what it has deleted. */
export type Landed = Readonly<Record<string, string | null>>;

export type LocalFolderProjects = ReturnType<typeof createLocalFolderProjects>;

const WRITE_BACKS = 'localFolderWriteBacks';
/** A folder that never comes to rest is not waited for. */
const TRIES = 3;
/** Core no longer binds the folder to the project. */
const REVOKED: ReadonlySet<string> = new Set([
  ...['local_import_binding_revoked', 'project_workspace_archived', 'local_import_not_local_project'],
  'project_workspace_not_found',
]);

/** Of the hashes of a folder's files. */
const scopeOf = (rootPathDigest: string) => `local-folder:${rootPathDigest}`;

const fail = (code: string, message: string, status: number | null = null) =>
  new LocalFolderImportError(code, message, status);
const notSignedIn = () => fail('not_signed_in', 'Sign in to VeskBrell first.');

function failureOf(error: unknown): LocalFolderImportError {
  if (error instanceof LocalFolderImportError) return error;
  const told = Object(error) as { code?: unknown; status?: unknown; message?: unknown };
  const code = typeof told.code === 'string' && told.code !== '' ? told.code : 'local_import_failed';
  const status = typeof told.status === 'number' ? told.status : null;
  return fail(code, typeof told.message === 'string' ? told.message : String(error), status);
}

export function createLocalFolderProjects(options: LocalFolderProjectsOptions) {
  const { store, hashCache, deviceId, deviceNodeId, rootKey, pickFolder, home, importRequest, log } = options;
  const { clock = systemClock, watcher, onLocalChanges } = options;
  const ownerKey = () => options.ownerKey() ?? '';
  const bindings = createFolderBindings({ store, ownerKey, now: () => clock.now() });
  const sight = createFolderSight(path => {
    watch.refresh();
    for (const one of bindings.active().filter(({ rootPath }) => rootPath === path)) {
      if (!one.root?.born) bindings.isThere(one);
      onLocalChanges?.(one.projectId, watch.changesFor(one.projectId) !== null);
    }
  });
  const watch = createFolderWatch({
    clock,
    ...(watcher !== undefined && { watcher }),
    onChanged: (projectId, pending) => void (workspaceProjectId(projectId) && onLocalChanges?.(projectId, pending)),
    wanted() {
      const bound = bindings.active().flatMap(({ rootPath, root, projectId }) => {
        const { isThere, place } = sight(rootPath, root);
        return isThere ? [[rootPath, { projectId, place }] as const] : [];
      });
      return new Map([...reading, ...bound]);
    },
  });
  let isRunning = false;
  /** By folder. A snapshot that is taken while a save writes there would tell Core that its newest changes were undone. */
  const inTurn = createWorkInTurn<string>();
  /** The folder of the running import, which may have no project yet: what is edited there meanwhile counts too. */
  const reading = new Map<string, { projectId: string; place: null }>();

  const activeOf = (projectId: unknown): FolderBinding | null =>
    (workspaceProjectId(projectId) && bindings.active().find(one => one.projectId === projectId)) || null;

  const realFolder = async (path: string): Promise<string | null> => {
    const real = await fs.realpath(path).catch(() => null);
    const stats = real === null ? null : await fs.stat(real).catch(() => null);
    return stats?.isDirectory() ? real : null;
  };

  async function checkRoot(path: string): Promise<string> {
    if (!isAbsolute(path)) throw fail('local_folder_invalid', 'Choose a folder.');
    const real = await realFolder(path);
    if (real === null) throw fail('local_folder_invalid', 'The chosen folder is not available.');
    const homes = [home, await fs.realpath(home).catch(() => home)];
    const holds = (inner: string) => {
      const way = relative(real, inner);
      return way === '' || !(way === '..' || way.startsWith(`..${sep}`) || isAbsolute(way));
    };
    if (dirname(real) === real || homes.some(holds)) {
      throw fail('local_folder_too_broad', 'Choose a project folder, not your home folder or a whole disk.');
    }
    return real;
  }

  function signedIn(): string {
    const owner = ownerKey();
    if (owner === '') throw notSignedIn();
    return owner;
  }

  const unavailable = () => fail('local_folder_unavailable', 'The project folder is not available on this Mac.');
  const moved = () =>
    fail('local_folder_moved', 'The project folder moved since it was imported. Open it again as a local project.');

  type Tell = (fact: object) => void;

  /**
   * What the folder held when Core last took it, by path. It is known until Core has the next snapshot: what the person has
   * deleted since would come back with a save.
   */
  const lastTaken = (scope: string) =>
    new Map([...(hashCache?.scope(scope) ?? [])].map(entry => [fileOfHashKey(entry[0]).path, entry])).values();

  /** Somebody may be working in the folder: a snapshot is of one moment, or is taken again. */
  async function snapshotOf(root: string, scope: string, tell: Tell): Promise<LocalFolderSnapshot> {
    for (let left = TRIES; ; left--) {
      try {
        const scan = await scanLocalFolder(root, { log, onProgress: scanned => tell({ phase: 'scanning', scanned }) });
        const snapshot = await buildLocalFolderSnapshot(root, scan, {
          hashCache: hashCache?.scope(scope) ?? new Map(),
          onProgress: (processed, total) => tell({ phase: 'reading', processed, total }),
        });
        hashCache?.replace(scope, [...snapshot.usedHashes, ...lastTaken(scope)]);
        return snapshot;
      } catch (error) {
        if (left <= 1 || failureOf(error).code !== FOLDER_CHANGING) throw error;
      }
    }
  }

  async function send(path: string, bodyText: string, projectId: string | null): Promise<unknown> {
    try {
      return (await importRequest(path, bodyText, `brell-local-import:${randomUUID()}`)).data;
    } catch (error) {
      const failure = failureOf(error);
      if (projectId !== null && REVOKED.has(failure.code)) revokeProject(projectId);
      throw failure;
    }
  }

  /** `owner`: who chose the folder. */
  async function run(owner: string, root: string, pinned: string | null): Promise<LocalFolderImportSummary> {
    if (isRunning) throw fail('local_import_in_progress', 'Another local folder import is still running.');
    if (ownerKey() !== owner) throw notSignedIn();
    isRunning = true;
    return inTurn(root, () => take(owner, root, pinned));
  }

  async function take(owner: string, root: string, pinned: string | null): Promise<LocalFolderImportSummary> {
    const kind = pinned === null ? 'import' : 'resync';
    const requestId = randomUUID();
    const { title, rootLabel } = labelsOf(root);
    // Whoever else is here by now neither chose this folder nor may learn of it.
    const isTheirs = () => ownerKey() === owner;
    const tell = (fact: object, projectId = pinned) => {
      if (isTheirs()) options.emit({ requestId, kind, rootLabel, projectId, ...fact } as LocalFolderImportProgress);
    };
    try {
      // It may have waited for a save.
      if (!isTheirs()) throw notSignedIn();
      const rootPathDigest = localFolderRootPathDigest(rootKey(), root);
      const bound = bindings.active().find(one => one.rootPathDigest === rootPathDigest);
      if (bound && isEmptyPlace(root, bound.root)) throw unavailable();
      const chosen = identityOf(root);
      const heardAs = pinned ?? bound?.projectId ?? requestId;
      reading.set(root, { projectId: heardAs, place: null });
      watch.refresh();
      tell({ phase: 'scanning', scanned: 0 });
      // Only what was counted before the scan is surely in the snapshot.
      const before = await watch.settle(heardAs);
      const snapshot = await snapshotOf(root, scopeOf(rootPathDigest), tell);
      const request = buildLocalFolderImportRequest({
        title,
        rootLabel,
        rootPathDigest,
        deviceId: deviceId(),
        snapshot,
      });
      const bodyText = await importBody(request);
      if (!isTheirs()) throw notSignedIn();
      // What is missing from the snapshot is deleted at Core: its drive may have gone since it was asked for.
      const known = (pinned !== null && activeOf(pinned)?.root) || chosen;
      if (!known || !isSameFolder(snapshot.root, known)) throw moved();
      tell({ phase: 'uploading', total: request.files.length });
      const { importFolder, importFolderAgain } = signedDeviceRoutes;
      const path = pinned === null ? importFolder.path() : importFolderAgain.path({ projectId: pinned });
      const node = deviceNodeId();
      const data = await send(path, bodyText, pinned);
      const answer = parseLocalFolderImportResponse(data, { deviceNodeId: node, projectId: pinned });
      const summary = { ...answer, unnamed: snapshot.unnamed.slice(0, MAX_NAMED_FILES) };
      const { projectId, importId: lastImportId, importedAt: lastImportAt, counts, manifest } = summary;
      bindings.remember(
        { ownerKey: owner, rootPathDigest, projectId },
        {
          rootPath: root,
          root: snapshot.root,
          rootLabel: summary.rootLabel || 'folder',
          deviceNodeId: node,
          lastImportId,
          lastImportAt,
        },
      );
      hashCache?.replace(scopeOf(rootPathDigest), snapshot.usedHashes);
      noteOfSave(projectId, { importedSince: true, kept: [], landed: {}, begun: {} }, owner);
      watch.rename(heardAs, projectId);
      watch.forget(projectId, before);
      const { ignoredCount, truncated } = manifest;
      const facts = `${JSON.stringify(counts)} ignored=${ignoredCount} truncated=${truncated}`;
      log.info(`Local folder ${kind} ${lastImportId} → ${projectId}: ${facts}`);
      if (!isTheirs()) throw notSignedIn();
      tell({ phase: 'succeeded', result: summary }, projectId);
      return summary;
    } catch (error) {
      const failure = failureOf(error);
      log.warn(`Local folder ${kind} failed: ${failure.code}`);
      tell({ phase: 'failed', failureCode: failure.code, message: failure.message });
      throw failure;
    } finally {
      isRunning = false;
      reading.clear();
      watch.forget(requestId);
      watch.refresh();
    }
  }

  function revokeProject(projectId: string): boolean {
    const wasBound = bindings.revokeProject(projectId);
    watch.forget(projectId);
    watch.refresh();
    return wasBound;
  }

  const writeBackKey = (projectId: string, owner = ownerKey()) =>
    createHash('sha256').update(`${owner}:${projectId}`).digest('hex').slice(0, 32);
  const writeBacks = () => {
    const held = store.get(WRITE_BACKS);
    return isRecord(held) ? held : {};
  };

  const lastSave = (projectId: string, owner?: string) => {
    const saved = own(writeBacks(), writeBackKey(projectId, owner));
    return isRecord(saved) ? saved : { importedSince: true };
  };
  const entriesIn = (digests: unknown) => (isRecord(digests) ? Object.entries(digests) : []);
  const isImportedSince = (projectId: string) => lastSave(projectId)['importedSince'] === true;

  /**
   * `importedSince`: an import has looked at the folder since the last save. `isBehind`: a later save has failed, and `landed`
   * is what it has changed in the folder all the same. `begun`: what the last one was to change, until it is done.
   */
  function noteOfSave(
    projectId: string,
    note:
      | { importedSince: true; kept: []; landed: Landed; begun: Landed }
      | { isBehind: true; landed: Landed }
      | { begun: Landed },
    owner = ownerKey(),
  ) {
    const record = { ...lastSave(projectId, owner), ...note };
    store.set(WRITE_BACKS, { ...writeBacks(), [writeBackKey(projectId, owner)]: record });
  }

  return {
    /** Null when the person closed the box. */
    async importFromPicker(): Promise<LocalFolderImportSummary | null> {
      const owner = signedIn();
      const picked = await pickFolder(home);
      return picked === null ? null : run(owner, await checkRoot(picked), null);
    },

    async resync(projectId: unknown): Promise<LocalFolderImportSummary> {
      const id = workspaceProjectId(projectId);
      if (!id) throw fail('project_workspace_not_found', 'Unknown project.');
      const owner = signedIn();
      const binding = activeOf(id);
      if (!binding) {
        const message = 'This project was imported from a folder on another device.';
        throw fail('local_folder_not_on_this_device', message);
      }
      const real = await realFolder(binding.rootPath);
      if (real === null) throw unavailable();
      // Another folder at the same path would empty the project: a new one, or that of a disk which is not there.
      if (!bindings.isThere(binding) || localFolderRootPathDigest(rootKey(), real) !== binding.rootPathDigest) {
        throw moved();
      }
      return run(owner, real, id);
    },

    all: bindings.all,
    active: bindings.active,
    /** For the signed-in person's own chat on this computer. Nothing that is driven from afar may read there. */
    authorizedRoots: (): string[] =>
      bindings
        .active()
        .filter(bindings.isThere)
        .map(one => one.rootPath),
    rootFor(projectId: unknown): string | null {
      watch.refresh();
      return activeOf(projectId)?.rootPath ?? null;
    },
    /** Whether that folder is there: at its path may stand another one, or none. */
    isRootThere(projectId: unknown): boolean {
      const binding = activeOf(projectId);
      return binding !== null && bindings.isThere(binding);
    },
    infoFor(projectId: unknown): LocalFolderInfo | null {
      watch.refresh();
      const binding = activeOf(projectId);
      if (!binding) return null;
      const saved = own(writeBacks(), writeBackKey(binding.projectId));
      const keptFiles = namedIn(saved, 'kept');
      const localChangesPending = keptFiles.length > 0 || watch.changesFor(binding.projectId) !== null;
      return {
        rootLabel: binding.rootLabel,
        lastImportAt: binding.lastImportAt || null,
        localChangesPending,
        isBehind: isRecord(saved) && saved['isBehind'] === true,
        isAway: !sight(binding.rootPath, binding.root).isThere,
        keptFiles,
        unheldFiles: namedIn(saved, 'unheld'),
      };
    },
    revokeProject,
    busy: (): boolean => isRunning,

    /** Counts what was heard so far, and gives how many changes wait. */
    settleLocalChanges: watch.settle,
    localChangesFor: (projectId: string): LocalChanges | null => watch.changesFor(projectId),
    refreshWatchers: watch.refresh,
    stopWatching: watch.stop,

    ownerKey,
    /** For a save: it waits while the folder is imported, and an import waits for it. */
    inTurn: <Result>(projectId: string, save: () => Promise<Result>): Promise<Result> =>
      inTurn(activeOf(projectId)?.rootPath ?? projectId, save),
    /** Called before the first file of a save is moved, with all that it will write. */
    noteSelfWrites: watch.noteSelfWrites,
    lastWriteBack(projectId: string): WriteBack | null {
      const held = ownerKey() === '' ? null : own(writeBacks(), writeBackKey(projectId));
      if (!isRecord(held)) return null;
      const checkpointId = workspaceCheckpointId(held['checkpointId']);
      const { digests } = held;
      if (!checkpointId || !isRecord(digests)) return null;
      const read = Object.entries(digests).filter((pair): pair is [string, string] => digest(pair[1]) !== undefined);
      return { checkpointId, digests: Object.fromEntries(read) };
    },
    /**
     * Before a save. What lay in another folder of the project says nothing of this one: its files would look as if the person
     * had deleted them.
     */
    enterFolder(projectId: string, place: string, owner = ownerKey()): void {
      if (!workspaceProjectId(projectId)) return;
      const saved: JsonRecord = lastSave(projectId, owner);
      const record = (saved['place'] ?? place) === place ? saved : { importedSince: true };
      store.set(WRITE_BACKS, { ...writeBacks(), [writeBackKey(projectId, owner)]: { ...record, place } });
    },
    noteBegunSave(projectId: string, begun: Landed, owner = ownerKey()): void {
      if (Object.keys(begun).length > 0) noteOfSave(projectId, { begun }, owner);
    },
    lastBegun: (projectId: string): ReadonlyMap<string, unknown> =>
      new Map(entriesIn((lastSave(projectId) as JsonRecord)['begun'])),
    /** `landed`: what it has changed before it failed. None of it is an edit of the person. */
    noteFailedSave(projectId: string, landed: Landed, owner = ownerKey()): void {
      if (owner === '' || (!activeOf(projectId) && Object.keys(landed).length === 0)) return;
      const before = (lastSave(projectId, owner) as JsonRecord)['landed'];
      noteOfSave(
        projectId,
        { isBehind: true, landed: { ...(isRecord(before) && before), ...landed } as Landed },
        owner,
      );
      if (activeOf(projectId)) onLocalChanges?.(projectId, watch.changesFor(projectId) !== null);
    },
    isImportedSince,
    /** What saves have left in the folder that no import has looked at since, by path inside the project. */
    lastSaved(projectId: string): ReadonlyMap<string, unknown> {
      const { digests, landed } = lastSave(projectId) as JsonRecord;
      return new Map([...(isImportedSince(projectId) ? [] : entriesIn(digests)), ...entriesIn(landed)]);
    },
    /** What lay in the folder when it was last saved to or imported, by path inside the project. */
    lastInFolder(projectId: string): ReadonlyMap<string, unknown> {
      const { digests, landed } = lastSave(projectId) as JsonRecord;
      const binding = activeOf(projectId);
      const scanned = binding && hashCache?.scope(scopeOf(binding.rootPathDigest));
      const imported = [...(scanned ?? [])].map(([key, hash]) => [fileOfHashKey(key).path, hash] as const);
      return new Map([...(isImportedSince(projectId) ? imported : entriesIn(digests)), ...entriesIn(landed)]);
    },
    /** Called when a save is done: a later one then tells what the person changed since. */
    recordWriteBack(
      projectId: string,
      {
        owner = ownerKey(),
        checkpointId,
        digests,
        written,
        kept = [],
        unheld = [],
        importedSince = false,
      }: WriteBack & {
        /** Whose folder it was when the save began. */
        owner?: string;
        written: readonly SelfWrite[];
        /** Files that the person had changed, too, and which therefore stayed as they were. */
        kept?: readonly string[];
        /** Files whose names this system can't hold. */
        unheld?: readonly string[];
        /** What was saved is older than the last import, which knows better what lay in the folder. */
        importedSince?: boolean;
      },
    ) {
      watch.noteSelfWrites(projectId, written);
      if (owner !== '' && workspaceCheckpointId(checkpointId)) {
        const at = new Date(clock.now()).toISOString();
        const before = own(writeBacks(), writeBackKey(projectId, owner));
        // They wait for the next import, whatever else is saved until then.
        const allKept = [...new Set([...namedIn(before, 'kept'), ...kept])].slice(0, MAX_NAMED_FILES);
        const record = {
          checkpointId,
          digests,
          at,
          kept: allKept,
          unheld: unheld.slice(0, MAX_NAMED_FILES),
          place: isRecord(before) ? before['place'] : undefined,
          ...(importedSince && { importedSince }),
        };
        store.set(WRITE_BACKS, { ...writeBacks(), [writeBackKey(projectId, owner)]: record });
        const hadUnheld = namedIn(before, 'unheld').length > 0;
        if (kept.length > 0 || unheld.length > 0 || hadUnheld || (isRecord(before) && before['isBehind'])) {
          onLocalChanges?.(projectId, allKept.length > 0 || watch.changesFor(projectId) !== null);
        }
      }
      watch.refresh();
    },
  };
}

const readNames = or(readable(text(), { keep: MAX_NAMED_FILES }), []);
const namedIn = (saved: unknown, list: 'kept' | 'unheld'): readonly string[] =>
  isRecord(saved) ? readNames(own(saved, list))! : [];

/** The project as the window lists it. */
export function localFolderImportProject(summary: LocalFolderImportSummary, now = Date.now()): ProjectSummary {
  const { project, rootLabel, importedAt } = summary;
  const timeOf = (text: string) => Date.parse(text) || now;
  return {
    id: project.projectId,
    label: project.title,
    createdAt: timeOf(project.createdAt),
    updatedAt: timeOf(project.updatedAt),
    rootPath: null,
    localFolder: {
      rootLabel,
      onThisDevice: true,
      writeBackEnabled: true,
      lastImportAt: Date.parse(importedAt) || null,
    },
  };
}
