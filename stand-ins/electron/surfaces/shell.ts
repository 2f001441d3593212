import { cp, lstat, mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { join, parse, resolve } from 'node:path';
import { record } from './calls.ts';
import { host } from './host.ts';
import { settings } from './settings.ts';
import { openWithSystem, revealWithSystem } from './systemOpener.ts';

async function openExternal(url: string): Promise<void> {
  record('shell.openExternal', url);
  const { protocol } = new URL(url);
  if (!host.person) return;
  if (protocol === 'https:' || protocol === 'http:') return host.person.openAddress(url);
  const failure = await openWithSystem(url);
  if (failure) throw new Error(failure);
}

async function openPath(path: string): Promise<string> {
  record('shell.openPath', path);
  if (settings.openPathError) return settings.openPathError;
  return host.person ? openWithSystem(path) : '';
}

function showItemInFolder(path: string) {
  record('shell.showItemInFolder', path);
  if (host.person) void revealWithSystem(path);
}

async function trashItem(path: string): Promise<void> {
  record('shell.trashItem', path);
  await lstat(path);
  const trash = settings.trashFolder ?? defaultTrash();
  await mkdir(join(trash, 'files'), { recursive: true, mode: 0o700 });
  await mkdir(join(trash, 'info'), { recursive: true, mode: 0o700 });
  const { name, note } = await claimName(trash, path);
  await move(path, join(trash, 'files', name)).catch(async error => {
    await rm(note, { force: true });
    throw error;
  });
}

/** Only a person's own trash is that of the system: a test keeps its litter to itself. */
function defaultTrash(): string {
  if (host.person && process.platform === 'linux') return join(homedir(), '.local', 'share', 'Trash');
  return join(host.userDataFolder() ?? tmpdir(), 'Trash');
}

/** The note tells file managers where the item came from. Whoever creates it owns the name, so nothing is overwritten. */
async function claimName(trash: string, path: string): Promise<{ name: string; note: string }> {
  const { name: stem, ext } = parse(path);
  const origin = resolve(path).split('/').map(encodeURIComponent).join('/');
  const local = new Date(Date.now() - new Date().getTimezoneOffset() * 60_000).toISOString().slice(0, 19);
  for (let number = 1; ; number++) {
    const name = number === 1 ? `${stem}${ext}` : `${stem} ${number}${ext}`;
    const note = join(trash, 'info', `${name}.trashinfo`);
    const taken = await lstat(join(trash, 'files', name)).catch(() => null);
    if (taken) continue;
    try {
      await writeFile(note, `[Trash Info]\nPath=${origin}\nDeletionDate=${local}\n`, { flag: 'wx', mode: 0o600 });
      return { name, note };
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
}

async function move(from: string, to: string) {
  try {
    await rename(from, to);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
    // The original goes only once the whole copy stands.
    await cp(from, to, { recursive: true, errorOnExist: true, force: false, verbatimSymlinks: true });
    await rm(from, { recursive: true });
  }
}

export const shell = { openExternal, openPath, showItemInFolder, trashItem };
