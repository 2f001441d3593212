import { tmpdir } from 'node:os';
import { accountHome, accountName, DISPLAY_VARIABLES } from './processEnvironment.ts';

const SYSTEM_PATH = '/usr/bin:/bin:/usr/sbin:/sbin';
/** Where people install their own tools stands first. */
const TOOLCHAIN_PATH = `/opt/homebrew/bin:/opt/homebrew/sbin:/usr/local/bin:${SYSTEM_PATH}`;
const DEFAULT_LANG = 'en_US.UTF-8';
const LOCALE_VARIABLES = [
  'LANG',
  'LC_ALL',
  'LC_CTYPE',
  'LC_COLLATE',
  'LC_MESSAGES',
  'LC_MONETARY',
  'LC_NUMERIC',
  'LC_TIME',
];

/** What one kind of child process is given beside the user's folders, name and locale. No other name gets in. */
interface ChildEnvRule {
  path: string;
  /** Nothing of the user's, not even the home folder. */
  bare?: boolean;
  /** May show itself on the screen. */
  display?: boolean;
  /** The user's own shell, by its path. */
  shell?: boolean;
  fixed?: Readonly<Record<string, string>>;
  /** For a user without a language of its own. */
  lang?: string;
  /** Names that the caller may add. */
  extras: readonly string[];
}

const PURPOSES = {
  /** The fixed tools of the operating system. */
  'system-tool': { path: SYSTEM_PATH, display: true, extras: ['LC_ALL'] },
  /** Our own helper for what only a native program may do. */
  companion: { path: SYSTEM_PATH, display: true, extras: [] },
  /** Asks for an administrator. What runs after it runs as root, so nothing of the user's may reach it. */
  'privileged-auth': { path: SYSTEM_PATH, bare: true, fixed: { LANG: DEFAULT_LANG }, extras: [] },
  'local-runner': {
    path: TOOLCHAIN_PATH,
    shell: true,
    extras: [
      'VESK_LOCAL_RUNNER_HOST',
      // In development the application itself may serve as the runtime.
      'ELECTRON_RUN_AS_NODE',
      // For the Runner itself: none of the commands that it starts gets it.
      'SSH_AUTH_SOCK',
      'VESK_RUNNER_FILE_CONVERT',
      'VESK_RUNNER_ENGINE_MANAGER',
      'VESK_RUNNER_SSH_SHELL_COMPAT',
      'VESK_RUNNER_SSH_SFTP_CLOSE',
      'VESK_RUNNER_CONTRACT_HANDSHAKE',
      'VESK_RUNNER_KNOWLEDGE_CONVERT',
    ],
  },
  /** A command without a terminal: nothing in it may wait for a person. */
  'desktop-command': {
    path: TOOLCHAIN_PATH,
    fixed: {
      SHELL: '/bin/sh',
      TERM: 'dumb',
      PAGER: 'cat',
      GIT_PAGER: 'cat',
      GIT_TERMINAL_PROMPT: '0',
      LESS: 'FRX',
      NO_COLOR: '1',
    },
    lang: DEFAULT_LANG,
    extras: [],
  },
  /** The user's own login shell. */
  'user-terminal': {
    path: TOOLCHAIN_PATH,
    fixed: { TERM: 'xterm-256color', COLORTERM: 'truecolor' },
    lang: DEFAULT_LANG,
    extras: ['SHELL', 'COLUMNS', 'LINES', 'SSH_AUTH_SOCK'],
  },
} satisfies Record<string, ChildEnvRule>;
export type ChildEnvPurpose = keyof typeof PURPOSES;

export interface ChildEnvContext {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  home: string;
  temp: string;
  /** Empty when it cannot be read. */
  user: string;
}

export type ChildEnvErrorCode = 'child_env_name_not_allowed' | 'child_env_value_invalid' | 'child_env_home_unavailable';

/** The child process is not started. The message names variables, never their values. */
export class ChildEnvError extends Error {
  override name = 'ChildEnvError';
  readonly code: ChildEnvErrorCode;
  constructor(code: ChildEnvErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

const FOLDER = /^\/[\p{L}\p{M}\p{N} _.\-/@+]{0,1023}$/u;
const USER = /^[A-Za-z0-9_.@ -]{1,64}$/;
const LOCALE = /^[A-Za-z0-9_.@-]{1,64}$/;
const TIME_ZONE = /^:?[A-Za-z0-9_+/-]{1,64}$/;
const VARIABLE = /^[A-Za-z_][A-Za-z0-9_]{0,127}$/;
const MAX_VALUE = 4096;

/** The environment of one child process, built from nothing. Throws a `ChildEnvError` rather than hand on our own. */
export function buildChildEnv(
  purpose: ChildEnvPurpose,
  options: { extra?: Readonly<Record<string, string>> } = {},
  context: ChildEnvContext = defaultChildEnvContext(),
): Record<string, string> {
  const rule: ChildEnvRule = PURPOSES[purpose];
  const child: Record<string, string> = { PATH: rule.path, ...(!rule.bare && userFacts(rule, context)), ...rule.fixed };
  for (const [name, value] of Object.entries(options.extra ?? {})) {
    if (!rule.extras.includes(name)) {
      const shown = VARIABLE.test(name) ? name : 'A malformed name';
      throw new ChildEnvError(
        'child_env_name_not_allowed',
        `${shown} is not allowed in the environment of a "${purpose}" process.`,
      );
    }
    if (!isPlainValue(value)) {
      throw new ChildEnvError('child_env_value_invalid', `The value of ${name} is not usable in an environment.`);
    }
    child[name] = value;
  }
  return child;
}

function userFacts(rule: ChildEnvRule, context: ChildEnvContext): Record<string, string> {
  if (!FOLDER.test(context.home)) {
    throw new ChildEnvError(
      'child_env_home_unavailable',
      'The home directory is not available; the process is not started.',
    );
  }
  const facts: Record<string, string> = {
    HOME: context.home,
    TMPDIR: FOLDER.test(context.temp) ? context.temp : '/tmp',
  };
  if (USER.test(context.user)) facts['USER'] = facts['LOGNAME'] = context.user;
  const copy = (names: readonly string[], accepted: (value: string) => boolean) => {
    for (const name of names) {
      const value = context.env[name];
      if (value !== undefined && accepted(value)) facts[name] = value;
    }
  };
  copy(LOCALE_VARIABLES, value => LOCALE.test(value));
  copy(['TZ'], value => TIME_ZONE.test(value));
  if (rule.shell) copy(['SHELL'], value => FOLDER.test(value));
  if (rule.display && context.platform === 'linux') copy(DISPLAY_VARIABLES, isPlainValue);
  if (rule.lang !== undefined) facts['LANG'] ??= rule.lang;
  return facts;
}

function isPlainValue(value: unknown): value is string {
  return typeof value === 'string' && value.length <= MAX_VALUE && !value.includes('\0');
}

export function defaultChildEnvContext(): ChildEnvContext {
  return { platform: process.platform, env: process.env, home: accountHome(), temp: tmpdir(), user: accountName() };
}
