// Makes a fresh checkout ready: the packages of the lock file, and with --browser also Chromium.
// Plain JavaScript for whatever Node the machine has; everything else runs on the Node in node_modules.
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { takeLock, waitForLock } from './lock.mjs';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const marker = join(root, 'node_modules', '.installed');
const wanted = createHash('sha256')
  .update(readFileSync(join(root, 'package-lock.json')))
  .digest('hex');

const installed = () => existsSync(marker) && readFileSync(marker, 'utf8') === wanted;
const run = (command, args, shell = false) =>
  spawnSync(command, args, { cwd: root, stdio: 'inherit', shell }).status === 0;

// Several commands may start at once; two `npm ci` in one folder would leave it gutted.
async function withLock(work) {
  const lock = join(root, '.install-lock');
  let giveBack = takeLock(lock);
  if (!giveBack) {
    console.log('Waiting for another command that sets up this folder …');
    giveBack = await waitForLock(lock);
  }
  try {
    return work();
  } finally {
    giveBack();
  }
}

function installPackages() {
  if (installed()) return true;
  console.log('Installing the packages of package-lock.json …');
  const npm = process.env.npm_execpath;
  const args = ['ci', '--no-audit', '--no-fund', '--loglevel=error'];
  const isDone = npm ? run(process.execPath, [npm, ...args]) : run('npm', args, process.platform === 'win32');
  if (isDone) writeFileSync(marker, wanted);
  else console.error('The packages could not be installed. See the messages above.');
  return isDone;
}

/** The packages bring a Node for most computers. For the others, such as Windows on ARM, the person's own has to do. */
const bringsNode = () => existsSync(join(root, 'node_modules', 'node', 'package.json'));
function canRun() {
  if (bringsNode() || Number.parseInt(process.versions.node, 10) >= 24) return true;
  console.error(
    `For this computer (${process.platform}, ${process.arch}) the packages bring no Node, and yours is ${process.version}.\n` +
      'Install Node 24 or newer from nodejs.org, then try again.',
  );
  return false;
}

const findBrowser = () =>
  bringsNode()
    ? run(join('node_modules', '.bin', 'node'), [join('scripts', 'browser.ts')], process.platform === 'win32')
    : run(process.execPath, [join('scripts', 'browser.ts')]);

const isReady =
  (installed() || (await withLock(installPackages))) &&
  canRun() &&
  (!process.argv.includes('--browser') || (await withLock(findBrowser)));
if (!isReady) process.exit(1);
