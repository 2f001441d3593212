/** What private files need of the platform. `node:fs` serves as `fs`; it is handed in because the pages load this folder too. */
export interface PrivateFilesPlatform {
  fs: {
    readFileSync(path: string, encoding: 'utf8'): string;
    openSync(path: string, flags: string | number, mode?: number): number;
    writeFileSync(file: number, text: string): void;
    fsyncSync(file: number): void;
    closeSync(file: number): void;
    renameSync(from: string, to: string): void;
    rmSync(path: string, options: { force: true }): void;
    mkdirSync(path: string, options: { recursive: true; mode: number }): unknown;
    chmodSync(path: string, mode: number): void;
    fstatSync(file: number): { isFile(): boolean; uid: number; mode: number };
    readFileSync(file: number, encoding: 'utf8'): string;
    constants: { O_RDONLY: number; O_NOFOLLOW?: number; O_NONBLOCK?: number };
  };
  dirname(path: string): string;
  processId: number;
  /** Absent where the system has none. */
  userId?: number | undefined;
}

export type UnreadFile = { state: 'missing' } | { state: 'unreadable'; code: string };

/**
 * What a file has to be before it is believed: `own`, a regular file of this user at the very path and not behind a
 * link; `closed`, one besides that nobody else may read or write. Else it is `unreadable`, with the code `not_a_file`,
 * `foreign_owner` or `open_to_others`.
 */
export type FileTrust = 'any' | 'own' | 'closed';

/** Files for their owner only. Reading never throws; writing throws the platform's error and leaves the old file whole. */
export interface PrivateFiles {
  readText(path: string, trust?: FileTrust): { state: 'found'; text: string } | UnreadFile;
  /** Text that is not JSON is `unreadable` with the code `invalid_json`. */
  readJson(path: string, trust?: FileTrust): { state: 'found'; value: unknown } | UnreadFile;
  /**
   * The value of a file that is to be changed and written back. Undefined where there is none, or nothing that reads as
   * JSON. Throws where it can't be read just now: nobody may write over what is still in it.
   */
  readToChange(path: string): unknown;
  /** Replaces the file in one step. A missing folder is made; an existing one keeps its mode, since it may be the user's. */
  writeText(path: string, text: string): void;
  writeJson(path: string, value: unknown): void;
  /** Fine when there is none. */
  remove(path: string): void;
  /** Makes a folder of our own, or closes an existing one to others. */
  makeFolder(path: string): void;
}

const OWNER_FILE = 0o600;
const OWNER_FOLDER = 0o700;
const HELD: ReadonlySet<string> = new Set(['EPERM', 'EACCES', 'EBUSY']);
const HELD_MAX_MS = 100;

export function createPrivateFiles({ fs, dirname, processId, userId }: PrivateFilesPlatform): PrivateFiles {
  const makeMissingFolders = (path: string) => fs.mkdirSync(path, { recursive: true, mode: OWNER_FOLDER });

  function writeDurably(path: string, text: string) {
    // Made anew, so that neither a left-over file's mode nor a link in its place counts.
    fs.rmSync(path, { force: true });
    const file = fs.openSync(path, 'wx', OWNER_FILE);
    try {
      fs.writeFileSync(file, text);
      fs.fsyncSync(file);
    } finally {
      fs.closeSync(file);
    }
  }

  /** Asks the open file, which cannot be exchanged between the question and the reading. */
  function readTrusted(path: string, trust: FileTrust): string {
    const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = fs.constants;
    const file = fs.openSync(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
    try {
      const stats = fs.fstatSync(file);
      if (!stats.isFile()) throw distrust('not_a_file');
      if (userId !== undefined && stats.uid !== userId) throw distrust('foreign_owner');
      if (trust === 'closed' && (stats.mode & 0o077) !== 0) throw distrust('open_to_others');
      return fs.readFileSync(file, 'utf8');
    } finally {
      fs.closeSync(file);
    }
  }

  /** Makes a rename outlive a power cut. Not every system can do this for a folder. */
  function syncFolder(path: string) {
    try {
      const folder = fs.openSync(path, 'r');
      try {
        fs.fsyncSync(folder);
      } finally {
        fs.closeSync(folder);
      }
    } catch {}
  }

  /** On Windows a program that looks through new files may have the old one for a moment. */
  function replace(draft: string, path: string) {
    const until = performance.now() + HELD_MAX_MS;
    for (;;) {
      try {
        return fs.renameSync(draft, path);
      } catch (error) {
        if (!HELD.has(errorCode(error)) || performance.now() > until) throw error;
      }
    }
  }

  const files: PrivateFiles = {
    readText(path, trust = 'any') {
      try {
        return { state: 'found', text: trust === 'any' ? fs.readFileSync(path, 'utf8') : readTrusted(path, trust) };
      } catch (error) {
        const code = errorCode(error);
        if (code === 'ENOENT') return { state: 'missing' };
        // What an open says of a link that it may not follow.
        return { state: 'unreadable', code: code === 'ELOOP' ? 'not_a_file' : code };
      }
    },
    readJson(path, trust) {
      const read = files.readText(path, trust);
      if (read.state !== 'found') return read;
      try {
        return { state: 'found', value: JSON.parse(read.text) };
      } catch {
        return { state: 'unreadable', code: 'invalid_json' };
      }
    },
    readToChange(path) {
      const read = files.readJson(path);
      if (read.state === 'found') return read.value;
      if (read.state === 'missing' || read.code === 'invalid_json') return undefined;
      throw Object.assign(new Error('A file of this application cannot be read now.'), { code: read.code });
    },
    writeText(path, text) {
      makeMissingFolders(dirname(path));
      const draft = `${path}.${processId}.tmp`;
      try {
        writeDurably(draft, text);
        replace(draft, path);
      } catch (error) {
        try {
          fs.rmSync(draft, { force: true });
        } catch {}
        throw error;
      }
      syncFolder(dirname(path));
    },
    writeJson(path, value) {
      files.writeText(path, `${JSON.stringify(value, null, 2)}\n`);
    },
    remove(path) {
      fs.rmSync(path, { force: true });
    },
    makeFolder(path) {
      makeMissingFolders(path);
      try {
        fs.chmodSync(path, OWNER_FOLDER);
      } catch {
        // Some file systems know no modes.
      }
    },
  };
  return files;
}

const distrust = (code: string) => Object.assign(new Error(code), { code });

function errorCode(error: unknown): string {
  const code = error instanceof Error && 'code' in error ? error.code : null;
  return typeof code === 'string' ? code : 'unknown';
}
