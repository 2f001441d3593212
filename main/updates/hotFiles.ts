/** The folder of updates: each one under its id, and the state beside them. Only verified page files ever get there. */
import { randomBytes } from 'node:crypto';
import nodeFs from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { sha256InTurns, workInTurns } from '../shared/files/inTurns.ts';
import { renameFile } from '../shared/files/renameFile.ts';
import type { HotFiles as PageFiles } from './hotArchive.ts';
import { isBundleId } from './hotManifest.ts';

const ARCHIVE = 'bundle.tar.zst';
const STATE = 'state.json';
const STAGE = '.stage-';
const FOLDER_MODE = 0o700;
const READ_ONLY = { flag: 'wx', mode: 0o400 } as const;

export type FileFunctions = Pick<typeof nodeFs, 'mkdir' | 'readFile' | 'writeFile' | 'rename' | 'rm' | 'readdir'>;

export type HotFiles = ReturnType<typeof createHotFiles>;

export function createHotFiles(root: string, fs: FileFunctions = nodeFs) {
  const makeFolder = (path: string) => fs.mkdir(path, { recursive: true, mode: FOLDER_MODE });
  const remove = (path: string) => fs.rm(path, { recursive: true, force: true });
  let lastWrite: Promise<unknown> = Promise.resolve();

  const readArchive = (id: string) => fs.readFile(join(root, id, ARCHIVE));

  /** After a loss of power a stored archive may be cut short. */
  async function isWhole(id: string): Promise<boolean> {
    const archive = await readArchive(id).catch(() => null);
    return archive !== null && (await sha256InTurns(archive, workInTurns())) === id;
  }

  async function putInPlace(stage: string, id: string) {
    const place = join(root, id);
    try {
      await fs.rename(stage, place);
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException;
      // Windows says of a folder that is there that it may not be replaced.
      if (!['EEXIST', 'ENOTEMPTY', 'EPERM'].includes(code)) throw error;
      if (await isWhole(id)) return remove(stage);
      await remove(place);
      await renameFile(stage, place, fs.rename);
    }
  }

  return {
    readState: () => fs.readFile(join(root, STATE), 'utf8'),

    /** Writes go one after the other, whatever became of the one before. */
    writeState(text: string): Promise<void> {
      const write = async () => {
        const next = join(root, `${STATE}.next`);
        await makeFolder(root);
        await fs.writeFile(next, text, { mode: 0o600, flush: true });
        await renameFile(next, join(root, STATE), fs.rename);
      };
      const written = lastWrite.then(write, write);
      lastWrite = written;
      return written;
    },

    readArchive,

    /** All of it or nothing is there afterwards. */
    async keep(id: string, archive: Uint8Array, files: PageFiles): Promise<void> {
      const stage = join(root, STAGE + randomBytes(8).toString('hex'));
      try {
        await makeFolder(stage);
        for (const [name, content] of files) {
          const path = join(stage, 'renderer', name);
          await makeFolder(dirname(path));
          await fs.writeFile(path, content, READ_ONLY);
        }
        await fs.writeFile(join(stage, ARCHIVE), archive, { ...READ_ONLY, flush: true });
        await putInPlace(stage, id);
      } catch (error) {
        await remove(stage).catch(() => {});
        throw error;
      }
    },

    /** Removes all but these, and what an update that was cut off has left. */
    async removeOthers(ids: ReadonlySet<string>): Promise<void> {
      const names = await fs.readdir(root).catch(() => []);
      const old = names.filter(name => name.startsWith(STAGE) || (isBundleId(name) && !ids.has(name)));
      // What cannot be removed now is tried the next time.
      for (const name of old) await remove(join(root, name)).catch(() => {});
    },
  };
}
