import type { Connection, Session } from './connection.ts';
import type { RunningChromium } from './launch.ts';

/** The one browser of this process. The API is synchronous, so its objects must reach it without waiting. */
let running: RunningChromium | null = null;

export function setRunning(chromium: RunningChromium | null) {
  running = chromium;
}

export const runningChromium = () => running;

export function connection(): Connection {
  if (!running) throw new Error('The browser is not running: the application is not ready, or has ended.');
  return running.connection;
}

export const browser = (): Session => connection().browser;
