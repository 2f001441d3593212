/** One Runner at a time works on a data folder. */
import { execFileSync } from 'node:child_process';
import { chmodSync, linkSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { parsedJson } from '../../shared/json.ts';

/** False when another Runner that still runs holds the folder. */
export function takeDataFolder(folder: string): boolean {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  chmodSync(folder, 0o700);
  const owner = join(folder, 'owner.json');
  const draft = `${owner}.${process.pid}`;
  writeFileSync(draft, JSON.stringify({ pid: process.pid }), { mode: 0o600 });
  try {
    for (let tries = 0; tries < 3; tries++) {
      try {
        linkSync(draft, owner);
        return true;
      } catch {
        const held = readOwner(owner);
        if (isRunnerOf(folder, held)) return false;
        setAside(owner, held);
      }
    }
    return false;
  } finally {
    rmSync(draft, { force: true });
  }
}

/** Another Runner may have taken the place of the dead one in the meantime: then it gets its file back. */
function setAside(owner: string, dead: number) {
  const aside = `${owner}.${process.pid}.old`;
  try {
    renameSync(owner, aside);
    if (readOwner(aside) !== dead) linkSync(aside, owner);
  } catch {
    // It is gone already.
  }
  rmSync(aside, { force: true });
}

export const leaveDataFolder = (folder: string): void => rmSync(join(folder, 'owner.json'), { force: true });

function readOwner(file: string): number {
  try {
    const { pid } = parsedJson(readFileSync(file, 'utf8')) as { pid: number };
    return pid;
  } catch {
    return 0;
  }
}

/** A process id may have gone to somebody else since. */
function isRunnerOf(folder: string, pid: number): boolean {
  if (!(pid > 1) || pid === process.pid) return false;
  try {
    return execFileSync('/bin/ps', ['-o', 'command=', '-p', String(pid)], { encoding: 'utf8' }).includes(folder);
  } catch {
    return false;
  }
}

/** For tests that left one behind. */
export function endRunner(folder: string): void {
  const pid = readOwner(join(folder, 'owner.json'));
  if (isRunnerOf(folder, pid)) process.kill(pid, 'SIGKILL');
}
