/** What private files need of the platform. `node:fs` serves as `fs`; it is handed in because the pages load this folder too. */
export interface PrivateFilesPlatform {
  fs: {
    readFileSync(path: string, encoding: 'utf8'): string;
    openSync(path: string, flags: string, mode?: number): number;
    writeFileSync(file: number, text: string): void;
    fsyncSync(file: number): void;
    closeSync(file: number): void;
    renameSync(from: string, to: string): void;
    rmSync(path: string, options: { force: true }): void;
    mkdirSync(path: string, options: { recursive: true; mode: number }): unknown;
    chmodSync(path: string, mode: number): void;
  };
  dirname(path: string): string;
  processId: number;
}

export type NotRead = { state: 'missing' } | { state: 'unreadable'; code: string };

/** Files for their owner only. Reading never throws; writing throws the platform's error and leaves the old file whole. */
export interface PrivateFiles {
  readText(path: string): { state: 'found'; text: string } | NotRead;
  /** Text that is not JSON is `unreadable` with the code `invalid_json`. */
  readJson(path: string): { state: 'found'; value: unknown } | NotRead;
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

export function createPrivateFiles({ fs, dirname, processId }: PrivateFilesPlatform): PrivateFiles {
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

  const files: PrivateFiles = {
    readText(path) {
      try {
        return { state: 'found', text: fs.readFileSync(path, 'utf8') };
      } catch (error) {
        const code = errorCode(error);
        return code === 'ENOENT' ? { state: 'missing' } : { state: 'unreadable', code };
      }
    },
    readJson(path) {
      const read = files.readText(path);
      if (read.state !== 'found') return read;
      try {
        return { state: 'found', value: JSON.parse(read.text) };
      } catch {
        return { state: 'unreadable', code: 'invalid_json' };
      }
    },
    writeText(path, text) {
      makeMissingFolders(dirname(path));
      const draft = `${path}.${processId}.tmp`;
      try {
        writeDurably(draft, text);
        fs.renameSync(draft, path);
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

function errorCode(error: unknown): string {
  const code = error instanceof Error && 'code' in error ? error.code : null;
  return typeof code === 'string' ? code : 'unknown';
}
