// npm start [-- OPTION…] [argument…]
//   --stand-in   runs on the installed Chromium also where Electron could be had
//   --headless   opens no window, also where there is a display
import { spawn } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startLocalCore } from '../stand-ins/core/start.ts';
import { buildApplication } from './build.ts';
import { findElectron } from './findElectron.ts';

const root = join(import.meta.dirname, '..');
const own = ['--stand-in', '--headless'];
const given = process.argv.slice(2);
const options = new Set(given.filter(argument => own.includes(argument)));
const { env, platform } = process;

interface Program {
  says: string;
  command: string;
  args: string[];
  /** Where the stand-in leaves its arguments when the application asks for a new start. */
  again?: string;
}

const hasDisplay = platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY);
const isHeadless = options.has('--headless') || !hasDisplay;
const isRoot = platform === 'linux' && process.getuid?.() === 0;

async function chooseProgram(): Promise<Program> {
  // Electron opens nothing without a display, and refuses root.
  const wantsStandIn = options.has('--stand-in') || isHeadless || isRoot;
  const electron = wantsStandIn ? null : await findElectron();
  if (electron) return { says: 'Running on Electron.', command: electron, args: [root] };
  const again = join(mkdtempSync(join(tmpdir(), 'start-')), 'again.json');
  const where = isHeadless ? 'without a window' : 'in a window of that browser';
  return {
    says: `Running on the stand-in for Electron, over the installed Chromium, ${where}${hasDisplay ? '' : ': there is no display'}.`,
    command: process.execPath,
    args: [join(root, 'stand-ins/electron/run.ts'), ...(isHeadless ? ['--headless'] : []), `--again=${again}`, root],
    again,
  };
}

/** The service that the application talks to: the one that the environment names, else a local one. */
async function findCore() {
  if (env.VESKBRELL_AUTH_API_BASE_URL || env.VESKBRELL_CORE_GATEWAY_URL) return null;
  return startLocalCore({ log: { debug() {}, info: console.log, warn: console.log, error: console.error } });
}

function run({ command, args }: Program, more: string[], environment: NodeJS.ProcessEnv): Promise<number> {
  return new Promise((resolve, reject) => {
    const child = spawn(command, [...args, ...more], { stdio: 'inherit', env: environment });
    // A terminal tells the whole group of Ctrl+C, so here it is only waited for.
    const pass = (signal: NodeJS.Signals) => void (signal === 'SIGINT' || child.kill(signal));
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, pass);
    child.once('error', reject);
    child.once('close', code => resolve(code ?? 1));
  });
}

const [program, core] = await Promise.all([chooseProgram(), findCore(), buildApplication()]);
console.log(program.says);
if (core) console.log(core.welcome);
const environment = core
  ? {
      ...env,
      VESKBRELL_AUTH_API_BASE_URL: core.bffUrl,
      VESKBRELL_CORE_GATEWAY_URL: core.gatewayUrl,
      VESKBRELL_SEARCH_BASE_URL: core.gatewayUrl,
    }
  : env;

let more = given.filter(argument => !options.has(argument));
let code = await run(program, more, environment);
while (program.again && existsSync(program.again)) {
  more = JSON.parse(readFileSync(program.again, 'utf8')) as string[];
  rmSync(program.again);
  code = await run(program, more, environment);
}
await core?.close();
process.exit(code);
