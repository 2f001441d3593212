/** How a delivered file comes to lie in a folder: whole and verified, over nothing that the person did not give up. */
import { randomBytes } from 'node:crypto';
import fs from 'node:fs/promises';
import { join } from 'node:path';
import type { SaveTrouble } from '../../window-contract/requests/artifactNative.ts';
import { NativeArtifactError } from '../device-node/keys/nativeArtifactError.ts';
import { streamSha256 } from '../shared/files/fileDigest.ts';
import type { FileMark } from '../shared/files/fileMark.ts';
import type { HeldFolder } from '../shared/files/heldFolder.ts';
import { isHeldElsewhere } from '../shared/files/renameFile.ts';
import { claim, discardStaged, replaceFile, stage } from '../shared/files/stagedFiles.ts';

export type FileContent = Uint8Array | AsyncIterable<Uint8Array>;

export interface DeliveredFile {
  bytes: FileContent;
  contentDigest: string;
  leaseId: string;
  /** Right before it gets its name. Throws when it may not land after all. */
  beforeLanding?(): void;
  /** The same file may have landed before, and only its receipt was lost: then it is not written a second time. */
  isRepeated?: boolean;
}

const TROUBLES: Readonly<Record<string, SaveTrouble>> = {
  ENOSPC: 'disk_full',
  EDQUOT: 'disk_full',
  EACCES: 'not_writable',
  EPERM: 'not_writable',
  EROFS: 'not_writable',
  EBUSY: 'file_in_use',
  ENOENT: 'folder_gone',
  ENOTDIR: 'folder_gone',
};

export const writeFailed = (message: string, cause?: unknown): NativeArtifactError => {
  const code = cause instanceof Error && 'code' in cause ? String(cause.code) : '';
  const trouble = TROUBLES[code];
  return new NativeArtifactError('native_artifact_write_failed', message, { detail: trouble ? { trouble } : null });
};

/** At its path may stand another one, in the place of a drive that is gone. */
export const folderGone = (): NativeArtifactError =>
  new NativeArtifactError('native_artifact_write_failed', 'The chosen folder is not in its place.', {
    detail: { trouble: 'folder_gone' satisfies SaveTrouble },
  });

/** Null when there is none to read. */
export const digestOfFile = (path: string): Promise<string | null> =>
  streamSha256(path).then(
    ({ sha256 }) => sha256,
    () => null,
  );

async function landedBefore(folder: HeldFolder, names: Iterable<string>, digest: string): Promise<string | null> {
  for (const name of names) {
    const path = await folder.at(name);
    if (!(await fs.lstat(path).catch(() => null))) return null;
    if ((await digestOfFile(path)) === digest) return name;
  }
  return null;
}

/**
 * Gives the file the first free name of `names`. With `over` it takes the place of the file which the person chose to
 * replace, as long as that is still the one they saw. Answers null when no name was free; on any failure nothing stays.
 */
export async function landFile(
  folder: HeldFolder,
  names: () => Iterable<string>,
  file: DeliveredFile,
  over: { name: string; mark: FileMark } | null = null,
): Promise<{ path: string; fileName: string; byteLength: number } | null> {
  const lease = file.leaseId.slice(-12).replace(/[^A-Za-z0-9_-]/g, '_');
  const staged = await stage(folder, file.bytes, {
    name: `.veskbrell-${lease}-${randomBytes(4).toString('hex')}.partial`,
    ...(over && { mode: over.mark.mode }),
  });
  const { sha256, byteLength } = staged;
  try {
    if (sha256 !== file.contentDigest) {
      throw new NativeArtifactError('native_artifact_digest_mismatch', 'Written file failed integrity verification.');
    }
    let fileName = file.isRepeated ? await landedBefore(folder, names(), sha256) : null;
    const isThere = fileName !== null;
    file.beforeLanding?.();
    if (isThere) await discardStaged(folder, staged);
    else {
      const isOver =
        over &&
        (await replaceFile(folder, staged, over.name, over.mark).catch(error => {
          // The folder took the new file: it is the old one that can't be replaced.
          throw isHeldElsewhere(error) ? Object.assign(new Error(error.message), { code: 'EBUSY' }) : error;
        }));
      fileName = isOver ? over.name : await claim(folder, staged, names());
    }
    if (fileName === null) {
      await discardStaged(folder, staged);
      return null;
    }
    // The folder may have got another name meanwhile, and the file went along.
    const path = await fs.realpath(await folder.at(fileName)).catch(() => join(folder.path, fileName));
    return { path, fileName, byteLength };
  } catch (error) {
    await discardStaged(folder, staged);
    throw error;
  }
}
