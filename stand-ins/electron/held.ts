import { readdirSync, readFileSync } from 'node:fs';
import { setFlagsFromString, writeHeapSnapshot } from 'node:v8';
import { runInNewContext } from 'node:vm';

/** What the main process holds once nothing is left to throw away. Only Linux tells the handles and processes. */
export function heldResources(snapshot?: string) {
  setFlagsFromString('--expose-gc');
  const collect = runInNewContext('gc') as () => void;
  collect();
  if (snapshot) writeHeapSnapshot(snapshot);
  return {
    heap: process.memoryUsage().heapUsed,
    handles: readdirSync('/proc/self/fd').length,
    processes: withAllBelow(process.pid),
  };
}

function withAllBelow(root: number): number {
  const parents = new Map<number, number>();
  for (const name of readdirSync('/proc').filter(name => /^\d+$/.test(name))) {
    try {
      const parent = readFileSync(`/proc/${name}/stat`, 'latin1').split(') ').at(-1)?.split(' ')[1];
      parents.set(Number(name), Number(parent));
    } catch {
      // It has just ended.
    }
  }
  const isBelow = (pid: number | undefined): boolean =>
    pid !== undefined && (pid === root || isBelow(parents.get(pid)));
  return [...parents.keys()].filter(isBelow).length;
}
