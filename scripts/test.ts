// npm test              the quick check, then every test and journey
// npm test -- FOLDER…   only the tests under these folders or files
//   --electron           journeys on Electron itself, where its program can be had
import { spawnSync } from 'node:child_process';
import { existsSync, globSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { dirname, join, resolve, sep } from 'node:path';
import { run } from 'node:test';
import { usableElectron } from './findElectron.ts';
import { report } from './reporter.ts';

const given = process.argv.slice(2);
const wanted = given.filter(one => one !== '--electron');
const env: NodeJS.ProcessEnv = {
  ...process.env,
  // Most of a short test would be translating our own modules.
  NODE_COMPILE_CACHE: resolve('node_modules/.cache/compiled'),
};
if (given.includes('--electron')) {
  const electron = await usableElectron();
  env.JOURNEYS_ON_ELECTRON = electron ?? 'stand-in';
  console.log(
    electron
      ? 'The journeys run on Electron itself.'
      : 'Electron can’t run here. The journeys run on its stand-in, by nothing but what Electron offers as well.',
  );
}

if (wanted.length === 0) {
  const { status } = spawnSync(process.execPath, ['scripts/check.ts'], { stdio: 'inherit', env });
  if (status !== 0) process.exit(status ?? 1);
}

const every = globSync('**/*.test.{ts,tsx}', { exclude: name => name === 'node_modules' || name === 'dist' }).sort();
const isUnder = (file: string, place: string) => {
  const at = resolve(place);
  return resolve(file) === at || resolve(file).startsWith(at + sep);
};
const files = wanted.length === 0 ? every : every.filter(file => wanted.some(place => isUnder(file, place)));
const empty = wanted.filter(place => !files.some(file => isUnder(file, place)));
if (files.length === 0 || empty.length > 0) {
  console.error(`No test was found under ${empty.join(', ') || 'this folder'}.`);
  process.exit(1);
}

/** How long each file took the last time. Where that isn't known, a longer file is taken for a longer test. */
const TIMES = join('node_modules', '.cache', 'test-times.json');
const tookMs = new Map<string, number>(existsSync(TIMES) ? JSON.parse(readFileSync(TIMES, 'utf8')) : []);
const guessMs = (file: string) => tookMs.get(file) ?? statSync(file).size * 4;

/** Tests here start browsers. These need room beside them: people do not click before they see. */
const inBrowsers = ['journeys', 'renderer', join('stand-ins', 'electron')];
const opensBrowsers = (file: string) => inBrowsers.some(folder => isUnder(file, folder));
/** The limit is for each test that names none of its own. One that hangs fails then, and the others go on. */
const rounds: [some: string[], atOnce: number, limitMs: number][] = [
  [files.filter(file => !opensBrowsers(file)), availableParallelism(), 90_000],
  [files.filter(opensBrowsers), Math.max(1, Math.floor(availableParallelism() * 0.75)), 300_000],
];
const passedLater: string[] = [];
let allPassed = true;
for (const [some, atOnce, limitMs] of rounds) {
  if (some.length === 0) continue;
  let left = await runTests(some, atOnce, limitMs);
  // A busy machine can hold a browser up for longer than a test waits. What fails alone as well has a fault.
  for (let tries = 0; tries < 2 && wanted.length === 0 && left.length <= 8 && left.some(opensBrowsers); tries++) {
    const again = left.filter(opensBrowsers);
    console.log(`Once more, by itself: ${again.join(', ')}`);
    left = [...left.filter(file => !opensBrowsers(file)), ...(await runTests(again, 1, limitMs, true))];
  }
  if (left.length > 0) allPassed = false;
}
mkdirSync(dirname(TIMES), { recursive: true });
writeFileSync(TIMES, JSON.stringify([...tookMs]));
process.exit(allPassed ? 0 : 1);

/** Answers the files in which something failed. The longest begin first, so that none is left over at the end. */
async function runTests(some: string[], concurrency: number, limitMs: number, isAgain = false): Promise<string[]> {
  const told = await report(
    run({
      files: some.toSorted((a, b) => guessMs(b) - guessMs(a)),
      concurrency,
      timeout: limitMs,
      execArgv: ['--import', './scripts/loadTsx.mjs', '--import', './scripts/testLimit.mjs'],
      env: { ...env, TEST_LIMIT_MS: String(limitMs + 10_000) },
    }),
  );
  for (const [file, ms] of told.tookMs) tookMs.set(file, ms);
  if (isAgain) passedLater.push(...some.filter(file => !told.failed.has(file)));
  if (passedLater.length > 0) console.log(`Passed only at a later try: ${passedLater.join(', ')}`);
  console.log(told.closing);
  return [...told.failed];
}
