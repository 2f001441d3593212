import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

const root = join(import.meta.dirname, '..');
const FETCH_WITHIN_MS = 60_000;
const TRY_AGAIN_AFTER_MS = 24 * 60 * 60_000;

export interface FindElectronOptions {
  /** The folder of the npm package, which comes without its program. */
  packageFolder?: string;
  /** Remembers that the program could not be had, so that not every start waits for it. */
  note?: string;
  fetchWithinMs?: number;
  say?: (line: string) => void;
}

/** Electron's program, fetched by its own package when it is missing; null when it does not come in time. */
export async function findElectron(options: FindElectronOptions = {}): Promise<string | null> {
  const packageFolder = options.packageFolder ?? join(root, 'node_modules', 'electron');
  const note = options.note ?? join(root, 'node_modules', '.cache', 'electron-not-fetched');
  const { fetchWithinMs = FETCH_WITHIN_MS, say = console.log } = options;

  const there = programIn(packageFolder);
  if (there) return there;
  const failedAt = statSync(note, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  if (Date.now() - failedAt < TRY_AGAIN_AFTER_MS) return null;
  say(`Fetching Electron, for at most ${Math.ceil(fetchWithinMs / 1000)} seconds …`);
  await fetchProgram(packageFolder, fetchWithinMs);
  const fetched = programIn(packageFolder);
  if (fetched) rmSync(note, { force: true });
  else {
    mkdirSync(dirname(note), { recursive: true });
    writeFileSync(note, 'Electron could not be fetched. Remove this file to try again at the next start.\n');
  }
  return fetched;
}

function programIn(packageFolder: string): string | null {
  try {
    const program = join(packageFolder, 'dist', readFileSync(join(packageFolder, 'path.txt'), 'utf8'));
    return existsSync(program) ? program : null;
  } catch {
    return null;
  }
}

function fetchProgram(packageFolder: string, withinMs: number): Promise<void> {
  return new Promise(resolve => {
    const child = spawn(process.execPath, [join(packageFolder, 'install.js')], { stdio: 'ignore' });
    const timer = setTimeout(() => child.kill('SIGKILL'), withinMs);
    const end = () => {
      clearTimeout(timer);
      resolve();
    };
    child.once('error', end);
    child.once('close', end);
  });
}
