/** Folders of this computer on their way into projects. It goes on wherever the person looks. */
import type {
  LocalFolderImportProgress,
  LocalFolderImportSummary,
} from '../../../window-contract/requests/projects.ts';
import { api, ask, isRefusal, type Refusal } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';
import { projectChanged } from './projectList.ts';

export interface FolderSync {
  /** The import that is under way; there is one at a time. */
  running: LocalFolderImportProgress | null;
  /** What the last one came to, by project. */
  done: Readonly<Record<string, LocalFolderImportSummary>>;
}

const NOTHING: FolderSync = { running: null, done: {} };
export const folderSync = createStore<FolderSync>(NOTHING);

api.localFolderImport.onProgress(told =>
  folderSync.set(({ done }) => {
    if (told.phase === 'succeeded') return { running: null, done: { ...done, [told.result.projectId]: told.result } };
    return { running: told.phase === 'failed' ? null : told, done };
  }),
);

/** Null when the person closed the box. */
export async function importFolder(): Promise<LocalFolderImportSummary | null | Refusal> {
  const answer = await ask(api.project.createFromFolder());
  if ('cancelled' in answer) return null;
  return isRefusal(answer) ? answer : answer.import;
}

export async function syncFolder(projectId: string): Promise<LocalFolderImportSummary | Refusal> {
  const answer = await ask(api.project.resyncLocalFolder(projectId));
  if (!isRefusal(answer)) return answer.import;
  // The folder may not be in its place any more.
  projectChanged();
  return answer;
}
