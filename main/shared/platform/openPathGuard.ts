import { realpath, stat } from 'node:fs/promises';
import { extname, isAbsolute } from 'node:path';
import type { Log } from '../../../shared/log.ts';

/** What macOS, Windows or Linux run when it is opened, instead of showing it. */
export const LAUNCHABLE_EXTENSIONS: ReadonlySet<string> = new Set(
  [
    '.app .command .sh .bash .zsh .csh .ksh .fish .tool .terminal .workflow .action .scpt .scptd .applescript',
    '.pkg .mpkg .dmg .jar .prefpane .osax .kext .plugin .saver .webloc .inetloc .fileloc .url .desktop',
    '.exe .bat .cmd .com .ps1 .vbs .vbe .jse .wsf .msi .lnk .scr .appimage .run',
  ].flatMap(line => line.split(' ')),
);

export type OpenPathRefusal = 'open_path_invalid' | 'open_path_launchable' | 'open_path_executable';

/** Why this path is not opened, or null. A missing file passes: opening it fails by itself. */
export async function openPathRefusal(path: string): Promise<OpenPathRefusal | null> {
  if (typeof path !== 'string' || path.includes('\0') || !isAbsolute(path)) return 'open_path_invalid';
  // The system opens what a link points to, whatever the link is called.
  const target = await realpath(path).catch(() => path);
  if ([path, target].some(it => LAUNCHABLE_EXTENSIONS.has(extensionOf(it)))) return 'open_path_launchable';
  const facts = await stat(target).catch(() => null);
  const isExecutable = facts?.isFile() && (facts.mode & 0o111) !== 0 && extensionOf(target) === '';
  return isExecutable ? 'open_path_executable' : null;
}

/** Windows ignores dots and blanks at the end of a name, and would run "a.exe." all the same. */
const extensionOf = (path: string) => extname(path.replace(/[\s./\\]+$/, '')).toLowerCase();

/** Opens documents with their application, and nothing that would run. Answers an error text, empty on success. */
export function guardedOpenPath(
  open: (path: string) => Promise<string>,
  log: Pick<Log, 'warn'>,
): (path: string) => Promise<string> {
  return async path => {
    const refusal = await openPathRefusal(path);
    if (!refusal) return open(path);
    log.warn(`Refused to open a path with the system (${refusal}).`);
    return 'VeskBrell does not open apps, scripts, installers or executables from here. Reveal it in the Finder instead.';
  };
}
