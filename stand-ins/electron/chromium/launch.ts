import { type ChildProcess, spawn } from 'node:child_process';
import { createHash, randomUUID } from 'node:crypto';
import { chownSync, copyFileSync, existsSync, lstatSync, mkdirSync, mkdtempSync, rmSync, statSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { Connection } from './connection.ts';

export interface LaunchOptions {
  program: string;
  /** Where the browser keeps its profile; made when missing. */
  profile: string;
  headless: boolean;
  /** The address of a first page, in a window without the browser's own bars. */
  firstPage?: string;
  env: NodeJS.ProcessEnv;
  switches?: string[];
}

export interface RunningChromium {
  connection: Connection;
  process: ChildProcess;
  /** Resolves when the process has gone. */
  gone: Promise<void>;
  /** What it wrote, when it ended without being asked to. */
  trouble(): string | null;
  /** Leaves bytes in a new file that the browser can read. Whoever asks removes it. */
  leaveFile(parts: Uint8Array[]): Promise<string>;
  /** Lets the browser write its profile, and ends it by force when that takes too long. */
  close(): Promise<void>;
  /** For the last moment of this process. */
  kill(): void;
}

const switches = [
  '--remote-debugging-pipe',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-auto-reload',
  '--disable-background-networking',
  '--disable-breakpad',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-domain-reliability',
  '--disable-field-trial-config',
  '--disable-infobars',
  '--disable-search-engine-choice-screen',
  '--disable-session-crashed-bubble',
  '--disable-sync',
  '--hide-crash-restore-bubble',
  '--metrics-recording-only',
  '--password-store=basic',
  '--use-mock-keychain',
  // The application asks its pages whether a program drives them. Without the second one a bar warns of the first.
  '--disable-blink-features=AutomationControlled',
  '--test-type',
  '--force-color-profile=srgb',
  // The page that lays others into itself.
  '--enable-features=Glic',
  `--disable-features=${[
    'BackForwardCache',
    'DownloadBubble',
    'LocalNetworkAccessChecks',
    'MediaRouter',
    'OptimizationHints',
    'Translate',
    'WebUIOmniboxAimPopup',
    'WebUIOmniboxPopup',
  ].join()}`,
];

/** Root may not run Chromium with its sandbox on, so this user does. */
const nobody = 65534;
const CLOSE_WITHIN_MS = 3000;

export function launchChromium(options: LaunchOptions) {
  const { program, profile, headless, firstPage, env, switches: more = [] } = options;
  const asNobody = process.getuid?.() === 0;
  const folder = asNobody ? profileOfNobody(profile) : profile;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  if (asNobody) chownSync(folder, nobody, nobody);
  // A crash leaves them behind, and after a change of the host's name they keep the profile shut.
  for (const name of ['SingletonLock', 'SingletonSocket', 'SingletonCookie']) {
    rmSync(join(folder, name), { force: true });
  }

  const environment = asNobody ? { ...env, ...homeOfNobody(folder, env) } : env;
  const child = spawn(
    program,
    [
      ...switches,
      `--user-data-dir=${folder}`,
      ...(headless ? ['--headless'] : []),
      firstPage ? `--app=${firstPage}` : '--no-startup-window',
      ...more,
    ],
    {
      // A group of its own: Ctrl+C in a terminal is for the application, which then closes its browser.
      detached: process.platform !== 'win32',
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      env: environment,
      ...(asNobody && { uid: nobody, gid: nobody }),
    },
  );
  let isAsked = false;
  let endedAlone = false;
  let written = '';
  child.stderr?.on('data', chunk => (written = (written + chunk).slice(-2000)));
  const connection = new Connection(child.stdio[3] as Writable, child.stdio[4] as Readable);
  const gone = new Promise<void>(resolve => {
    child.once('error', () => resolve());
    child.once('exit', () => resolve());
  }).then(() => connection.end());

  const kill = () => {
    if (child.exitCode !== null || child.signalCode !== null || !child.pid) return;
    try {
      if (process.platform === 'win32') child.kill('SIGKILL');
      else process.kill(-child.pid, 'SIGKILL');
    } catch {
      // It has just gone by itself.
    }
  };
  // A browser that let the line go may live on without it, where nobody could end it any more.
  connection.browser.onEnd(() => {
    endedAlone = !isAsked;
    setTimeout(kill, CLOSE_WITHIN_MS).unref();
  });
  const close = async () => {
    isAsked = true;
    connection.browser.tell('Browser.close');
    const timer = setTimeout(kill, CLOSE_WITHIN_MS);
    await gone;
    clearTimeout(timer);
  };
  const leaveFile = async (parts: Uint8Array[]) => {
    const path = join(folder, `left-${randomUUID()}`);
    const file = await open(path, 'wx', 0o600);
    try {
      if (asNobody) await file.chown(nobody, nobody);
      for (const part of parts) await file.writeFile(part);
    } finally {
      await file.close();
    }
    return path;
  };
  return {
    connection,
    process: child,
    gone,
    trouble: () => (endedAlone ? written : null),
    leaveFile,
    close,
    kill,
  } satisfies RunningChromium;
}

/** What root's own settings name lies in folders that the browser cannot enter, the key to the screen too. */
function homeOfNobody(folder: string, env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const home = { HOME: folder, XDG_CONFIG_HOME: '', XDG_CACHE_HOME: '', XDG_RUNTIME_DIR: '' };
  const key = env.XAUTHORITY ?? join(env.HOME ?? '', '.Xauthority');
  if (!env.DISPLAY || !existsSync(key)) return home;
  const copy = join(folder, 'screen-key');
  copyFileSync(key, copy);
  chownSync(copy, nobody, nobody);
  return { ...home, XAUTHORITY: copy };
}

/**
 * The unprivileged browser keeps nothing in a folder that it cannot enter, and says nothing about it. Such a profile
 * lives among the temporary files, under a name that the next start finds again.
 */
function profileOfNobody(wanted: string): string {
  const isClosed = (folder: string): boolean => {
    // A folder that is missing will be made for its owner alone.
    const mode = statSync(folder, { throwIfNoEntry: false })?.mode ?? 0o700;
    return (mode & 0o001) === 0 || (folder !== dirname(folder) && isClosed(dirname(folder)));
  };
  if (!isClosed(dirname(wanted))) return wanted;
  const name = createHash('sha256').update(wanted).digest('hex').slice(0, 16);
  const folder = join(tmpdir(), `chromium-profile-${name}`);
  const found = lstatSync(folder, { throwIfNoEntry: false });
  return !found || (found.isDirectory() && found.uid === nobody) ? folder : mkdtempSync(`${folder}-`);
}
