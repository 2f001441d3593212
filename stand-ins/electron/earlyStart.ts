/**
 * On the platform the browser runs before the application's own code does. Here it starts as early where its folder is
 * named at the start and nobody else has it; an application that chooses another folder gets another browser.
 */
import { join } from 'node:path';
import { findChromium } from './chromium/find.ts';
import { launchChromium, type RunningChromium } from './chromium/launch.ts';
import { start } from './session/settings.ts';
import { listenForSecondStarts, type SecondStart } from './singleInstance.ts';

const FIRST_PAGE = 'data:text/html,%20';

export function launchBrowser(userDataFolder: string): RunningChromium {
  const program = findChromium(start.env);
  if (!program) throw new Error('Chromium was not found. Install it, or name its program in CHROMIUM_PATH.');
  return launchChromium({
    program,
    profile: join(userDataFolder, 'Chromium'),
    headless: start.headless,
    ...(!start.headless && { firstPage: FIRST_PAGE }),
    env: start.env,
    switches: start.browserSwitches,
  });
}

interface Early {
  folder: string;
  chromium: RunningChromium | null;
  /** Gives the folder back to whoever comes next. */
  free: (() => void) | null;
  /** Came before the application listened. */
  secondStarts: SecondStart[];
  hear: ((theirs: SecondStart) => void) | null;
}
let early: Early | null = null;

export function startEarly(folder: string): void {
  if (!findChromium(start.env)) return;
  const own: Early = { folder, chromium: null, free: null, secondStarts: [], hear: null };
  own.free = listenForSecondStarts(folder, theirs => (own.hear ? own.hear(theirs) : own.secondStarts.push(theirs)));
  if (!own.free) return;
  own.chromium = launchBrowser(folder);
  process.once('exit', () => own.chromium?.kill());
  early = own;
}

/** The lock that is held already, for an application that asks for it; null where it has to be taken. */
export function earlyLock(folder: string, onSecondStart: (theirs: SecondStart) => void): (() => void) | null {
  if (early?.folder !== folder || !early.free) return null;
  const { free, secondStarts } = early;
  early.free = null;
  early.hear = onSecondStart;
  for (const theirs of secondStarts.splice(0)) onSecondStart(theirs);
  return free;
}

/** The browser of this folder, started now or before. */
export function takeBrowser(folder: string): RunningChromium {
  const held = early;
  early = null;
  // Nobody has asked for the lock.
  held?.free?.();
  const chromium = held?.chromium;
  if (held) held.chromium = null;
  if (chromium && held.folder === folder) return chromium;
  chromium?.kill();
  return launchBrowser(folder);
}
