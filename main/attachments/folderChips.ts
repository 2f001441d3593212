/** The folders of a send by their paths, which stay in this process. */
import { isAbsolute } from 'node:path';
import { isRecord } from '../../shared/reading/read.ts';

const LIMIT = 8;

export function folderChipPaths(attachments: unknown): string[] {
  if (!Array.isArray(attachments)) return [];
  return attachments
    .filter(chip => isRecord(chip) && chip.type === 'folder')
    .map(({ rootPath, path }) => rootPath || path)
    .filter((path): path is string => typeof path === 'string' && isAbsolute(path))
    .slice(0, LIMIT);
}
