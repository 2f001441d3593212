/** The folders that are bound to this Runner, and the one way to a file in them. */
import { createHash } from 'node:crypto';
import { existsSync, lstatSync, readdirSync, readFileSync, realpathSync, statSync } from 'node:fs';
import { basename, dirname, join, sep } from 'node:path';
import {
  type PermissionPolicyV2,
  policyFromLegacyPreset,
} from '../../../core-contracts/runner/approvals/permissionPolicy.ts';
import { isLocalPermissionPreset } from '../../../core-contracts/runner/approvals/permissionPresets.ts';
import { isSafeRelativePath } from '../../../core-contracts/runner/forms.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { hex } from '../proofs.ts';
import { Refusal, type Runner } from '../runner.ts';

export interface BoundFolder {
  rootId: string;
  generation: number;
  /** It never leaves the Runner. */
  path: string;
  createdAt: string;
  state: 'attached' | 'unattached' | 'revoked';
  /** Core's record of it. */
  workspaceBinding: JsonRecord | null;
  policy: PermissionPolicyV2;
  /** Of the policy; 0 while nobody set one. */
  revision: number;
  manifest: { fileCount: number; totalBytes: number; digest: string } | null;
}

export interface ListedFile {
  path: string;
  size: number;
  sha256: string;
}

export const sha256 = (bytes: Uint8Array | string): string => createHash('sha256').update(bytes).digest('hex');
const IGNORED = new Set(['node_modules', '.git']);
export const isIgnored = (name: string): boolean => IGNORED.has(name);

export type Folders = ReturnType<typeof openFolders>;
const opened = new WeakMap<Runner, Folders>();
/** One for all subjects of a Runner. */
export function foldersOf(runner: Runner): Folders {
  const folders = opened.get(runner) ?? openFolders(runner);
  opened.set(runner, folders);
  return folders;
}

function openFolders(runner: Runner) {
  const kept = runner.kept<BoundFolder[]>('folders', []);

  function find(rootId: unknown): BoundFolder {
    const folder = kept.get().find(one => one.rootId === rootId && one.state !== 'revoked');
    if (!folder) throw new Refusal('binding_not_found');
    return folder;
  }

  function change(rootId: unknown, changes: Partial<BoundFolder>): BoundFolder {
    const changed = { ...find(rootId), ...changes };
    kept.set(kept.get().map(one => (one.rootId === rootId ? changed : one)));
    return changed;
  }

  return {
    all: () => kept.get(),
    find,
    change,
    bind(path: unknown, preset: unknown): BoundFolder {
      const folder: BoundFolder = {
        rootId: `local_root_${hex(16)}`,
        generation: 1,
        path: folderAt(path),
        createdAt: new Date().toISOString(),
        state: 'unattached',
        workspaceBinding: null,
        policy: policyFromLegacyPreset(isLocalPermissionPreset(preset) ? preset : 'project_work'),
        revision: 0,
        manifest: null,
      };
      kept.set([...kept.get(), folder]);
      return folder;
    },
    /** To another place: every older authority over the folder ends. */
    rebind: (rootId: unknown, path: unknown) =>
      change(rootId, { path: folderAt(path), generation: find(rootId).generation + 1, state: 'unattached' }),
  };
}

function folderAt(path: unknown): string {
  if (typeof path !== 'string' || !path.startsWith(sep) || !existsSync(path) || !statSync(path).isDirectory()) {
    throw new Refusal('binding_path_invalid');
  }
  return realpathSync(path);
}

/** Why nothing can be done in a folder; null when something can. */
export function problemOf(folder: BoundFolder | undefined): string | null {
  if (!folder) return 'binding_unknown';
  if (folder.state !== 'attached') return `binding_${folder.state}`;
  return statSync(folder.path, { throwIfNoEntry: false })?.isDirectory() ? null : 'folder_missing';
}

/** What the host may see of it. */
export const rowOf = ({ path, policy: _, revision: __, ...folder }: BoundFolder) => ({
  ...folder,
  rootLabel: basename(path),
  editStrategy: 'direct',
  protectedPathsRevision: 1,
});

/** The place of a path in the folder. No link and no spelling leads out of it. */
export function placeOf(folder: BoundFolder, path: unknown): string {
  if (!isSafeRelativePath(path)) throw new Refusal('path_denied');
  const place = join(folder.path, path);
  let known = dirname(place);
  while (!existsSync(known)) known = dirname(known);
  const real = realpathSync(known);
  const isInside = real === folder.path || real.startsWith(folder.path + sep);
  if (!isInside || lstatSync(place, { throwIfNoEntry: false })?.isSymbolicLink()) throw new Refusal('path_denied');
  return place;
}

/** All files that count, with their contents' digests. */
export function listFiles(root: string): ListedFile[] {
  const files: ListedFile[] = [];
  const walk = (folder: string, prefix: string) => {
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      if (isIgnored(entry.name)) continue;
      const [place, path] = [join(folder, entry.name), prefix + entry.name];
      if (entry.isDirectory()) walk(place, `${path}/`);
      else if (entry.isFile()) {
        const content = readFileSync(place);
        files.push({ path, size: content.length, sha256: sha256(content) });
      }
    }
  };
  walk(root, '');
  return files;
}
