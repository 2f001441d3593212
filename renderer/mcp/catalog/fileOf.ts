import type { LocalRunnerBindingSummary } from '../../../window-contract/requests/runner/runner.ts';

export type Folder = Pick<LocalRunnerBindingSummary, 'rootId' | 'displayPath' | 'projectId'>;

/** Core names a file of a folder by the folder's id, which says nothing to a person. */
export function fileOf(label: string, folders: readonly Folder[]): string {
  const [, id, file] = /^(local_root_\w+):(.+)$/.exec(label) ?? [];
  if (id === undefined || file === undefined) return label;
  const folder = folders.find(({ rootId }) => rootId === id);
  return folder ? `${folder.displayPath}/${file}` : file;
}
