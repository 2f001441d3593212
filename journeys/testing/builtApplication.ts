import { createHash } from 'node:crypto';
import { existsSync, globSync, mkdirSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { buildApplication } from '../../scripts/build.ts';

const root = resolve(import.meta.dirname, '../..');
// Not below `node_modules`, where the project's `package.json` doesn't say what its scripts are: each start would find out.
// With a space and letters that an address writes otherwise, as in many a folder where people keep applications.
const kept = join(root, '.local', 'built 应用');
const KEEP_MS = 3 * 60 * 60_000;

let built: Promise<string> | undefined;

/** The main script of the application as the sources are now. All test files share one build. */
export const builtApplication = () => (built ??= findOrBuild());

async function findOrBuild(): Promise<string> {
  const folder = join(kept, fingerprint());
  const main = join(folder, 'main', 'main.js');
  if (existsSync(main)) return main;
  forgetOldBuilds();
  const outFolder = `${folder}.${process.pid}`;
  await buildApplication(outFolder);
  try {
    renameSync(outFolder, folder);
  } catch {
    // Another test file has just built the same.
    rmSync(outFolder, { recursive: true, force: true });
  }
  return main;
}

function fingerprint(): string {
  const hash = createHash('sha256');
  const folders = 'shared,core-contracts,core-adapter,window-contract,main,window-bridge,terminal-view,renderer';
  for (const file of [
    ...globSync(`{${folders}}/**/*.*`, { cwd: root }),
    'package-lock.json',
    'scripts/build.ts',
  ].sort()) {
    const { mtimeMs, size } = statSync(join(root, file));
    hash.update(`${file} ${mtimeMs} ${size}\n`);
  }
  return hash.digest('hex').slice(0, 16);
}

function forgetOldBuilds() {
  mkdirSync(kept, { recursive: true });
  for (const name of readdirSync(kept)) {
    const age = Date.now() - (statSync(join(kept, name), { throwIfNoEntry: false })?.mtimeMs ?? 0);
    if (age > KEEP_MS) rmSync(join(kept, name), { recursive: true, force: true });
  }
}
