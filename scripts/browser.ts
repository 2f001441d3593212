// Sees to it that Chromium is there. A container or build machine is set up; a person's own computer is never changed.
import { execFileSync, spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { findChromium } from '../stand-ins/electron/chromium/find.ts';

const { platform } = process;
const isDebianRoot = platform === 'linux' && process.getuid?.() === 0 && existsSync('/usr/bin/apt-get');
const HOW: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'brew install --cask chromium',
  win32: 'winget install Hibbiki.Chromium',
};

function hasChineseFont(): boolean {
  const { status, stdout } = spawnSync('fc-list', [':lang=zh'], { encoding: 'utf8' });
  return status === 0 && stdout.trim() !== '';
}

function install(packages: string[]) {
  console.log(`Installing ${packages.join(' and ')} …`);
  const apt = (...args: string[]) =>
    execFileSync('apt-get', [...args, '-qq'], {
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
      stdio: ['ignore', 'ignore', 'inherit'],
    });
  try {
    apt('update');
    apt('install', '-y', '--no-install-recommends', ...packages, 'fontconfig');
  } catch {
    // What is missing then is said below.
  }
}

if (isDebianRoot) {
  const missing = [...(findChromium() ? [] : ['chromium']), ...(hasChineseFont() ? [] : ['fonts-noto-cjk'])];
  if (missing.length > 0) install(missing);
}
if (!findChromium()) {
  const how = HOW[platform] ?? 'sudo apt-get install chromium   (or your system’s package of that name)';
  console.error(`Chromium is needed here and was not found. Install it with:\n  ${how}\nor name it in CHROMIUM_PATH.`);
  process.exit(1);
}
