import { homedir, userInfo } from 'node:os';
import { isAbsolute } from 'node:path';

/** Our own settings. Whatever the application reads from the environment stands here, or the scrub removes it. */
export const MAIN_PROCESS_ENV_ALLOW_CONFIG = [
  // Endpoints and identity
  'VESKBRELL_CORE_GATEWAY_URL',
  'VESK_CORE_GATEWAY_URL',
  'VESKBRELL_AUTH_API_BASE_URL',
  'VESKBRELL_DESKTOP_AUTH_REALM',
  'VESKBRELL_DESKTOP_PRODUCT_FORM',
  'VESKBRELL_INSTANCE_NAME',
  'VESKBRELL_USER_DATA_DIR',
  'VESKBRELL_SEARCH_BASE_URL',
  'VESKBRELL_DOWNLOAD_PAGE_URL',
  // Local Runner
  'VESKBRELL_LOCAL_RUNNER',
  'VESKBRELL_LOCAL_RUNNER_DIR',
  'VESKBRELL_LOCAL_RUNNER_ENTRY',
  'VESKBRELL_LOCAL_RUNNER_NODE',
  'VESKBRELL_LOCAL_RUNNER_TRANSPORT',
  'VESKBRELL_LOCAL_RUNNER_STOP_ON_SIGNAL',
  'VESKBRELL_RUNNER_CONTRACT_HANDSHAKE',
  'VESKBRELL_RUNNER_ENGINE_MANAGER',
  'VESKBRELL_RUNNER_FILE_CONVERT',
  'VESKBRELL_RUNNER_KNOWLEDGE_CONVERT',
  'VESKBRELL_RUNNER_MEDIA_TOOLS',
  'VESKBRELL_RUNNER_SKILL_FFMPEG',
  'VESKBRELL_RUNNER_SSH_SFTP_CLOSE',
  'VESKBRELL_RUNNER_SSH_SHELL_COMPAT',
  // Desktop features
  'VESKBRELL_DESKTOP_APP_SCRIPT',
  'VESKBRELL_DESKTOP_RUN_COMMAND_HOME',
  'VESKBRELL_CARD_INLINE_IMAGES',
  // Development and tests
  'VESKBRELL_DEV_RENDERER_URL',
  'VESKBRELL_RENDERER_SOURCE',
  'VESKBRELL_DEV_SUPERVISOR_PID',
  'VESKBRELL_DEV_EPHEMERAL_PAIRING',
  'VESKBRELL_DEV_FORCE_SANDBOX_SELFCHECK_FAIL',
  'VESKBRELL_OPEN_DEVTOOLS',
  'VESKBRELL_UPDATE_PUBLIC_KEY',
  'VESKBRELL_UPDATE_SOURCE',
  'VESKBRELL_LOCAL_UI_TEST_NO_KEYCHAIN',
] as const;

/** A harness must never pass for a person, so what gives it away stays. */
export const AUTOMATION_MARKERS = [
  'VESKBRELL_E2E',
  'VESKBRELL_TEST_HARNESS',
  'VESKBRELL_AUTOMATION',
  'PLAYWRIGHT_TEST',
  'PW_TEST_SOURCE_TRANSFORM',
  'PW_TEST_REPORTER',
  'NODE_TEST_CONTEXT',
  'NODE_ENV',
  'CI',
] as const;
export const AUTOMATION_MARKER_PREFIX = 'PW_TEST_';

/** What a Linux desktop program needs to reach the screen. */
export const DISPLAY_VARIABLES = ['DISPLAY', 'WAYLAND_DISPLAY', 'XAUTHORITY', 'XDG_RUNTIME_DIR'] as const;

