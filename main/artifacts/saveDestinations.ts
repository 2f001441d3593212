/** Places that the person chose in the system's box. The window holds only a token for each. */

import { randomBytes } from 'node:crypto';
import { basename, dirname, join, resolve } from 'node:path';
import { type Clock, steadyClock, systemClock } from '../../shared/clock.ts';
import { NativeArtifactError } from '../device-node/keys/nativeArtifactError.ts';
import { type FileMark, markOf } from '../shared/files/fileMark.ts';
import { numberedNames } from '../shared/files/fileNames.ts';
import { type FolderIdentity, identityOf, isSameFolder } from '../shared/files/folderIdentity.ts';
import { holdFolder } from '../shared/files/heldFolder.ts';
import { safeArtifactFileName } from './artifactNames.ts';
import { type DeliveredFile, folderGone, landFile, writeFailed } from './landing.ts';

export const CHOSEN_DESTINATION_TTL_MS = 600_000;

export interface ChosenFile {
  path: string;
  /** Which folder it is to lie in. Null where that is not known any more. */
  folder: FolderIdentity | null;
  /** The file that stood there when the person chose it: they agreed to its end, and to that of no other. */
  replaces: FileMark | null;
}

/** The path, or null when the person closed the box. */
export type ShowSaveDialog = (options: { title: string; defaultPath: string }) => Promise<string | null>;

export interface SaveDestinationsOptions {
  showSaveDialog: ShowSaveDialog;
  downloadsDir: string;
  displayPathOf(path: string): string;
  clock?: Clock;
}

export function createSaveDestinations(options: SaveDestinationsOptions) {
  const { showSaveDialog, downloadsDir, displayPathOf } = options;
  const clock = steadyClock(options.clock ?? systemClock);
  const chosen = new Map<string, ChosenFile & { expiresAt: number }>();

  async function ask(fileName: string, title = 'Save artifact as'): Promise<ChosenFile | null> {
    const answer = await showSaveDialog({ title, defaultPath: join(downloadsDir, fileName) });
    if (!answer) return null;
    const path = resolve(answer);
    return { path, folder: identityOf(dirname(path)), replaces: await markOf(path) };
  }

  return {
    ask,
    async chooseSaveDestination({ fileName }: { fileName: string }) {
      const place = await ask(safeArtifactFileName(fileName.split(/[/\\]/).at(-1)));
      if (!place) return null;
      for (const [token, { expiresAt }] of chosen) if (expiresAt <= clock.now()) chosen.delete(token);
      const token = randomBytes(16).toString('hex');
      chosen.set(token, { ...place, expiresAt: clock.now() + CHOSEN_DESTINATION_TTL_MS });
      return { token, displayPath: displayPathOf(place.path) };
    },

    /** Each token counts once. Null when none was given. */
    takeChosenDestination(token: string | null = null): ChosenFile | null {
      if (token === null || token === '') return null;
      const place = chosen.get(token);
      chosen.delete(token);
      if (place && place.expiresAt > clock.now()) return place;
      throw new NativeArtifactError('native_artifact_save_destination_expired', 'Choose where to save again.');
    },
    forget: () => chosen.clear(),
  };
}
export type SaveDestinations = ReturnType<typeof createSaveDestinations>;

/** Asks the person where a file is to be, and reads it then. The place as they would write it; null when they closed the box. */
export type SaveAs = (
  fileName: string,
  read: () => Promise<Pick<DeliveredFile, 'bytes' | 'contentDigest'>>,
) => Promise<string | null>;

/** Writes to the chosen path, or beside it when something else stands there by now. */
export async function writeChosenFile({ path, folder: chosen, replaces }: ChosenFile, file: DeliveredFile) {
  try {
    const now = identityOf(dirname(path));
    if (now && chosen && !isSameFolder(now, chosen)) throw folderGone();
    const folder = await holdFolder(dirname(path));
    try {
      const name = basename(path);
      const landed = await landFile(folder, () => numberedNames(name), file, replaces && { name, mark: replaces });
      if (landed) return landed;
    } finally {
      await folder.close();
    }
  } catch (error) {
    if (error instanceof NativeArtifactError) throw error;
    throw writeFailed((error instanceof Error && error.message) || 'Write failed.', error);
  }
  throw writeFailed('No free file name was left in the folder.');
}
