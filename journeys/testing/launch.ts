import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { after } from 'node:test';
import { until } from '../../shared/testing/until.ts';
import type { Control } from '../../stand-ins/electron/control.ts';
import { controlOf, type Remote } from '../../stand-ins/electron/controlClient.ts';
import type { macControl } from '../../stand-ins/electron/macControl.ts';
import type { pageControl } from '../../stand-ins/electron/pageControl.ts';
import { builtApplication } from './builtApplication.ts';
import { electronProgram, handOnElectron, isOnElectron, packageOf, serveSecurely } from './onElectron.ts';
import { Page } from './page.ts';

export interface LaunchOptions {
  /** Another main script than that of the application. */
  main?: string;
  args?: string[];
  /** Added to a nearly empty environment: a test's own markers would make the application refuse its native boxes. */
  env?: Record<string, string>;
  /** Names of sites, and the port on this computer that answers for each: `{ '*.example.com': 4000 }`. */
  sites?: Record<string, number>;
  /** The same for sites with `https`. */
  secureSites?: Record<string, number>;
  /** To start again where an earlier start ended. Its owner removes it. */
  folder?: string;
  /** On the desktop of a Mac, with apps that the assistant can use. */
  onMac?: boolean;
  /** False for an application that opens no page. */
  opensPage?: boolean;
}

export interface LaunchedApplication extends AsyncDisposable {
  /** The first page that was loaded. */
  page: Page;
  /** Waits for a loaded page whose address holds this text. */
  pageAt(inAddress: string): Promise<Page>;
  /** The native surfaces: boxes, menus, tray, notifications, clipboard, network and more. */
  electron: Remote<Control & typeof pageControl & typeof macControl>;
  /** Holds the user data and the home folder. */
  folder: string;
  /** What the process has written so far. */
  output(): string;
  waitForOutput(text: string): Promise<void>;
  /** What it has written into its log so far. */
  log(): string;
  /** Resolves when the process has ended, with its exit code or signal. */
  ended: Promise<number | NodeJS.Signals>;
  /** Ends the process as a crash of the computer would. */
  kill(): void;
  /** Quits the application and removes what it left. Safe to call twice. */
  close(): Promise<void>;
}

const standIn = resolve(import.meta.dirname, '../../stand-ins/electron/run.mjs');
const QUIT_WITHIN_MS = 30_000;

/** A test that fails may leave its application behind, which would keep the whole run waiting. */
const running = new Set<() => Promise<void>>();
if (process.env.NODE_TEST_CONTEXT) after(() => Promise.all([...running].map(close => close())));

/** Starts the whole application on the stand-in, with nothing of the person who runs the test. */
export async function launch(options: LaunchOptions = {}): Promise<LaunchedApplication> {
  if (isOnElectron && options.onMac) throw new Error('Left out: nobody plays a Mac there.');
  const folder = options.folder ?? mkdtempSync(join(tmpdir(), 'journey-'));
  const built = options.main ?? (await builtApplication());
  const main = isOnElectron && !options.main ? packageOf(built, folder) : built;
  const userData = join(folder, 'user-data');
  const home = join(folder, 'home');
  for (const place of [userData, home]) mkdirSync(place, { recursive: true });
  // The browser may run as another user, who keeps its profile in there.
  chmodSync(folder, 0o755);

  const secure = isOnElectron ? await serveSecurely(options.secureSites) : null;
  const rules = hostRules({ ...options.sites, ...secure?.sites });
  const switches = [`--user-data-dir=${userData}`, rules, FAKE_MICROPHONE];
  const { command, args } = secure
    ? electronProgram([...switches, secure.trust])
    : {
        command: process.execPath,
        args: [
          ...[standIn, '--headless', ...(options.onMac ? ['--mac-desktop'] : []), ...switches],
          ...Object.entries(options.secureSites ?? {}).map(([host, port]) => `--secure-site=${host}=${port}`),
        ],
      };
  const child = spawn(command, [...args, main, ...(options.args ?? [])], {
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    env: {
      ...pick('PATH', 'CHROMIUM_PATH', 'SystemRoot', 'TEMP', 'TMPDIR'),
      HOME: home,
      LANG: 'en_US.UTF-8',
      ...(isOnElectron && { ...pick('DISPLAY', 'XAUTHORITY'), VESKBRELL_USER_DATA_DIR: userData }),
      ...options.env,
    },
  });
  let output = '';
  for (const stream of [child.stdout, child.stderr]) stream?.on('data', chunk => (output += chunk));
  const ended = once(child, 'close').then(([code, signal]) => (code ?? signal) as number | NodeJS.Signals);
  type Whole = Control & typeof pageControl & typeof macControl;
  const electron = isOnElectron ? handOnElectron<Whole>(child) : controlOf<Whole>(child);

  const kill = () => void child.kill('SIGKILL');
  running.add(close);

  async function close() {
    running.delete(close);
    if (child.exitCode === null && child.signalCode === null) {
      electron.quit().catch(() => {});
      const timer = setTimeout(kill, QUIT_WITHIN_MS);
      await ended;
      clearTimeout(timer);
    }
    await secure?.close();
    if (!options.folder) rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }

  async function waitForOutput(text: string) {
    await until(
      () => `It writes ${text}. It wrote:\n${output}`,
      () => output.includes(text) || child.exitCode !== null,
    );
    if (!output.includes(text)) throw new Error(`It ended, and never wrote ${text}. It wrote:\n${output}`);
  }
  function log() {
    const logs = join(userData, 'logs');
    return readdirSync(logs)
      .map(name => readFileSync(join(logs, name), 'utf8'))
      .join('');
  }

  const pageAt = async (inAddress: string) => new Page(electron, await electron.loadedPage(inAddress));
  try {
    const page = options.opensPage === false ? new Page(electron, 0) : await pageAt('');
    return {
      page,
      pageAt,
      electron,
      folder,
      output: () => output,
      waitForOutput,
      log,
      ended,
      kill,
      close,
      [Symbol.asyncDispose]: close,
    };
  } catch (error) {
    await close();
    throw new Error(`The application did not start. It wrote:\n${output}`, { cause: error });
  }
}

/** It hears a beep each second. */
const FAKE_MICROPHONE = '--use-fake-device-for-media-stream';

/** Nothing that a test does may reach beyond this computer. */
const hostRules = (sites: Record<string, number> = {}) => {
  const led = Object.entries(sites).map(([name, port]) => `MAP ${name} 127.0.0.1:${port}`);
  return `--host-resolver-rules=${[...led, 'MAP * ~NOTFOUND', 'EXCLUDE 127.0.0.1', 'EXCLUDE localhost'].join(', ')}`;
};

const pick = (...names: string[]) =>
  Object.fromEntries(names.flatMap(name => (process.env[name] ? [[name, process.env[name]]] : [])));
