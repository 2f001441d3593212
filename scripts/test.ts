// npm test              the quick check, then every test and journey
// npm test -- FOLDER…   only the tests under these folders or files
//   --electron           journeys on Electron itself, where its program can be had
import { spawnSync } from 'node:child_process';
import { globSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { availableParallelism, tmpdir } from 'node:os';
import { join, relative, resolve, sep } from 'node:path';
import { usableElectron } from './findElectron.ts';
import { NOTHING_FAILED } from './reporter.ts';

const given = process.argv.slice(2);
const wanted = given.filter(one => one !== '--electron');
/** For each test that names no limit of its own. One that hangs fails then, and the others go on. */
const LIMIT_MS = 300_000;
const env: NodeJS.ProcessEnv = { ...process.env, TEST_LIMIT_MS: String(LIMIT_MS + 10_000) };
if (given.includes('--electron')) {
  const electron = await usableElectron();
  env.JOURNEYS_ON_ELECTRON = electron ?? 'stand-in';
  console.log(
    electron
      ? 'The journeys run on Electron itself.'
      : 'Electron can’t run here. The journeys run on its stand-in, by nothing but what Electron offers as well.',
  );
}
const run = (args: string[]) => spawnSync(process.execPath, args, { stdio: 'inherit', env }).status ?? 1;

if (wanted.length === 0) {
  const status = run(['scripts/check.ts']);
  if (status !== 0) process.exit(status);
}

const every = globSync('**/*.test.{ts,tsx}', { exclude: name => name === 'node_modules' || name === 'dist' }).sort();
const isUnder = (file: string, place: string) => {
  const at = resolve(place);
  return resolve(file) === at || resolve(file).startsWith(at + sep);
};
const files = wanted.length === 0 ? every : every.filter(file => wanted.some(place => isUnder(file, place)));
if (files.length === 0) {
  console.error(`No test was found under ${wanted.join(', ') || 'this folder'}.`);
  process.exit(1);
}

const runner = [
  ...['--import', './scripts/loadTsx.mjs', '--import', './scripts/testLimit.mjs'],
  ...['--test', '--test-reporter=./scripts/reporter.ts', `--test-timeout=${LIMIT_MS}`],
];
/** Tests here start browsers, which need the processor to themselves: people do not click before they see. */
const inBrowsers = ['journeys', 'renderer', join('stand-ins', 'electron')];
const opensBrowsers = (file: string) => inBrowsers.some(folder => isUnder(file, folder));
const rounds: [string[], number][] = [
  [files.filter(file => !opensBrowsers(file)), availableParallelism()],
  [files.filter(opensBrowsers), Math.max(1, Math.floor(availableParallelism() / 3))],
];
let status = 0;
for (const [some, atOnce] of rounds) {
  if (some.length === 0) continue;
  const failed = runTests(some, atOnce);
  // A busy machine can hold a browser up for longer than a test waits. What fails alone as well has a fault.
  let left = failed;
  for (let tries = 0; tries < 2 && wanted.length === 0 && left.length <= 8 && left.some(opensBrowsers); tries++) {
    const again = left.filter(opensBrowsers);
    console.log(`Once more, by itself: ${again.join(', ')}`);
    left = [...left.filter(file => !opensBrowsers(file)), ...runTests(again, 1)];
  }
  if (left.length > 0) status = 1;
}
process.exit(status);

/** Answers the files in which something failed. */
function runTests(some: string[], atOnce: number): string[] {
  const list = join(tmpdir(), `failed-tests-${process.pid}`);
  writeFileSync(list, '');
  env.TEST_FAILED_FILES = list;
  const code = run([...runner, `--test-concurrency=${atOnce}`, ...some]);
  const told = readFileSync(list, 'utf8');
  rmSync(list);
  const named = new Set(
    told
      .split('\n')
      .filter(Boolean)
      .map(file => relative('.', file)),
  );
  // The runner itself may fail without naming a test.
  return code === 0 || told === NOTHING_FAILED ? [] : named.size > 0 ? [...named] : some;
}
