/**
 * Writes a state of a project, as Core committed it, into the folder that the person bound to it on this computer. What
 * they have edited there since stays as it is, and is told as a conflict.
 */
import { createHash, randomBytes } from 'node:crypto';
import fs from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import type { Log } from '../../../shared/log.ts';
import { own } from '../../../shared/reading/read.ts';
import type { DeviceTaskContext, DeviceTaskHandler, DeviceWork } from '../../device-node/deviceTaskRun.ts';
import { isSameMark, markOf } from '../../shared/files/fileMark.ts';
import { fitsWindows, numberedNames } from '../../shared/files/fileNames.ts';
import { FolderError, type HeldFolder, holdFolder } from '../../shared/files/heldFolder.ts';
import { renameFile } from '../../shared/files/renameFile.ts';
import { claim, discardStaged, replaceFile, type StagedFile, stage } from '../../shared/files/stagedFiles.ts';
import type { SelfWrite } from '../folder-import/folderWatch.ts';
import type { Landed, LocalFolderProjects } from '../folder-import/localFolderProjects.ts';
import { type Done, type RunnerProjectFiles, saveThroughRunner } from './runnerFileSave.ts';
import { DesktopProjectSaveError } from './saveFailures.ts';
import {
  DESKTOP_PROJECT_SAVE_LIMITS,
  DESKTOP_PROJECT_SAVE_TEMP,
  fetchProjectFileContent,
  type ProjectFileSaveEntry,
  resolveProjectFileSaveManifest,
  type WrittenEntry,
} from './saveManifest.ts';
import {
  BAD_FOLDER,
  type Decided,
  decideProjectFileAction,
  decideProjectFileActions,
  ensureDirectories,
  fileIdOf,
  inspectProjectTarget,
  type ProjectFileDecision,
  type ProjectTarget,
  pathRejection,
  requireRoot,
  resolveProjectRoot,
} from './saveTarget.ts';

export const PROJECT_FILE_SAVE = 'project.file.save';
const ROOT_EVIDENCE_LABEL = 'vesk-project-file-save-root-v1'; // assumed

export interface ProjectFileSaveDeps {
  /** The folder that was imported for the project on this computer. */
  rootFor(projectId: string): string | null;
  /** Whether it is still that folder: at its path may stand another one. */
  isRootThere(projectId: string): boolean;
  /** For a project whose folder the Local Runner has: nothing is written there past it. */
  runnerFilesFor(projectId: string): RunnerProjectFiles | null;
  ledger: Pick<
    LocalFolderProjects,
    | 'ownerKey'
    | 'enterFolder'
    | 'inTurn'
    | 'lastWriteBack'
    | 'lastSaved'
    | 'isImportedSince'
    | 'lastInFolder'
    | 'lastBegun'
    | 'recordWriteBack'
    | 'noteBegunSave'
    | 'noteFailedSave'
    | 'noteSelfWrites'
  >;
  log: Pick<Log, 'info' | 'warn'>;
}

interface Looked {
  entry: ProjectFileSaveEntry;
  target: ProjectTarget;
  local: ProjectTarget['local'];
}
type Planned = Decided<Looked> & { content: Uint8Array | null };

const sha256 = (content: string | Uint8Array) => createHash('sha256').update(content).digest('hex');
const failed = (message: string) => new DesktopProjectSaveError('writeFailed', message);

/** A name beside the target's, as long as the disk takes it. */
function stagedName(name: string): string {
  const end = `.vesk-save-${randomBytes(6).toString('hex')}.tmp`;
  const [fitted] = numberedNames(name, { last: 1, maxBytes: 254 - end.length });
  return `.${fitted}${end}`;
}

/** Removes what an earlier process, which was killed, has left there. */
async function sweepStaged(folder: HeldFolder): Promise<void> {
  const startedAt = Date.now() - process.uptime() * 1_000;
  for (const { name } of await folder.entries()) {
    if (!DESKTOP_PROJECT_SAVE_TEMP.test(name)) continue;
    const path = await folder.at(name);
    const stats = await fs.lstat(path).catch(() => null);
    if (stats?.isFile() && stats.mtimeMs < startedAt) await fs.rm(path, { force: true });
  }
}

