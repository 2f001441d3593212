/** Why a file that a person named can't be read: it is gone, closed to this process, or not on this computer. */
import { constants, type Stats } from 'node:fs';
import fs from 'node:fs/promises';
import { basename } from 'node:path';

const CODES: Readonly<Record<string, string>> = {
  ENOENT: 'attachment_path_missing',
  ENOTDIR: 'attachment_path_missing',
  EACCES: 'attachment_path_permission',
  EPERM: 'attachment_path_permission',
};

/** Null where no closer reason is known. */
export const attachmentDescribeErrorCode = (error: unknown): string | null =>
  CODES[String((error as { code?: unknown } | null | undefined)?.code)] ?? null;

/** Looks at the metadata alone: opening a file that lies in a cloud drive would fetch it. */
export function attachmentReadHint(
  filePath: string,
  stat: Pick<Stats, 'isFile' | 'size' | 'blocks'>,
  platform: NodeJS.Platform,
): 'not_downloaded' | null {
  if (!stat.isFile()) return null;
  const isAway = platform === 'darwin' && stat.size > 0 && stat.blocks === 0;
  return isAway || /^\..+\.icloud$/.test(basename(filePath)) ? 'not_downloaded' : null;
}

/** @public */
export const assertAttachmentFileReadable = (filePath: string, access: typeof fs.access = fs.access): Promise<void> =>
  access(filePath, constants.R_OK);

export const attachmentDescribeErrorMessage = (code: string): string =>
  code === 'attachment_path_missing'
    ? 'The file is no longer at this path (moved, renamed or deleted).'
    : 'This computer does not let VeskBrell read this file (permission).';
