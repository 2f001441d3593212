/** The folder of results on this computer. What lands there is verified, and never lands over another file. */
import fs from 'node:fs/promises';
import { isAbsolute, join, resolve } from 'node:path';
import {
  LIBRARY_CATEGORY_DIR_SET,
  LIBRARY_FILE_NAME_MAX,
  libraryFileName,
} from '../../core-contracts/artifacts/library.ts';
import { isRecord, own } from '../../shared/reading/read.ts';
import { NativeArtifactError } from '../device-node/keys/nativeArtifactError.ts';
import { displayPath, numberedNames } from '../shared/files/fileNames.ts';
import { folderIdentity, identityOf, isChosenFolder } from '../shared/files/folderIdentity.ts';
import { FolderError, type HeldFolder, holdFolder } from '../shared/files/heldFolder.ts';
import type { KeyValueStore } from '../shared/stores/keyValueStore.ts';
import { type DeliveredFile, folderGone, landFile, writeFailed } from './landing.ts';

export const LIBRARY_ROOT_KEY = 'artifactLibraryRoot';
export const LIBRARY_NAME_ATTEMPTS = 999;

export interface LibraryRootState {
  root: string;
  isDefault: boolean;
  /** The person has agreed to it. */
  confirmed: boolean;
}

export interface ArtifactLibraryOptions {
  store: Pick<KeyValueStore, 'get' | 'set'>;
  documentsDir: string;
  homeDir: string;
  /** The folders that the person picks; none when they cancel. */
  showOpenDialog?(options: { title: string; defaultPath: string }): Promise<readonly string[]>;
  /** Asked at the first landing. Null when the person cancels. */
  chooseArtifactLibraryRoot?(offer: { defaultRoot: string; displayRoot: string }): Promise<string | null>;
}

export interface LibraryFile extends DeliveredFile {
  categoryDir: string;
  fileName: string;
}

export function createArtifactLibrary(options: ArtifactLibraryOptions) {
  const { store, documentsDir, homeDir, showOpenDialog, chooseArtifactLibraryRoot } = options;
  const defaultLibraryRoot = () => join(documentsDir, 'VeskBrell Artifacts');
  const displayPathOf = (path: string) => displayPath(path, homeDir);
  /** Landings that come together ask the person once. */
  let asking: Promise<string> | null = null;

  function libraryRootState(): LibraryRootState {
    const stored = store.get(LIBRARY_ROOT_KEY);
    const root = isRecord(stored) ? own(stored, 'root') : null;
    const isOwn = typeof root === 'string' && isAbsolute(root);
    return {
      root: isOwn ? resolve(root) : defaultLibraryRoot(),
      isDefault: !isOwn,
      confirmed: isRecord(stored) && own(stored, 'confirmed') === true,
    };
  }

  const keep = (root: string | null) =>
    store.set(LIBRARY_ROOT_KEY, { root, ...(root !== null && { identity: identityOf(root) }), confirmed: true });

  /** Where a drive is gone, the folder in its place would take the results, and hide them once it is back. */
  function requireRoot(): void {
    const { root, isDefault } = libraryRootState();
    const stored = store.get(LIBRARY_ROOT_KEY);
    if (isDefault || !isRecord(stored)) return;
    const known = folderIdentity(own(stored, 'identity')) ?? null;
    const isIt = isChosenFolder(root, known, identity => store.set(LIBRARY_ROOT_KEY, { ...stored, identity }));
    if (!isIt) throw folderGone();
  }

  async function askForRoot(root: string): Promise<string> {
    const chosen = await chooseArtifactLibraryRoot!({ defaultRoot: root, displayRoot: displayPathOf(root) });
    if (!chosen || !isAbsolute(chosen)) {
      throw new NativeArtifactError('native_artifact_save_cancelled', 'The save location prompt was cancelled.');
    }
    const path = resolve(chosen);
    keep(path === defaultLibraryRoot() ? null : path);
    return path;
  }

  return {
    defaultLibraryRoot,
    libraryRootState,
    requireRoot,
    /** As the owner sees it. */
    displayPathOf,

    /** In the settings. Null when the person cancels. */
    async chooseLibraryRoot(): Promise<LibraryRootState | null> {
      if (!showOpenDialog) {
        throw new NativeArtifactError('native_artifact_action_invalid', 'Folder choice is unavailable.');
      }
      const { root } = libraryRootState();
      const [picked] = await showOpenDialog({ title: 'Choose where VeskBrell saves results', defaultPath: root });
      if (!picked) return null;
      keep(resolve(picked));
      return libraryRootState();
    },

    /** The root to write under. The first landing asks the person, and each further one until they have chosen. */
    async ensureLibraryRoot(): Promise<string> {
      const { root, confirmed } = libraryRootState();
      if (confirmed || !chooseArtifactLibraryRoot) {
        requireRoot();
        return root;
      }
      asking ??= askForRoot(root).finally(() => {
        asking = null;
      });
      return asking;
    },
  };
}

/** Writes one file into the library, under the first free form of its name. On any failure nothing of it stays. */
export async function writeIntoLibrary(
  root: string,
  { categoryDir, fileName, ...file }: LibraryFile,
): Promise<{ path: string; fileName: string }> {
  const name = libraryFileName(fileName);
  if (!LIBRARY_CATEGORY_DIR_SET.has(categoryDir) || name === null) {
    throw new NativeArtifactError('native_artifact_request_invalid', 'The library destination is invalid.');
  }
  let folder: HeldFolder | null = null;
  try {
    await fs.mkdir(root, { recursive: true, mode: 0o755 });
    folder = await holdFolder(root, [categoryDir], { create: 0o755 });
    const names = () => numberedNames(name, { last: LIBRARY_NAME_ATTEMPTS, maxUnits: LIBRARY_FILE_NAME_MAX });
    const landed = await landFile(folder, names, file);
    if (landed === null) throw writeFailed('No free file name was left in the library folder.');
    return { path: landed.path, fileName: landed.fileName };
  } catch (error) {
    if (error instanceof NativeArtifactError) throw error;
    if (error instanceof FolderError) throw writeFailed('The library folder is not inside the library root.');
    throw writeFailed((error instanceof Error && error.message) || 'Write failed.', error);
  } finally {
    await folder?.close();
  }
}
