import { constants } from 'node:fs';
import fs from 'node:fs/promises';
import { basename, join } from 'node:path';
import { type FolderEntry, folderEntries } from './folderEntries.ts';

/**
 * A folder held by what it is, not by its path: whoever puts a link in its place, or in that of a folder above it, leads
 * nothing that is written here to another one.
 */
export interface HeldFolder {
  /** Where it was when it was opened. */
  readonly path: string;
  /** The path by which an entry is reached, for one call of the file system at a time. */
  at(name: string): Promise<string>;
  entries(): Promise<FolderEntry[]>;
  /** Makes what was renamed or linked in it outlive a power cut. */
  sync(): Promise<void>;
  close(): Promise<void>;
}

export class FolderError extends Error {
  /** `not_a_folder`: a link or a file stands there. `moved`: another folder stands at its path now. */
  readonly code: 'not_a_folder' | 'moved' | 'name_invalid';
  constructor(code: FolderError['code']) {
    super(code);
    this.name = 'FolderError';
    this.code = code;
  }
}

const { O_RDONLY, O_DIRECTORY = 0, O_NOFOLLOW = 0 } = constants;

/**
 * Opens the folder that lies `names` below `root`, and follows no link on the way from there. With `create` missing ones
 * are made, with that mode. The root itself may be reached by links: the user chose it.
 */
export async function holdFolder(
  root: string,
  names: readonly string[] = [],
  options: { create?: number } = {},
): Promise<HeldFolder> {
  let folder = await open(await fs.realpath(root));
  for (const name of names) {
    try {
      const path = await folder.at(name);
      if (options.create !== undefined) await fs.mkdir(path, options.create).catch(ifExists);
      folder = await open(path, { folder, name });
    } catch (error) {
      await folder.close();
      throw error;
    }
  }
  return folder;
}

async function open(path: string, above?: { folder: HeldFolder; name: string }): Promise<HeldFolder> {
  const handle = await fs.open(path, O_RDONLY | O_DIRECTORY | O_NOFOLLOW).catch((error: NodeJS.ErrnoException) => {
    throw error.code === 'ENOTDIR' || error.code === 'ELOOP' ? new FolderError('not_a_folder') : error;
  });
  // Windows opens files and what links lead to all the same.
  if (O_NOFOLLOW === 0 && !(await fs.lstat(path).catch(() => null))?.isDirectory()) {
    await handle.close();
    throw new FolderError('not_a_folder');
  }
  const { dev, ino } = await handle.stat({ bigint: true });
  const isSame = async (other: string) => {
    const stats = await fs.stat(other, { bigint: true }).catch(() => null);
    return stats?.ino === ino && stats.dev === dev;
  };
  // Both systems can name an open folder by its identity. Elsewhere its path has to do, looked at before each use.
  const named =
    process.platform === 'linux'
      ? `/proc/self/fd/${handle.fd}`
      : process.platform === 'darwin'
        ? `/.vol/${dev}/${ino}`
        : null;
  const identity = named !== null && (await isSame(named)) ? named : null;
  const shown = above ? join(above.folder.path, above.name) : path;
  await above?.folder.close();
  const here = async () => {
    if (identity === null && !(await isSame(shown))) throw new FolderError('moved');
    return identity ?? shown;
  };
  return {
    path: shown,
    async at(name) {
      const isName = name !== '' && name !== '.' && name !== '..' && name === basename(name) && !name.includes('\0');
      if (!isName) throw new FolderError('name_invalid');
      return join(await here(), name);
    },
    entries: async () => folderEntries(await here()),
    // Some file systems cannot do this for folders.
    sync: () => handle.sync().catch(() => {}),
    close: () => handle.close(),
  };
}

function ifExists(error: NodeJS.ErrnoException): void {
  if (error.code !== 'EEXIST') throw error;
}
