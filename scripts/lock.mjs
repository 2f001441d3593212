// A lock between commands, also for the one that runs on whatever Node the machine has.
import { readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';

const LONGEST_WORK_MS = 15 * 60_000;
const WRITTEN_WITHIN_MS = 5_000;

/** Answers what gives the lock back, or null while another command has it: ask again after a moment. */
export function takeLock(file) {
  try {
    writeFileSync(file, String(process.pid), { flag: 'wx' });
    return () => rmSync(file, { force: true });
  } catch (error) {
    if (error.code !== 'EEXIST') throw error;
  }
  // Nobody takes it in the same turn, so that two who find it do not clear away each other's new one.
  if (isAbandoned(file)) rmSync(file, { recursive: true, force: true });
  return null;
}

/** Answers what gives the lock back, once this command has it. */
export async function waitForLock(file) {
  for (;;) {
    const giveBack = takeLock(file);
    if (giveBack) return giveBack;
    await pause(200);
  }
}

/** Its command was killed before it could give it back. */
function isAbandoned(file) {
  try {
    const age = Date.now() - statSync(file).mtimeMs;
    const owner = Number(readFileSync(file, 'utf8'));
    if (!owner) return age > WRITTEN_WITHIN_MS;
    if (age > LONGEST_WORK_MS) return true;
    process.kill(owner, 0);
    return false;
  } catch (error) {
    return error.code === 'ESRCH' || error.code === 'EISDIR';
  }
}
