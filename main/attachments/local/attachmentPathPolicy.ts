/**
 * Which places of this computer never come into a message, whoever names them: credentials, keychains, profiles of browsers
 * and mail programs, the system's folders and the application's own data. Asked of a path as written and of where it leads.
 */
import { statSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, isAbsolute, join, parse, resolve } from 'node:path';
import { isInside } from '../../shared/files/fileNames.ts';
import { realPathOf } from '../../shared/files/realPath.ts';

export interface PathPolicyContext {
  homeDir?: string;
  appDataDirs?: readonly unknown[];
  platform?: NodeJS.Platform;
}

type Place = readonly [reason: string, ...below: string[]];
/** Below the home folder, by what they hold. */
const SENSITIVE_HOME_LOCATIONS: readonly Place[] = [
  [
    'credential_store',
    ...['.ssh', '.gnupg', '.aws', '.azure', '.kube', '.docker', '.config/gcloud', '.config/gh', '.config/op'],
    ...['.password-store', '.local/share/keyrings', '.local/share/kwalletd', 'AppData/Local/Microsoft/Credentials'],
    ...['AppData/Roaming/Microsoft/Credentials', 'AppData/Roaming/Microsoft/Protect', 'AppData/Roaming/gnupg'],
  ],
  ['keychain', 'Library/Keychains', 'Library/Group Containers/2BUA8C4S2C.com.1password'],
  [
    'browser_profile',
    ...['Library/Application Support/Google/Chrome', 'Library/Application Support/Chromium', 'Library/Safari'],
    ...['Library/Application Support/Firefox', 'Library/Application Support/Microsoft Edge', 'Library/Cookies'],
    ...[
      'Library/Application Support/BraveSoftware',
      'Library/Application Support/Arc',
      'Library/Containers/com.apple.Safari',
    ],
    ...['.mozilla', '.config/google-chrome', '.config/chromium', '.config/microsoft-edge', '.config/BraveSoftware'],
    ...['snap/firefox', 'snap/chromium', 'AppData/Local/Google/Chrome', 'AppData/Local/Microsoft/Edge'],
    ...['AppData/Roaming/Mozilla', 'AppData/Local/BraveSoftware'],
  ],
  [
    'mail_profile',
    ...['Library/Mail', 'Library/Messages', 'Library/Containers/com.apple.mail', 'Library/Thunderbird', '.thunderbird'],
    ...['.local/share/evolution', 'AppData/Roaming/Thunderbird', 'AppData/Local/Microsoft/Outlook'],
  ],
];
const SENSITIVE_SYSTEM_LOCATIONS = [
  ...[
    '/System',
    '/Library',
    '/Applications',
    '/bin',
    '/sbin',
    '/usr',
    '/etc',
    '/private/etc',
    '/var/db',
    '/private/var/db',
  ],
  ...['/boot', '/dev', '/proc', '/sys', '/lib', '/lib64'],
];
/** There `/usr` would be a folder of the person's, on whatever drive. */
const SENSITIVE_WINDOWS_LOCATIONS = ['Windows', 'Program Files', 'Program Files (x86)', 'ProgramData'].map(
  name => `C:\\${name}`,
);
const CREDENTIAL_FILE_NAMES =
  /^(?:\.env(?:\..+)?|\.netrc|_netrc|\.pgpass|\.npmrc|\.pypirc|\.git-credentials|\.htpasswd|id_(?:rsa|dsa|ecdsa|ed25519)|credentials(?:\.json|\.ya?ml)?|.+\.(?:pem|key|p12|pfx|jks|keystore|kdbx|ppk|keychain(?:-db)?))$/i;

/** Larger than any key: presentations of Keynote have the same ending. Some of them are folders. */
const KEY_MAX_BYTES = 64 * 1024;
function isPresentation(path: string): boolean {
  if (!/\.key$/i.test(path)) return false;
  try {
    const stats = statSync(path);
    return stats.isDirectory() || stats.size > KEY_MAX_BYTES;
  } catch {
    return false;
  }
}

export interface SensitiveLocation {
  location: string;
  reason: string;
}

/** The path in its normal form, and the place to which it leads where that is another. */
export function formsOf(path: string): string[] {
  const written = resolve(path.trim());
  const real = realPathOf(written);
  return real === null || real === written ? [written] : [written, real];
}

/** These systems take names in capitals for the same names. */
const ignoresCase = (platform: NodeJS.Platform) => platform === 'darwin' || platform === 'win32';

/** Worked out once for a whole folder that is looked through. */
export function sensitiveLocations(context: PathPolicyContext): SensitiveLocation[] {
  const { homeDir = homedir(), appDataDirs = [], platform = process.platform } = context;
  const ofSystem = platform === 'win32' ? SENSITIVE_WINDOWS_LOCATIONS : SENSITIVE_SYSTEM_LOCATIONS;
  const home = resolve(homeDir);
  const own = appDataDirs.filter((path): path is string => typeof path === 'string' && isAbsolute(path));
  const places = [
    ...SENSITIVE_HOME_LOCATIONS.flatMap(([reason, ...below]) =>
      below.map(relative => ({ location: join(home, ...relative.split('/')), reason })),
    ),
    ...ofSystem.map(location => ({ location, reason: 'system_location' })),
    ...own.map(location => ({ location, reason: 'app_data' })),
  ];
  return places.flatMap(({ location, reason }) => formsOf(location).map(form => ({ location: form, reason })));
}

/** Null when the path may be attached. */
export function sensitiveLocalPathReason(
  candidate: unknown,
  context: PathPolicyContext = {},
  locations = sensitiveLocations(context),
): string | null {
  if (typeof candidate !== 'string') return 'invalid_path';
  const path = candidate.trim();
  if (path === '' || path.includes('\0') || !isAbsolute(path)) return 'invalid_path';
  const { homeDir = homedir(), platform = process.platform } = context;
  const plain = (form: string) => (ignoresCase(platform) ? form.toLowerCase() : form);
  const forms = formsOf(path).map(plain);
  const places = locations.map(({ location, reason }) => ({ location: plain(location), reason }));

  const homes = formsOf(homeDir).map(plain);
  if (forms.some(form => form === parse(form).root || homes.some(home => isInside(form, home)))) return 'too_broad';
  for (const form of forms) {
    const found = places.find(({ location }) => isInside(location, form));
    if (found) return found.reason;
  }
  if (forms.some(form => CREDENTIAL_FILE_NAMES.test(basename(form)) && !isPresentation(form))) return 'credential_file';
  const holds = forms.some(form => places.some(({ location }) => isInside(form, location)));
  return holds ? 'contains_sensitive_location' : null;
}

export function sensitivePathMessage(reason: string): string {
  if (reason === 'too_broad') {
    return 'This folder is too broad to attach (the disk root or your home folder). Attach a specific project folder or file instead.';
  }
  if (reason === 'invalid_path') return 'This is not a local file path.';
  return 'VeskBrell does not attach credentials, keychains, browser or mail profiles, system folders or its own data (or folders that contain them).';
}

/** For a file among several that was not taken. */
export function sensitiveRefusalCode(reason: string): string {
  if (reason === 'invalid_path') return 'attachment_path_invalid';
  return reason === 'too_broad' ? 'attachment_path_too_broad' : 'attachment_path_sensitive';
}
