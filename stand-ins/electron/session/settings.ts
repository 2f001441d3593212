import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';

/** How this process was started. Read at once: the application scrubs its environment. */
export interface StartSettings {
  env: NodeJS.ProcessEnv;
  /** Folder of the application's `package.json`. */
  appPath: string;
  headless: boolean;
  /** A parent process plays the person and the system. */
  isDriven: boolean;
  /** The desktop around the application is that of a Mac, with a companion that can act on it. */
  playsMac: boolean;
  /** Origins that nobody here has a certificate for, and the server of this computer that answers in their place. */
  secureSites: Map<string, string>;
  /** Further switches of the browser. */
  browserSwitches: string[];
}

const { env } = process;
const hasDisplay = process.platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY);

export const start: StartSettings = {
  env: { ...env, PATH: [env.PATH, '/usr/bin', '/usr/local/bin'].filter(Boolean).join(delimiter) },
  appPath: process.cwd(),
  headless: !hasDisplay,
  isDriven: process.send !== undefined,
  playsMac: false,
  secureSites: new Map(),
  browserSwitches: [],
};

/** Where applications of this system keep their data. */
export function applicationDataFolder(platform = process.platform, env = start.env, home = homedir()): string {
  if (platform === 'darwin') return join(home, 'Library', 'Application Support');
  if (platform === 'win32') return env.APPDATA ?? join(home, 'AppData', 'Roaming');
  return env.XDG_CONFIG_HOME || join(home, '.config');
}

/** Somebody sits before the browser's windows. */
export const hasPerson = () => !start.headless && !start.isDriven;
