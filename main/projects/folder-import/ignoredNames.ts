/** What never belongs to a project, whatever its `.gitignore` says. The scan and the watch of a folder use the same. */
import { projectWorkspaceLocalImportPathViolation } from '../../../core-contracts/projects/pathPolicy.ts';

/** Made again by tools at any time. */
export const IGNORED_FOLDERS: ReadonlySet<string> = new Set([
  ...['.git', '.hg', '.svn', '.bzr', 'node_modules', 'bower_components', '.pnpm-store', 'Pods', 'DerivedData'],
  ...['__pycache__', '.venv', 'venv', '.tox', '.mypy_cache', '.pytest_cache', '.ruff_cache', '.ipynb_checkpoints'],
  ...['.cache', '.parcel-cache', '.turbo', '.next', '.nuxt', '.svelte-kit', '.gradle', '.terraform'],
]);

/** Locks and half-written files of editors. */
const IGNORED_FILE = /^(?:~\$.*|\.~lock\..*|\.#.*|#.*#|.*\.sw[a-p]|.*~|\.DS_Store|Thumbs\.db)$/s;
/** A file that is being saved here and has not got its name yet. */
const BEING_SAVED = /^\..+\.vesk-save-[a-f0-9]{12}\.tmp$/s;
const ENDS_PARTIAL = /\.partial$/;

export const isIgnoredFileName = (name: string): boolean =>
  IGNORED_FILE.test(name) || BEING_SAVED.test(name) || ENDS_PARTIAL.test(name);

/** Whether something that a watcher names can change a snapshot. Without a name anything may have changed. */
export function localFolderChangeRelevant(name: string | null | undefined, separator = '/'): boolean {
  const path = (name ?? '').split(separator).filter(Boolean).join('/').normalize('NFC');
  if (path === '') return true;
  const folders = path.split('/');
  const last = folders.pop()!;
  if (isIgnoredFileName(last) || folders.some(folder => IGNORED_FOLDERS.has(folder))) return false;
  return projectWorkspaceLocalImportPathViolation(path) === null;
}
