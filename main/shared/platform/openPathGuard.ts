import { realpath, stat } from 'node:fs/promises';
import { extname, isAbsolute } from 'node:path';
import type { Log } from '../../../shared/log.ts';

const endings = (lines: readonly string[]): ReadonlySet<string> => new Set(lines.flatMap(line => line.split(' ')));

/** What macOS, Windows or Linux run, install or connect to when it is opened, instead of showing it. */
const LAUNCHABLE = endings([
  '.app .command .sh .bash .zsh .csh .ksh .fish .tool .terminal .workflow .action .scpt .scptd .applescript',
  '.pkg .mpkg .dmg .sparseimage .sparsebundle .jar .prefpane .osax .kext .plugin .saver .webloc .inetloc .fileloc .url .desktop',
  '.afploc .ftploc .vncloc .mobileconfig .configprofile .shortcut .wdgt .qlgenerator .mdimporter .bundle .caction',
  '.exe .bat .cmd .com .pif .ps1 .psm1 .ps1xml .psc1 .vb .vbs .vbe .jse .wsf .wsh .wsc .sct .hta .lnk .scf .scr .cpl .xll .wsb',
  '.msi .msp .mst .msu .msc .msix .msixbundle .appx .appxbundle .appinstaller .application .appref-ms .gadget .xbap',
  '.reg .inf .chm .hlp .rdp .diagcab .settingcontent-ms .search-ms .searchconnector-ms .library-ms .iso .img .vhd .vhdx',
  '.appimage .run .deb .rpm .snap .flatpak .flatpakref .flatpakrepo .jnlp .air',
]);
/** These are texts elsewhere. */
const LAUNCHABLE_ON_WINDOWS = endings(['.py .pyw .pyc .pyz .pyzw .js .rb .rbw .pl .ahk']);

export type OpenPathRefusal = 'open_path_invalid' | 'open_path_launchable' | 'open_path_executable';

/** Why this path is not opened, or null. A missing file passes: opening it fails by itself. */
export async function openPathRefusal(path: string): Promise<OpenPathRefusal | null> {
  if (typeof path !== 'string' || path.includes('\0') || !isAbsolute(path)) return 'open_path_invalid';
  // The system opens what a link points to, whatever the link is called.
  const target = await realpath(path).catch(() => path);
  if ([path, target].some(it => isLaunchable(it))) return 'open_path_launchable';
  const facts = await stat(target).catch(() => null);
  const isExecutable = facts?.isFile() && (facts.mode & 0o111) !== 0 && extensionOf(target) === '';
  return isExecutable ? 'open_path_executable' : null;
}

/** Windows ignores dots and blanks at the end of a name, and would run "a.exe." all the same. */
const extensionOf = (path: string) =>
  extname(path.replace(/[\s./\\\p{Default_Ignorable_Code_Point}]+$/u, '')).toLowerCase();

/** By its name alone. */
export function isLaunchable(path: string, platform: NodeJS.Platform = process.platform): boolean {
  // There "a.exe::$DATA" is "a.exe", too.
  const names = platform === 'win32' ? [path, path.replace(/(?<=[^/\\]{2}):[^/\\]*$/, '')] : [path];
  return names
    .map(extensionOf)
    .some(ending => LAUNCHABLE.has(ending) || (platform === 'win32' && LAUNCHABLE_ON_WINDOWS.has(ending)));
}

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
