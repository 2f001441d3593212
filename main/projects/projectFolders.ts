/** Makes folders for projects that need one on this computer, and moves them into a folder of the person's own. */
import { randomBytes } from 'node:crypto';
import { lstatSync, mkdirSync, statSync } from 'node:fs';
import fs from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, resolve, sep } from 'node:path';
import {
  FOLDER_AUTO_CREATE_LIMITS,
  PROJECT_FOLDER_DEFAULT_DIR,
  projectFolderSlug,
  readFolderAutoCreatePendingList,
} from '../../core-adapter/projects/projectFolderContracts.ts';
import type { PrivateFiles } from '../../shared/files/privateFiles.ts';
import type { Log } from '../../shared/log.ts';
import { isRecord, own, readable } from '../../shared/reading/read.ts';
import { object } from '../../shared/reading/values.ts';
import type { ProjectFolderMigration, ProjectsRoot } from '../../window-contract/requests/runner/projectFolders.ts';
import { codeOfFailure, hostError } from '../runner/connection/hostError.ts';
import type { FolderBinding } from '../runner/folders/folderBinding.ts';
import type { FolderRecords } from '../runner/folders/folderRecords.ts';
import type { FolderAutoCreate, ProjectFolderCreator } from '../runner/folders/projectFolderSync.ts';
import { displayPath } from '../shared/files/fileNames.ts';
import {
  type FolderIdentity,
  folderIdentity,
  holdsSomething,
  identityOf,
  isChosenFolder,
  isSameFolder,
} from '../shared/files/folderIdentity.ts';
import { flushFiles } from '../shared/files/stagedFiles.ts';
import { type Merge, type MergeCounts, mergeFolder } from './folderMerge.ts';

interface AutoCreated {
  projectId: string;
  path: string;
  /** Which folder it was made in: where that is missing, nothing can be said of the folder itself. */
  within: FolderIdentity | null;
  /** Null until it is bound. */
  rootId: string | null;
  createdAt: number;
  /** Of a migration that was begun: Core knows a repeated one by it. */
  migrationId?: string;
  /** Where it went, and its folders that had to take another name there. */
  into?: string;
  renamed?: Record<string, string>;
}

export interface ProjectFoldersOptions {
  statePath: string;
  files: Pick<PrivateFiles, 'readJson' | 'writeJson'>;
  home: string;
  documentsDir(): string;
  pickFolder(of: { title: string; startAt: string }): Promise<string | null>;
  records: Pick<FolderRecords, 'bindingForProject' | 'emitBindings' | 'isRootThere'>;
  binding: Pick<FolderBinding, 'refuseProtected' | 'checkMove' | 'bindPickedFolder' | 'rebindToPath'>;
  log: Pick<Log, 'info' | 'warn'>;
  now?: () => number;
}

export interface ProjectFolders extends ProjectFolderCreator {
  projectsRoot(): ProjectsRoot;
  /** Null when the person closed the box. */
  chooseProjectsRoot(): Promise<ProjectsRoot | null>;
  resetProjectsRoot(): ProjectsRoot;
  bindMigrate(rootId: string): Promise<ProjectFolderMigration>;
}

const isPath = (value: unknown): value is string => typeof value === 'string' && isAbsolute(value);
const autoCreatedList = readable((value: unknown) =>
  isRecord(value) && typeof value['projectId'] === 'string' && isPath(value['path'])
    ? ({ ...value, within: folderIdentity(value['within']) ?? null } as unknown as AutoCreated)
    : undefined,
);
const isWithin = (root: string, path: string) =>
  path === root || path.startsWith(root.endsWith(sep) ? root : root + sep);
const isThere = (path: string) => lstatSync(path, { throwIfNoEntry: false }) !== undefined;

