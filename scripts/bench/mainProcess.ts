/** How long the main process needs to load its bundle, against Node starting an empty script. */
import { execFileSync } from 'node:child_process';
import { copyFileSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { builtApplication } from '../../journeys/testing/builtApplication.ts';
import type { BenchResult } from '../bench.ts';
import { median, workTime } from '../timing.ts';

const ROUNDS = 21;
const WARM_UP = 3;

/** Says that the application runs already, so that it ends as soon as it is loaded. */
const platform = (members: readonly string[]) => `
  const own = {
    getPath: () => ${JSON.stringify(tmpdir())},
    requestSingleInstanceLock: () => false,
    exit: () => process.exit(0),
    [Symbol.toPrimitive]: () => '',
  };
  const anything = () => new Proxy(function () {}, {
    get: (_, name) => own[name] ?? anything(),
    apply: anything,
    construct: anything,
  });
  export const ${members.map(name => `${name} = anything()`).join(', ')};`;

const hooks = `
  import { registerHooks } from 'node:module';
  const url = import.meta.resolve('./electron.mjs');
  registerHooks({ resolve: (name, at, next) => (name === 'electron' ? { url, shortCircuit: true } : next(name, at)) });`;

export async function run(): Promise<BenchResult[]> {
  const built = await builtApplication();
  const [, members = ''] = /^import \{ ([^}]+) \} from "electron";$/m.exec(readFileSync(built, 'utf8')) ?? [];
  const folder = mkdtempSync(join(tmpdir(), 'main-process-'));
  copyFileSync(built, join(folder, 'main.mjs'));
  writeFileSync(join(folder, 'electron.mjs'), platform(members.split(', ')));
  writeFileSync(join(folder, 'hooks.mjs'), hooks);
  writeFileSync(join(folder, 'empty.mjs'), '');

  const start = (script: string) =>
    workTime(() => void execFileSync(process.execPath, ['--import', './hooks.mjs', script], { cwd: folder }));
  const ratios: number[] = [];
  for (let round = -WARM_UP; round < ROUNDS; round++) {
    const alone = start('empty.mjs');
    const whole = start('main.mjs');
    if (round >= 0) ratios.push(whole / alone);
  }
  rmSync(folder, { recursive: true, force: true });
  return [{ name: 'load the main process / start an empty script', ratio: median(ratios), aim: 3 }];
}