const SYSTEM_NAMES = [
  'PATH HOME SHELL TMPDIR USER LOGNAME LANG LANGUAGE TZ __CF_USER_TEXT_ENCODING',
  // The Linux desktop: its session, the keyring behind it, folders, and input methods for Chinese
  'DBUS_SESSION_BUS_ADDRESS XDG_SESSION_TYPE XDG_CURRENT_DESKTOP XDG_CONFIG_HOME XDG_CACHE_HOME XDG_DATA_HOME',
  'XDG_CONFIG_DIRS XDG_DATA_DIRS DESKTOP_SESSION XMODIFIERS GTK_IM_MODULE QT_IM_MODULE',
  // Without the version the platform looks for a keyring of long ago, and keeps secrets in the clear.
  'KDE_FULL_SESSION KDE_SESSION_VERSION GDK_SCALE GDK_DPI_SCALE XCURSOR_THEME XCURSOR_SIZE',
  // The platform names itself in the last one, and registers links and groups windows by it.
  'DESKTOP_STARTUP_ID XDG_ACTIVATION_TOKEN CHROME_DESKTOP',
  'SYSTEMROOT WINDIR SYSTEMDRIVE COMSPEC PATHEXT TEMP TMP USERNAME USERDOMAIN USERPROFILE HOMEDRIVE HOMEPATH',
  'APPDATA LOCALAPPDATA PROGRAMDATA ALLUSERSPROFILE PUBLIC PROGRAMFILES PROGRAMFILES(X86) PROGRAMW6432',
  'COMMONPROGRAMFILES COMMONPROGRAMFILES(X86) COMMONPROGRAMW6432 COMPUTERNAME OS NUMBER_OF_PROCESSORS',
  'PROCESSOR_ARCHITECTURE',
  // Authorities that somebody has added on Linux
  'SSL_CERT_FILE SSL_CERT_DIR',
].flatMap(names => names.split(' '));

/** Where a Linux desktop has no other place for it, the platform looks here for the system's proxy, after the scrub. */
const PROXY_NAMES = ['http_proxy', 'https_proxy', 'all_proxy', 'no_proxy'].flatMap(name => [name, name.toUpperCase()]);

const ALLOWED = new Set<string>([
  ...MAIN_PROCESS_ENV_ALLOW_CONFIG,
  ...AUTOMATION_MARKERS,
  ...DISPLAY_VARIABLES,
  ...SYSTEM_NAMES,
  ...PROXY_NAMES,
]);

/** Whether the main process keeps this variable. Windows writes `Path` and means `PATH`. */
export function keptInMainProcess(name: string, platform: NodeJS.Platform = process.platform): boolean {
  const known = platform === 'win32' ? name.toUpperCase() : name;
  return ALLOWED.has(known) || known.startsWith('LC_') || known.startsWith(AUTOMATION_MARKER_PREFIX);
}

export interface CapturedMainProcessEnv {
  /** The socket of the user's SSH agent. */
  sshAuthSock: string | null;
}

let captured: CapturedMainProcessEnv | null = null;
let launched: Readonly<Record<string, string>> = {};

/** Removes from this process what it does not need, credentials above all. Must run before any module reads a setting. */
export function scrubMainProcessEnv(env: NodeJS.ProcessEnv = process.env, platform = process.platform): void {
  const agent = env['SSH_AUTH_SOCK'];
  if (!captured) {
    captured = Object.freeze({ sshAuthSock: agent && isAbsolute(agent) ? agent : null });
    launched = Object.freeze(
      Object.fromEntries(Object.entries(env).flatMap(([name, value]) => (value ? [[name, value]] : []))),
    );
  }
  for (const name of Object.keys(env)) {
    if (!keptInMainProcess(name, platform)) delete env[name];
  }
  for (const name of PROXY_NAMES) {
    const proxy = env[name];
    if (proxy?.includes('@')) env[name] = proxy.replace(/^(\w+:\/\/)?.*@/, '$1');
  }
}

/** What the scrub took out and somebody may still need: in memory only, never handed on as a whole. */
export function capturedMainProcessEnv(): CapturedMainProcessEnv {
  return captured ?? { sshAuthSock: null };
}

/**
 * One variable of the environment that the application was started with, or null. Only for the password of the system's
 * proxy, and for the import of credentials that the user keeps there and asked to move: never for a child process, a log
 * or a page.
 */
export const launchedWith = (name: string): string | null => (Object.hasOwn(launched, name) ? launched[name]! : null);

/** What starts the application again hands its environment on, and the proxy wants its password there too. */
export function withProxyPasswords(startAgain: () => void, env: NodeJS.ProcessEnv = process.env): void {
  for (const name of PROXY_NAMES) if (launched[name]) env[name] = launched[name];
  try {
    startAgain();
  } finally {
    scrubMainProcessEnv(env);
  }
}

/** The user's home folder, or empty: in some containers the system does not list the account. */
export const accountHome = () => orEmpty(homedir);
export const accountName = () => orEmpty(() => userInfo().username);

function orEmpty(read: () => string) {
  try {
    return read();
  } catch {
    return '';
  }
}
