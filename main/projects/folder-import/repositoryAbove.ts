/**
 * The git repository that a folder lies in. Its `.gitignore` files further up speak of the folder, too: they are read, and
 * nothing else above it is.
 */
import fs from 'node:fs/promises';
import { dirname, join, relative, sep } from 'node:path';
import { readRegular } from '../../shared/files/readRegular.ts';

/** Down from the one that holds `.git`, which may be a file; none where the folder itself does, or lies in no repository. */
export async function foldersAbove(root: string): Promise<string[]> {
  const above: string[] = [];
  for (let folder = root; ; folder = dirname(folder)) {
    if (folder !== root) above.unshift(folder);
    const holdsGit = await fs.stat(join(folder, '.git')).then(Boolean, () => false);
    if (holdsGit) return above;
    if (dirname(folder) === folder) return [];
  }
}

export interface IgnoreFileAbove {
  /** Its folder, from the top of the repository. */
  base: string;
  bytes: Buffer;
  foldsCase: boolean;
}

/** `refused` decides what becomes of one that cannot be read. `way`: how the folder itself would name it. */
export async function ignoreFilesAbove(
  root: string,
  maxBytes: number,
  refused: (code: string, way: string) => void,
): Promise<{ files: IgnoreFileAbove[]; within: string }> {
  const folders = await foldersAbove(root);
  const top = folders[0] ?? root;
  const pathOf = (folder: string) => relative(top, folder).split(sep).join('/').normalize('NFC');
  const numberOf = (path: string) =>
    fs.lstat(path).then(
      ({ ino }) => ino,
      () => null,
    );
  const files: IgnoreFileAbove[] = [];
  for (const folder of folders) {
    const path = join(folder, '.gitignore');
    const read = await readRegular(path, maxBytes);
    if (read.state === 'refused') refused(read.code, relative(root, path).split(sep).join('/'));
    if (read.state !== 'found') continue;
    const foldsCase = (await numberOf(join(folder, '.GITIGNORE'))) === read.stats.ino;
    files.push({ base: pathOf(folder), bytes: read.bytes, foldsCase });
  }
  return { files, within: pathOf(root) };
}