/** It can't be here, so it stays in the project alone, and holds up none of the others. */
const isUnheld = (path: string) => process.platform === 'win32' && !path.split('/').every(fitsWindows);

async function saveOnDisk(
  root: string,
  entries: readonly ProjectFileSaveEntry[],
  of: Parameters<typeof saveThroughRunner>[2] & {
    checkpoint(): void;
    isThere(): boolean;
    note(writes: SelfWrite[]): void;
  },
): Promise<SelfWrite[]> {
  const checkRoot = () => requireRoot(of.isThere);
  const looked: Looked[] = [];
  for (const entry of entries) {
    if (isUnheld(entry.path)) {
      of.done.push({ entry, action: entry.action === 'delete' ? 'absent' : 'conflict', bytes: 0 });
      continue;
    }
    const target = await inspectProjectTarget(root, entry.path);
    looked.push({ entry, target, local: target.local });
  }
  const planned: Planned[] = decideProjectFileActions(looked, of.memory).map(one => ({ ...one, content: null }));
  for (const one of planned) {
    const { entry, action } = one;
    const isWritten = entry.action === 'write' && (action === 'created' || action === 'updated');
    if (isWritten) one.content = await of.fetchContent(entry);
  }
  of.begin(planned);
  // A batch of edits may be counted in the middle of this: none of it is the person's.
  of.note(
    planned.flatMap(({ target, content, action, renamedFrom }): SelfWrite[] => {
      const { absolutePath, missingDirectories } = target;
      const digest = content ? sha256(content) : (target.local?.digest ?? null);
      if (content || renamedFrom) {
        const folders = missingDirectories.map(path => ({ absolutePath: path, digest: 'folder' as const }));
        const names = [absolutePath, ...(renamedFrom ? [renamedFrom.target.absolutePath] : [])];
        return [...folders, ...names.map(path => ({ absolutePath: path, digest }))];
      }
      return action === 'deleted' ? [{ absolutePath, digest: null }] : [];
    }),
  );

  const held = new Map<string, HeldFolder>();
  const staged = new Map<Planned, StagedFile>();
  const folderOf = async ({ target }: Planned) => {
    const path = dirname(target.absolutePath);
    const found = held.get(path);
    if (found) return found;
    const names = path === root ? [] : path.slice(root.length + 1).split(/[/\\]/);
    const folder = await holdFolder(root, names);
    held.set(path, folder);
    checkRoot();
    await sweepStaged(folder);
    return folder;
  };
  try {
    for (const one of planned) {
      if (!one.content) continue;
      checkRoot();
      await ensureDirectories(root, one.target.missingDirectories);
      const mode = one.target.local?.mode ?? 0o644;
      const name = stagedName(basename(one.target.absolutePath));
      staged.set(one, await stage(await folderOf(one), one.content, { name, mode }));
      one.content = null;
    }
    of.checkpoint();
    const written: SelfWrite[] = [];
    /** Which files of the disk these are. */
    const landed = new Set<string>();
    for (const one of planned) {
      const { entry, target } = one;
      checkRoot();
      const file = staged.get(one);
      const action =
        file || one.action === 'deleted'
          ? await move(root, one, { file, folder: await folderOf(one), landed })
          : one.action;
      if (action === 'unchanged' && one.renamedFrom) await rename(one.renamedFrom.target, target, await folderOf(one));
      if (file) staged.delete(one);
      of.done.push({ entry, action, bytes: file?.byteLength ?? target.local?.bytes ?? 0 });
      if (action === 'created' || action === 'updated')
        written.push({ absolutePath: target.absolutePath, digest: file!.sha256 });
      if (action === 'deleted') written.push({ absolutePath: target.absolutePath, digest: null });
    }
    // What was missing all at once was not deleted.
    checkRoot();
    return written;
  } finally {
    for (const [one, file] of staged) await discardStaged(await folderOf(one), file).catch(() => {});
    for (const folder of held.values()) await folder.close().catch(() => {});
  }
}

