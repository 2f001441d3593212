/** Writes a state of a project through the Local Runner, which has its folder and can undo each of the changes. */
import type { ProjectFiles } from '../../runner/folders/projectFiles.ts';
import { DesktopProjectSaveError, runnerFailure } from './saveFailures.ts';
import type { ProjectFileSaveEntry, WrittenEntry } from './saveManifest.ts';
import { decideProjectFileActions, type FolderMemory, type ProjectFileDecision } from './saveTarget.ts';

export type RunnerProjectFiles = NonNullable<ReturnType<ProjectFiles['projectFilesForProject']>>;
/** The largest file that the Runner takes at once. */
export const DESKTOP_PROJECT_RUNNER_WRITE_BYTES = 4 * 1024 * 1024;
const SUMMARY = 'Saved from VeskBrell';

export interface Done {
  entry: ProjectFileSaveEntry;
  action: ProjectFileDecision;
  bytes: number;
}

export async function saveThroughRunner(
  files: RunnerProjectFiles,
  entries: readonly ProjectFileSaveEntry[],
  of: {
    fetchContent(entry: WrittenEntry): Promise<Uint8Array>;
    /** Called right before the first file changes. */
    begin(planned: readonly Pick<Done, 'entry' | 'action'>[]): void;
    memory: FolderMemory;
    /** Gets each as soon as it has landed. */
    done: Done[];
  },
): Promise<void> {
  const unavailable = files.unavailable();
  if (unavailable) throw runnerFailure(unavailable, 'read the folder');

  async function read(path: string): Promise<{ digest: string; size: number } | null> {
    const answer = await files.read(path);
    if (answer.ok) return { digest: answer.value.revision, size: answer.value.size };
    if (answer.code === 'file_not_found') return null;
    throw runnerFailure(answer.code, 'read a file');
  }
  // All is looked at, and all content is there, before the first file changes.
  const found = [];
  for (const entry of entries) found.push({ entry, local: await read(entry.path) });
  const planned = [];
  for (const { entry, local, action } of decideProjectFileActions(found, of.memory)) {
    const isWritten = entry.action === 'write' && (action === 'created' || action === 'updated');
    const content = isWritten ? await of.fetchContent(entry) : null;
    if (content && content.length > DESKTOP_PROJECT_RUNNER_WRITE_BYTES) {
      throw new DesktopProjectSaveError('writeFailed', 'The Local Runner could not write a file (file_too_large).');
    }
    planned.push({ entry, local, action, content });
  }
  of.begin(planned);
  for (const { entry, local, action, content } of planned) {
    const told = async (): Promise<ProjectFileDecision> => {
      if (content) {
        const answer = await files.write(
          entry.path,
          Buffer.from(content).toString('base64'),
          local?.digest ?? null,
          SUMMARY,
        );
        if (answer.ok) return action;
        // Without a revision the Runner replaces nothing.
        if (answer.code === 'revision_conflict' || answer.code === 'revision_required') return 'conflict';
        throw runnerFailure(answer.code, 'write a file');
      }
      if (action !== 'deleted') return action;
      if (!files.canDelete()) return 'conflict';
      const answer = await files.remove(entry.path, local!.digest);
      if (answer.ok) return action;
      if (answer.code === 'file_not_found') return 'absent';
      if (answer.code === 'revision_conflict') return 'conflict';
      throw runnerFailure(answer.code, 'delete a file');
    };
    of.done.push({ entry, action: await told(), bytes: content?.length ?? local?.size ?? 0 });
  }
}