export function createProjectFolders(options: ProjectFoldersOptions): ProjectFolders {
  const { statePath, files, home, documentsDir, pickFolder, records, binding, log, now = Date.now } = options;
  const found = files.readJson(statePath);
  const kept = object(found.state === 'found' ? found.value : null) ?? {};
  const root = own(kept, 'projectsRoot');
  let state = {
    projectsRoot: isPath(root) ? resolve(root) : null,
    /** Of a chosen one. */
    rootIdentity: folderIdentity(own(kept, 'rootIdentity')) ?? null,
    autoCreated: autoCreatedList(own(kept, 'autoCreated')) ?? [],
  };
  const creating = new Map<string, Promise<Created>>();

  function write(changes: Partial<typeof state>) {
    const next = { ...state, ...changes };
    files.writeJson(statePath, { v: 1, ...next });
    state = next;
  }
  const ofProject = (projectId: string) => state.autoCreated.find(one => one.projectId === projectId);
  const forget = (projectId: string) =>
    write({ autoCreated: state.autoCreated.filter(one => one.projectId !== projectId) });
  function put(made: AutoCreated): AutoCreated {
    const others = state.autoCreated.filter(one => one.projectId !== made.projectId);
    write({ autoCreated: [...others, made] });
    return made;
  }

  const defaultRoot = () => join(documentsDir(), PROJECT_FOLDER_DEFAULT_DIR);
  const currentRoot = () => state.projectsRoot ?? defaultRoot();
  const projectsRoot = (): ProjectsRoot => ({
    displayPath: displayPath(currentRoot(), home),
    isDefault: state.projectsRoot === null,
  });

  /** What is made in the place of a drive that is gone is lost once it comes back. */
  function requireRoot() {
    const { projectsRoot: chosen, rootIdentity } = state;
    const isIt = chosen === null || isChosenFolder(chosen, rootIdentity, now => write({ rootIdentity: now }));
    if (!isIt) throw hostError('projects_root_unavailable');
  }
  /** Whether its drive is there: else a folder that is missing or empty was not deleted. */
  const isPlaceThere = ({ projectId, path, within }: AutoCreated) =>
    isChosenFolder(dirname(path), within, now =>
      write({
        autoCreated: state.autoCreated.map(one => (one.projectId === projectId ? { ...one, within: now } : one)),
      }),
    );

  function freeFolder(slug: string): string {
    requireRoot();
    const isTaken = (path: string) => isThere(path) || state.autoCreated.some(one => resolve(one.path) === path);
    for (let number = 1; number <= FOLDER_AUTO_CREATE_LIMITS.nameAttempts; number++) {
      const path = resolve(currentRoot(), number === 1 ? slug : `${slug} ${number}`);
      if (!isTaken(path)) return path;
    }
    throw hostError('project_folder_name_exhausted');
  }

  interface Created {
    rootId: string;
    workspaceBindingId: string | null;
    displayPath: string;
    folderName: string;
    created: boolean;
  }

  async function create({ projectId, slug }: FolderAutoCreate): Promise<Created> {
    const bound = records.bindingForProject(projectId);
    if (bound) {
      const { rootId, workspaceBindingId, label } = bound;
      return { rootId, workspaceBindingId, displayPath: bound.displayPath || label, folderName: label, created: false };
    }
    const earlier = ofProject(projectId);
    if (earlier && !holdsSomething(earlier.path) && !isPlaceThere(earlier)) throw hostError('binding_root_unavailable');
    const isKept = earlier && statSync(earlier.path, { throwIfNoEntry: false })?.isDirectory();
    const path = isKept ? earlier.path : freeFolder(projectFolderSlug(slug));
    mkdirSync(path, { recursive: true });
    const isReused = earlier?.path === path;
    // Noted before it is bound: a failure leaves one folder, which the next attempt takes up.
    const made = { projectId, path, within: identityOf(dirname(path)), createdAt: now() };
    put(isReused ? (ofProject(projectId) ?? earlier) : { ...made, rootId: null });
    const { rootId, workspaceBindingId } = await binding.bindPickedFolder(path, projectId);
    put({ ...(ofProject(projectId) ?? made), rootId });
    // The window heard of the folder before it was known as one that was made here.
    records.emitBindings();
    log.info(`Project folder auto-created for ${projectId.slice(0, 26)}… (${isReused ? 'reused' : 'new'}).`);
    return {
      rootId,
      workspaceBindingId,
      displayPath: displayPath(path, home),
      folderName: basename(path),
      created: !isReused,
    };
  }

  /** Removes the created folder, after taking over what a run wrote into it meanwhile. */
  async function removeSource(record: AutoCreated, known: FolderIdentity | null, target: string, merge: Merge) {
    const source = resolve(record.path);
    const facts = lstatSync(source, { throwIfNoEntry: false });
    if (!facts) return isPlaceThere(record);
    // The person put a link in its place: what it leads to is theirs.
    if (facts.isSymbolicLink()) return false;
    const aside = `${source}.${randomBytes(4).toString('hex')}`;
    try {
      await fs.rename(source, aside);
      // Only what was copied goes, and not what stands in its place by now.
      const found = identityOf(aside);
      if (!known || !found || !isSameFolder(found, known)) throw hostError('binding_root_unavailable');
      await mergeFolder(aside, target, merge);
      await flushFiles(merge.copies);
      await fs.rm(aside, { recursive: true });
      return true;
    } catch (error) {
      log.warn(`Auto-created project folder not deleted after migrate (${codeOfFailure(error, 'error')}).`);
      await fs.rename(aside, source).catch(() => {});
      return false;
    }
  }

  async function migrateTo(record: AutoCreated, target: string): Promise<ProjectFolderMigration> {
    const { rootId, path, projectId } = record;
    if (!rootId) throw hostError('project_folder_not_bound');
    const source = await fs.realpath(path).catch(() => resolve(path));
    const into = await fs.realpath(target).catch(() => {
      throw hostError('migrate_target_missing');
    });
    if (isWithin(source, into) || isWithin(into, source)) throw hostError('migrate_target_invalid');
    const isIts = () => records.isRootThere(projectId) === true || (!holdsSomething(source) && isPlaceThere(record));
    if (!isIts()) throw hostError('binding_root_unavailable');
    const known = identityOf(source);

    const counts: MergeCounts = { movedFiles: 0, conflictCopies: 0, identicalSkipped: 0 };
    const migrationId = record.migrationId ?? `fb2_${randomBytes(12).toString('hex')}`;
    const renamed = record.into === into ? { ...record.renamed } : {};
    const merge: Merge = { counts, renamed, seen: new Map(), copies: [] };
    try {
      if (known) await mergeFolder(source, into, merge);
      // A drive that went meanwhile has taken files along.
      if (!isIts()) throw hostError('binding_root_unavailable');
    } finally {
      put({ ...(ofProject(projectId) ?? record), migrationId, into, renamed });
    }
    const { movedFiles, conflictCopies, identicalSkipped } = counts;
    const { binding: moved, sourceRemovable } = await binding.rebindToPath(rootId, target, {
      migrationId,
      report: {
        copiedFiles: movedFiles,
        identicalFiles: identicalSkipped,
        conflictsKept: conflictCopies,
        autoFolderRemoved: true,
      },
    });
    // From here on the project is in the person's folder, whatever becomes of the first one.
    put({ ...(ofProject(projectId) ?? record), rootId: null });
    records.emitBindings();
    const sourceDeleted = sourceRemovable && (await removeSource(record, known, into, merge));
    forget(projectId);
    log.info(
      `Project folder migrated (${counts.movedFiles} files, ${counts.conflictCopies} kept as copies, ` +
        `${counts.identicalSkipped} identical; source ${sourceDeleted ? 'deleted' : 'kept'}).`,
    );
    return {
      rootId: moved.rootId,
      folderName: moved.label || basename(target),
      displayPath: displayPath(target, home),
      ...counts,
      sourceDeleted,
    };
  }

  return {
    projectsRoot,
    async chooseProjectsRoot() {
      const title = 'Choose where VeskBrell creates project folders';
      const path = await pickFolder({ title, startAt: currentRoot() });
      if (!isPath(path)) return null;
      const chosen = resolve(path);
      // What can't be bound later must not be made there.
      binding.refuseProtected(join(chosen, PROJECT_FOLDER_DEFAULT_DIR));
      const isUsual = chosen === resolve(defaultRoot());
      write({ projectsRoot: isUsual ? null : chosen, rootIdentity: isUsual ? null : identityOf(chosen) });
      return projectsRoot();
    },
    resetProjectsRoot() {
      write({ projectsRoot: null, rootIdentity: null });
      return projectsRoot();
    },

    isAutoCreated: rootId => state.autoCreated.some(one => one.rootId === rootId),
    readPending(answer) {
      const items = readFolderAutoCreatePendingList(answer);
      if (!items) throw hostError('folder_auto_create_invalid');
      return items;
    },
    /** One at a time for a project. */
    autoCreate(item) {
      const running = creating.get(item.projectId) ?? create(item).finally(() => creating.delete(item.projectId));
      creating.set(item.projectId, running);
      return running;
    },
    async discard(projectId) {
      const made = ofProject(projectId);
      if (!made) return;
      forget(projectId);
      // Fails for a folder with anything in it, which then stays.
      await fs.rmdir(made.path).catch(() => {});
    },
    async bindMigrate(rootId) {
      const record = state.autoCreated.find(one => one.rootId === rootId);
      if (!record) throw hostError('project_folder_not_auto_created');
      const target = await pickFolder({ title: 'Choose the folder for this project', startAt: home });
      if (target === null) throw hostError('cancelled');
      binding.checkMove(rootId, resolve(target));
      return migrateTo(record, resolve(target));
    },
  };
}