/** Looks once more right before: an edit of the last moment stays. */
async function move(
  root: string,
  { entry, action }: Planned,
  { file, folder, landed }: { file: StagedFile | undefined; folder: HeldFolder; landed: Set<string> },
): Promise<ProjectFileDecision> {
  const now = await inspectProjectTarget(root, entry.path);
  const name = basename(now.absolutePath);
  const decided = decideProjectFileAction(entry, now.local);
  if (!file) {
    if (decided !== 'deleted') return decided;
    const path = await folder.at(name);
    if (!isSameMark(await markOf(path), now.local!.mark)) return 'conflict';
    await fs.rm(path);
    return decided;
  }
  // What another entry has put under this name just now is not this one's: the disk takes both names for one.
  const isOthers = now.local !== null && landed.has(now.local.file);
  const isNew = decided === 'created' && action === 'created' && (await claim(folder, file, [name])) !== null;
  const isOver = decided === 'updated' && !isOthers && (await replaceFile(folder, file, name, now.local!.mark));
  if (isNew || isOver) {
    landed.add(fileIdOf(await fs.lstat(await folder.at(name))));
    return decided;
  }
  await discardStaged(folder, file);
  return decided === 'unchanged' && !isOthers ? 'unchanged' : 'conflict';
}

/** Gives a file the case of letters that its name has in the project. */
async function rename(from: ProjectTarget, to: ProjectTarget, folder: HeldFolder): Promise<void> {
  if (dirname(from.absolutePath) !== dirname(to.absolutePath)) return;
  await renameFile(await folder.at(basename(from.absolutePath)), await folder.at(basename(to.absolutePath)));
}

const landedOf = (done: readonly Pick<Done, 'entry' | 'action'>[]): Landed =>
  Object.fromEntries(
    done.flatMap(({ entry, action }): [string, string | null][] => {
      if (entry.action === 'delete') return action === 'deleted' ? [[entry.path, null]] : [];
      return action === 'conflict' ? [] : [[entry.path, entry.contentDigest]];
    }),
  );

