/** Files of bound folders by their real places, for the main process alone: no spelling and no link leads out of the folder. */
import { type Stats, statSync } from 'node:fs';
import { basename, join, relative, resolve, sep } from 'node:path';
import { isLocalRootId, isSafeDirectoryPath } from '../../../core-contracts/runner/forms.ts';
import { readWithin } from '../../shared/files/readWithin.ts';
import { realPathOf } from '../../shared/files/realPath.ts';
import { isLaunchable } from '../../shared/platform/openPathGuard.ts';
import { hostError } from '../connection/hostError.ts';
import { call } from '../connection/operation.ts';
import type { FolderRecords } from './folderRecords.ts';
import { isWithin } from './protectedFolders.ts';

export interface BoundFilesOptions {
  records: Pick<FolderRecords, 'all' | 'isOwn' | 'isThere' | 'absoluteRootOf'>;
  showItemInFolder(path: string): void;
  /** Opens documents only; answers why it didn't, and nothing when it did. */
  openPath(path: string): Promise<string>;
}
export type BoundFiles = ReturnType<typeof createBoundFiles>;

interface BoundFile {
  realTarget: string;
  realRoot: string;
  stats: Stats;
}

const orNothing = <T>(work: () => T): T | null => {
  try {
    return work();
  } catch {
    return null;
  }
};

export function createBoundFiles({ records, showItemInFolder, openPath }: BoundFilesOptions) {
  /** `purpose` begins the codes of the refusals, as in "reveal_not_found". */
  function resolveBoundFile(rootId: unknown, path: unknown, purpose: string): BoundFile {
    if (!isLocalRootId(rootId) || !isSafeDirectoryPath(path)) throw hostError(`${purpose}_request_invalid`);
    const record = records.all().find(one => one.rootId === rootId && records.isOwn(one));
    if (!record) throw hostError('binding_not_found');
    const root = records.absoluteRootOf(record.displayPath);
    const realRoot = root && realPathOf(root);
    if (!root || !realRoot || !records.isThere(record)) throw hostError('binding_root_unavailable');
    const target = path === '' ? root : resolve(join(root, path));
    if (!isWithin(root, target)) throw hostError(`${purpose}_outside_root`);
    const realTarget = realPathOf(target);
    if (!realTarget) throw hostError(`${purpose}_not_found`);
    if (!isWithin(realRoot, realTarget)) throw hostError(`${purpose}_outside_root`);
    const stats = orNothing(() => statSync(realTarget));
    if (!stats) throw hostError(`${purpose}_not_found`);
    return { realTarget, realRoot, stats };
  }

  /** Such a thing is shown in its folder instead of being opened. */
  const wouldRun = ({ realTarget, stats }: BoundFile) =>
    !stats.isFile() ||
    (stats.mode & 0o111) !== 0 ||
    isLaunchable(realTarget) ||
    realTarget.split('/').some(name => /\.app$/i.test(name));

  return {
    resolveBoundFile,

    revealBoundFile: (rootId: unknown, path: unknown, mode: unknown) =>
      call(async () => {
        if (mode !== 'reveal' && mode !== 'open') throw hostError('reveal_request_invalid');
        const file = resolveBoundFile(rootId, path, 'reveal');
        if (mode === 'open' && !wouldRun(file)) {
          if (await openPath(file.realTarget)) throw hostError('reveal_open_failed');
          return { shown: 'open' as const };
        }
        showItemInFolder(file.realTarget);
        return { shown: 'reveal' as const };
      }, 'reveal_failed'),

    /** For the isolated player. The place never reaches a page. */
    resolveBoundMediaFile: (rootId: unknown, path: unknown) =>
      call(() => {
        if (path === '') throw hostError('media_file_request_invalid');
        const { realTarget, stats } = resolveBoundFile(rootId, path, 'media_file');
        if (!stats.isFile()) throw hostError('media_file_not_regular');
        return { absolutePath: realTarget, name: basename(String(path)) };
      }, 'media_file_read_failed'),

    /** For the isolated picture alone. */
    readBoundImageBytes: (rootId: unknown, path: unknown, maxBytes: number) =>
      call(async () => {
        if (path === '' || !Number.isSafeInteger(maxBytes) || maxBytes < 1)
          throw hostError('image_file_request_invalid');
        const { realTarget, realRoot, stats } = resolveBoundFile(rootId, path, 'image_file');
        if (!stats.isFile()) throw hostError('image_file_not_regular');
        const read = await readWithin(realRoot, relative(realRoot, realTarget).split(sep), maxBytes);
        if (read?.state === 'refused' && read.code === 'too_large') throw hostError('image_file_too_large');
        if (read?.state !== 'found') throw hostError('image_file_not_found');
        return { bytes: read.bytes, name: basename(String(path)) };
      }, 'image_file_read_failed'),
  };
}
