/** The programs that run in a terminal, and how they are ended. */
import { readdirSync, readFileSync } from 'node:fs';
import type { Log } from '../../shared/log.ts';
import {
  type ChildHandle,
  guardedSignal,
  ownedChildPid,
  signalTargetsBelow,
} from '../shared/platform/processSignalGuard.ts';
import { runTool } from '../shared/platform/toolRunner.ts';

interface Listed {
  pid: number;
  parent: number;
  /** Those of one terminal have the same. */
  terminal: string;
  /** It has ended, and only its parent has not asked how. */
  isOver: boolean;
  /** Those that work together, such as the parts of one command, have the number of their first. */
  group: number;
  /** The keys of its terminal go to its group. */
  hasKeys: boolean;
  /** The first one of its terminal: the shell that was started there. */
  isFirst: boolean;
  /** Of the program, without its folder. */
  name: string;
}

const TOOL_TIMEOUT_MS = 2000;

/** Of the kernel itself: on a computer that is busy, a tool may come too late. */
function listByKernel(): Listed[] {
  return readdirSync('/proc').flatMap(name => {
    if (!/^\d+$/.test(name)) return [];
    try {
      const stat = readFileSync(`/proc/${name}/stat`, 'latin1');
      // The name of the program stands in brackets and may hold anything.
      const facts = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
      const [state = '', parent, group, session, terminal = '0', groupInFront] = facts;
      return [
        {
          pid: Number(name),
          parent: Number(parent),
          terminal,
          isOver: state === 'Z',
          group: Number(group),
          hasKeys: group === groupInFront,
          isFirst: session === name,
          name: stat.slice(stat.indexOf('(') + 1, stat.lastIndexOf(')')),
        },
      ];
    } catch {
      return [];
    }
  });
}

async function listByTool(): Promise<Listed[]> {
  const columns = 'pid=,ppid=,pgid=,tty=,stat=,ucomm=';
  const { stdout } = await runTool('/bin/ps', ['-A', '-o', columns], { timeoutMs: TOOL_TIMEOUT_MS });
  return stdout.split('\n').flatMap(line => {
    const [pid, parent, group, terminal = '', state = '', ...name] = line.trim().split(/\s+/);
    if (!(Number(pid) > 0)) return [];
    return [
      {
        pid: Number(pid),
        parent: Number(parent),
        terminal,
        isOver: state.startsWith('Z'),
        group: Number(group),
        hasKeys: state.includes('+'),
        isFirst: state.includes('s'),
        name: name.join(' '),
      },
    ];
  });
}
const processes = async () => (process.platform === 'linux' ? listByKernel() : listByTool());

export const directChildren = async (pid: number): Promise<number[]> =>
  (await processes()).filter(one => one.parent === pid && !one.isOver).map(one => one.pid);

/** All below, and what has left its parent but still has their terminal. */
export const descendantsOf = async (root: number): Promise<number[]> =>
  below(root, await processes()).map(one => one.pid);

function below(root: number, listed: readonly Listed[]): Listed[] {
  const all = listed.filter(one => !one.isOver);
  const own = all.find(one => one.pid === root)?.terminal;
  const found = new Set([root]);
  const terminals = new Set<string>();
  for (let before = 0; before < found.size; ) {
    before = found.size;
    for (const { pid, parent, terminal } of all) {
      if (!found.has(parent) && !terminals.has(terminal)) continue;
      found.add(pid);
      // The wrapper may have been started from a terminal of its own, such as a developer's.
      if (/[1-9a-z]/i.test(terminal) && terminal !== own) terminals.add(terminal);
    }
  }
  return all.filter(({ pid }) => pid !== root && found.has(pid));
}

/** Whether a shell below waits for a command, rather than for the end of a program. */
export const isShellAtPrompt = async (root: number): Promise<boolean> =>
  below(root, await processes()).some(one => one.isFirst && one.hasKeys);

/** They take commands, some of them for another computer. */
const SHELLS = /^(?:[a-z]*sh|nu|tmux.*|screen|mosh-client|docker|podman|kubectl)$/;

/** Whether the keys go to a program that takes them for its own, such as an editor. */
export async function isProgramInFront(root: number): Promise<boolean> {
  const listed = await processes();
  const own = listed.find(one => one.pid === root)?.terminal;
  const inFront = below(root, listed).filter(one => one.hasKeys && one.terminal !== own);
  // The first of a group tells what was started: an editor may have a shell of its own beside it.
  const first = inFront.filter(({ pid, group }) => pid === group || !inFront.some(one => one.pid === group));
  return first.length > 0 && !first.some(one => one.isFirst || SHELLS.test(one.name));
}

export interface ProcessTreeOptions {
  descendants: typeof descendantsOf;
  kill(pid: number, signal: NodeJS.Signals | 0): unknown;
  log: Pick<Log, 'warn'>;
}

export function createProcessTrees({ descendants, kill, log }: ProcessTreeOptions) {
  const isAlive = (pid: number) => {
    try {
      kill(pid, 0);
      return !isOnlyListed(pid);
    } catch {
      return false;
    }
  };
  return {
    /** The child and all that runs under it; empty when the child is none of ours any more. */
    async of(child: ChildHandle, label: string): Promise<number[]> {
      const owned = ownedChildPid(child);
      if ('refused' in owned) {
        if (owned.refused !== 'handle_exited') {
          log.warn(`${label}: no signal sent (${owned.refused}, pid ${child.pid})`);
        }
        return [];
      }
      return [owned.pid, ...signalTargetsBelow(owned.pid, await descendants(owned.pid).catch(() => []))];
    },
    signal(pids: readonly number[], signal: NodeJS.Signals, label: string): void {
      for (const pid of pids) guardedSignal(pid, signal, { kill, log, label });
    },
    alive: (pids: readonly number[]) => pids.filter(isAlive),
  };
}

function isOnlyListed(pid: number): boolean {
  try {
    return /\) Z /.test(readFileSync(`/proc/${pid}/stat`, 'latin1'));
  } catch {
    return false;
  }
}