/** `done` gets each file as soon as it has landed: what follows may fail. */
export async function saveProjectCheckpoint(
  { task, lease }: Pick<DeviceWork, 'task' | 'lease'>,
  deps: ProjectFileSaveDeps & DeviceTaskContext,
  { owner, done }: { owner: string; done: Done[] },
) {
  const { coreGet, checkpoint, ledger, rootFor, isRootThere, runnerFilesFor } = deps;
  const asked = String(own(task, 'projectId'));
  const folder = runnerFilesFor(asked)?.rootEvidence ?? (rootFor(asked) && 'imported');
  // One that nobody finds now is no other one.
  if (folder !== null) ledger.enterFolder(asked, folder, owner);
  // Looked up first: an import may end while Core is asked for its states.
  const lastHere = ledger.lastInFolder(asked);
  const { projectId, checkpointId, entries, overtakenBy, outdated } = await resolveProjectFileSaveManifest(task, {
    coreGet,
    lastWriteBack: ledger.lastWriteBack,
  });
  const memory = { lastHere, lastSaved: ledger.lastSaved(projectId), begun: ledger.lastBegun(projectId), outdated };
  const wasImported = ledger.isImportedSince(projectId);
  const before = ledger.lastWriteBack(projectId)?.digests ?? {};
  let fetched = 0;
  async function fetchContent(entry: WrittenEntry): Promise<Uint8Array> {
    const bytes = await fetchProjectFileContent(projectId, entry, coreGet);
    fetched += bytes.length;
    // All of it is held until the first file changes, and Core need not say beforehand how much it is.
    if (fetched > DESKTOP_PROJECT_SAVE_LIMITS.totalBytes) throw failed('The save manifest is invalid.');
    return bytes;
  }
  /** What follows may be cut off: the process may be killed, and the Runner's answer lost. */
  const begin = (planned: readonly Pick<Done, 'entry' | 'action'>[]) => {
    checkpoint();
    const changing = planned.filter(({ action }) => ['created', 'updated', 'deleted'].includes(action));
    ledger.noteBegunSave(projectId, landedOf(changing), owner);
  };
  const runner = runnerFilesFor(projectId);
  let written: SelfWrite[] = [];
  let place: string;
  if (runner) {
    place = runner.rootEvidence;
    await saveThroughRunner(runner, entries, { fetchContent, begin, memory, done });
  } else {
    const isThere = () => isRootThere(projectId);
    const root = await resolveProjectRoot(rootFor(projectId), isThere);
    place = root;
    try {
      const note = (writes: SelfWrite[]) => ledger.noteSelfWrites(projectId, writes);
      const of = { fetchContent, begin, checkpoint, memory, isThere, note, done };
      written = await saveOnDisk(root, entries, of);
    } catch (error) {
      if (error instanceof FolderError) throw pathRejection(BAD_FOLDER);
      // Errors of the system name places.
      if (error instanceof Error && 'syscall' in error) throw failed('A project file could not be written.');
      throw error;
    }
  }

  // What the person kept is not what Core knows: their next edit is told from what was there before.
  const digests: Record<string, string> = {};
  for (const { entry, action } of done) {
    const known = action === 'conflict' ? (entry.previousDigest ?? before[entry.path]) : null;
    if (known) digests[entry.path] = known;
    else if (entry.action === 'write' && action !== 'conflict') digests[entry.path] = entry.contentDigest;
  }
  // Where the project still has what lay here, only the person has changed it.
  const hasChanged = (entry: ProjectFileSaveEntry) =>
    !outdated.has(entry.path) && (entry.action === 'delete' || lastHere.get(entry.path) !== entry.contentDigest);
  const unsaved = done.flatMap(({ entry, action }) => (action === 'conflict' ? [entry] : []));
  const kept = unsaved.filter(entry => hasChanged(entry) && !isUnheld(entry.path)).map(({ path }) => path);
  const unheld = unsaved.map(({ path }) => path).filter(isUnheld);
  if (overtakenBy !== 'save') {
    // A project that went back to an earlier state looks the same at Core, and nothing has looked at the folder then.
    const importedSince = overtakenBy === 'import' && wasImported;
    ledger.recordWriteBack(projectId, { owner, checkpointId, digests, written, kept, unheld, importedSince });
  }

  const counts = { created: 0, updated: 0, unchanged: 0, deleted: 0, absent: 0, conflict: 0 };
  for (const { action } of done) counts[action]++;
  const files = done
    .slice(0, DESKTOP_PROJECT_SAVE_LIMITS.receiptFiles)
    .map(({ entry, action, bytes }) => ({ path: entry.path, bytes, action }));
  const rootDigest = sha256([ROOT_EVIDENCE_LABEL, lease.taskId, place].join(':'));
  return { outcomeCode: 'project_files_saved', checkpointId, counts, files, rootDigest };
}

export const createProjectFileSaveHandler = (deps: ProjectFileSaveDeps): DeviceTaskHandler => ({
  capability: PROJECT_FILE_SAVE,
  available: () => true,
  async execute(work, context) {
    const projectId = String(own(work.task, 'projectId'));
    const of = { owner: deps.ledger.ownerKey(), done: [] };
    const save = () => saveProjectCheckpoint(work, { ...deps, ...context }, of);
    try {
      return { ...(await deps.ledger.inTurn(projectId, save)) };
    } catch (error) {
      deps.ledger.noteFailedSave(projectId, landedOf(of.done), of.owner);
      // Another account by now: it is not theirs to know.
      context.checkpoint();
      throw error;
    }
  },
});
