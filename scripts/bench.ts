// npm run bench             every benchmark, one after another
// npm run bench -- FILE…    only these
// All measure ratios within one run, so that any computer can be held to their aims. A missed one fails nothing.
import { spawnSync } from 'node:child_process';
import { globSync } from 'node:fs';
import { join, resolve } from 'node:path';

export interface BenchResult {
  name: string;
  ratio: number;
  /** The highest ratio that is good. */
  aim: number;
}

const root = join(import.meta.dirname, '..');

async function measure(file: string) {
  const { run } = (await import(resolve(file))) as { run: () => Promise<BenchResult[]> };
  for (const { name, ratio, aim } of await run()) {
    const verdict = ratio <= aim ? 'met   ' : 'MISSED';
    console.log(`${verdict} ${ratio.toFixed(2).padStart(7)}   aim ${String(aim).padEnd(4)}  ${name}`);
  }
}

/** Each has a process of its own: what one leaves behind would slow the next. */
function measureApart(file: string): boolean {
  const args = ['--import', join(root, 'scripts/loadTsx.mjs'), import.meta.filename, '--here', file];
  return spawnSync(process.execPath, args, { stdio: 'inherit' }).status === 0;
}

const wanted = process.argv.slice(2);
if (wanted[0] === '--here') await measure(wanted[1] ?? '');
else {
  const files = wanted.length > 0 ? wanted : globSync(join(root, 'scripts/bench/*.ts')).sort();
  const broken = files.filter(file => !measureApart(file));
  if (broken.length > 0) {
    console.error(`Not measured: ${broken.join(', ')}`);
    process.exitCode = 1;
  }
}
