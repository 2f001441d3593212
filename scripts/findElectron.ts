import { spawn, spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { waitForLock } from './lock.mjs';

const root = join(import.meta.dirname, '..');
/** Enough for a slow line. Where it cannot be reached at all, its package gives up after some seconds. */
const FETCH_WITHIN_MS = 5 * 60_000;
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
  if (there || hasFailedLately(note)) return there;
  say(`Fetching Electron, for at most ${Math.ceil(fetchWithinMs / 60_000)} minutes …`);
  // Two that unpack it at once would replace the program that one of them runs already.
  const giveBack = await waitForLock(join(packageFolder, '.fetching'));
  try {
    // The start that had the lock before may have fetched it, or have tried in vain.
    if (!programIn(packageFolder) && !hasFailedLately(note)) await fetchProgram(packageFolder, fetchWithinMs);
    const fetched = programIn(packageFolder);
    if (!fetched) {
      mkdirSync(dirname(note), { recursive: true });
      writeFileSync(note, 'Electron could not be fetched. Remove this file to try again at the next start.\n');
    }
    return fetched;
  } finally {
    giveBack();
  }
}

/** The same where it can run: it opens nothing without a display, and refuses root. */
export async function usableElectron(): Promise<string | null> {
  const { platform, env } = process;
  if (platform === 'linux' && (process.getuid?.() === 0 || !(env.DISPLAY || env.WAYLAND_DISPLAY))) return null;
  const electron = await findElectron();
  const trouble = electron && sandboxTrouble(electron);
  if (trouble) console.log(trouble);
  return trouble ? null : electron;
}

function programIn(packageFolder: string): string | null {
  try {
    const program = join(packageFolder, 'dist', readFileSync(join(packageFolder, 'path.txt'), 'utf8'));
    return existsSync(program) ? program : null;
  } catch {
    return null;
  }
}

const hasFailedLately = (note: string) =>
  Date.now() - (statSync(note, { throwIfNoEntry: false })?.mtimeMs ?? 0) < TRY_AGAIN_AFTER_MS;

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

/**
 * Why Electron cannot run its pages in a sandbox here, or null. On some Linux systems it ends at once, unless either
 * everybody may make user namespaces or its helper belongs to root.
 */
export function sandboxTrouble(program: string): string | null {
  const helper = join(dirname(program), 'chrome-sandbox');
  const facts = statSync(helper, { throwIfNoEntry: false });
  if (process.platform !== 'linux' || !facts || (facts.uid === 0 && (facts.mode & 0o4001) === 0o4001)) return null;
  const { status } = spawnSync('unshare', ['--user', '--map-root-user', 'true']);
  if (status === 0 || status === null) return null;
  return `Electron cannot protect its pages here. To let it:\n  sudo chown root '${helper}' && sudo chmod 4755 '${helper}'`;
}
