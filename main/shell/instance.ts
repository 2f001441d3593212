import { isAbsolute } from 'node:path';
import type { Log } from '../../shared/log.ts';
import { deepLinkAmong } from './deepLinks.ts';

/**
 * The user-data folder of this instance. It must be set before the single-instance lock, the log and any store, so that
 * each instance has its own.
 */
export function instanceUserDataFolder(env: NodeJS.ProcessEnv, defaultFolder: string, log: Pick<Log, 'warn'>): string {
  const folder = env['VESKBRELL_USER_DATA_DIR'];
  if (folder && isAbsolute(folder)) return folder;
  if (folder) log.warn('VESKBRELL_USER_DATA_DIR is not an absolute path and is ignored.');
  const name = env['VESKBRELL_INSTANCE_NAME'];
  if (name && /^[A-Za-z0-9_-]{1,40}$/.test(name)) return `${defaultFolder}-${name}`;
  if (name) log.warn('VESKBRELL_INSTANCE_NAME is not a plain name and is ignored.');
  return defaultFolder;
}

/** The arguments for a new start after this one ends: ours, with the new link in place of an old one. */
export function relaunchArguments(ownArguments: readonly string[], link: string | null): string[] {
  const others = ownArguments.filter(arg => deepLinkAmong([arg]) === null);
  return link ? [...others, link] : others;
}

export interface LaunchOptions {
  isQuitting(): boolean;
  /** Asks the platform for a new start once this process has ended. */
  relaunch(args: string[]): void;
  focusWindow(): void;
  handleDeepLink(link: string | null): void;
  /** Without the program itself. */
  ownArguments: readonly string[];
}

/** What a running instance does when it is started again, or handed a link. */
export function createLaunchHandler(options: LaunchOptions) {
  const { isQuitting, relaunch, focusWindow, handleDeepLink, ownArguments } = options;
  return (link: string | null) => {
    if (isQuitting()) return relaunch(relaunchArguments(ownArguments, link));
    focusWindow();
    handleDeepLink(link);
  };
}
