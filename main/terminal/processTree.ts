/** The programs that run in a terminal, and how they are ended. */
import { closeSync, openSync, readdirSync, readlinkSync, readSync } from 'node:fs';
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
}

const TOOL_TIMEOUT_MS = 2000;
const HAS_TERMINAL = /[1-9a-z]/i;

/** Of the kernel itself: on a computer that is busy, a tool may come too late. */
function listByKernel(): Listed[] {
  return readdirSync('/proc').flatMap(name => {
    const stat = /^\d+$/.test(name) ? textOf(`/proc/${name}/stat`) : '';
    if (stat === '') return [];
    // The name of the program stands in brackets and may hold anything.
    const facts = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
    const [state = '', parent, group, , terminal = '0', groupInFront] = facts;
    return [
      {
        pid: Number(name),
        parent: Number(parent),
        terminal,
        isOver: state === 'Z',
        group: Number(group),
        hasKeys: group === groupInFront,
      },
    ];
  });
}

async function listByTool(): Promise<Listed[]> {
  const columns = 'pid=,ppid=,pgid=,tty=,stat=';
  const { stdout } = await runTool('/bin/ps', ['-A', '-o', columns], { timeoutMs: TOOL_TIMEOUT_MS });
  return stdout.split('\n').flatMap(line => {
    const [pid, parent, group, terminal = '', state = ''] = line.trim().split(/\s+/);
    if (!(Number(pid) > 0)) return [];
    return [
      {
        pid: Number(pid),
        parent: Number(parent),
        terminal,
        isOver: state.startsWith('Z'),
        group: Number(group),
        hasKeys: state.includes('+'),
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
      if (HAS_TERMINAL.test(terminal) && terminal !== own) terminals.add(terminal);
    }
  }
  return all.filter(({ pid }) => pid !== root && found.has(pid));
}

/** What the keys of a terminal go to. Null is what the system doesn't tell. */
export interface Front {
  group: number;
  /** A carrier has a shell elsewhere, such as on another computer. */
  is: 'shell' | 'carrier' | 'program';
  /** It gets each key as it is pressed, where otherwise the terminal gathers lines. */
  isByKey: boolean | null;
  /** What is typed is drawn by itself, as shells do for a command; for a single answer they leave that to the terminal. */
  isEditor: boolean | null;
  /** So many bytes it waits for from the terminal; 0 while it waits for none. */
  asksFor: number | null;
  /** It takes what is typed beside its work, such as a server that starts anew on a key. */
  isListening: boolean;
}

const SHELLS = '(?:r?ba|z|da|m?k|a|fi|t?c|ya|pw|xon)?sh|nu|elvish';
/** Without a script or a command of its own. */
const TAKES_COMMANDS = new RegExp(
  String.raw`^-?(?:${SHELLS})(?: (?:--(?:rcfile|init-file)[ =]\S+|[-+][oO] \S+|--(?!command)\S+|[-+][^-\sc][^\sc]*))*$`,
);
const CARRIES_SHELL = /^(?:ssh|mosh-client|tmux|screen|docker|podman|nerdctl|kubectl|lxc|incus|su|sudo|doas)$/;
/** What follows runs with the rights of somebody else, and without it a shell does. */
const AS_SOMEBODY = /^(?:sudo|doas)(?: -\w*[gpu] \S+| -\S+| \w+=\S*)*(?: |$)|^su (?:.* )?(?:-\w*c|--command)[ =]/;

/** By how it was started, such as “/bin/bash -l”. */
export function kindOf(command: string): Front['is'] {
  const called = command.trim().replace(/^\S*\//, '');
  if (TAKES_COMMANDS.test(called)) return 'shell';
  const run = called.replace(AS_SOMEBODY, '');
  if (run !== called && run !== '') return kindOf(run) === 'program' ? 'program' : 'carrier';
  return CARRIES_SHELL.test(called.split(/[ :]/, 1)[0]!) ? 'carrier' : 'program';
}

async function commandOf(pid: number): Promise<string> {
  if (process.platform === 'linux') return textOf(`/proc/${pid}/cmdline`).replaceAll('\0', ' ');
  return (await runTool('/bin/ps', ['-ww', '-o', 'args=', '-p', `${pid}`], { timeoutMs: TOOL_TIMEOUT_MS })).stdout;
}

/** The number of the kernel's `read`. */
const READ: Partial<Record<string, string>> = { x64: '0', arm64: '63' };

function listOf(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
function linkOf(file: string): string {
  try {
    return readlinkSync(file);
  } catch {
    return '';
  }
}
const isTerminal = (pid: number, file: number) => /^\/dev\/(?:pts\/|tty)/.test(linkOf(`/proc/${pid}/fd/${file}`));

/** Of one process: where its threads stand in the kernel, which tells so much about the programs that we have started. */
function asksFor(pid: number): number | null {
  const asked = listOf(`/proc/${pid}/task`).flatMap(thread => {
    const [call, from, , bytes] = textOf(`/proc/${pid}/task/${thread}/syscall`).split(' ');
    return call ? [call === READ[process.arch] && isTerminal(pid, Number(from)) ? Number(bytes) : 0] : [];
  });
  return asked.length > 0 ? Math.max(...asked) : null;
}

/** Such programs let the kernel watch a list of files for them. The last digit of what they want to hear is odd for input. */
const isListening = (pid: number): boolean =>
  listOf(`/proc/${pid}/fd`).some(
    file =>
      linkOf(`/proc/${pid}/fd/${file}`) === 'anon_inode:[eventpoll]' &&
      [...textOf(`/proc/${pid}/fdinfo/${file}`).matchAll(/^tfd: *(\d+) events: *[\da-f]*[13579bdf] /gm)].some(
        ([, watched]) => isTerminal(pid, Number(watched)),
      ),
  );

async function keysFrom({ terminal }: Listed): Promise<Pick<Front, 'isByKey' | 'isEditor'>> {
  const isLinux = process.platform === 'linux';
  // The kernel's number of a device, whose middle is the kind of it.
  const number = (Number(terminal) & 0xff) | ((Number(terminal) >>> 12) & 0xfff00);
  const device = isLinux ? ['-F', `/dev/pts/${number}`] : ['-f', `/dev/${terminal}`];
  const { code, stdout } = await runTool('/bin/stty', ['-a', ...device], { timeoutMs: TOOL_TIMEOUT_MS });
  if (code !== 0) return { isByKey: null, isEditor: null };
  const isOff = (setting: string) => stdout.split(/\s+/).includes(`-${setting}`);
  return { isByKey: isOff('icanon'), isEditor: isOff('icanon') && isOff('echo') };
}

/** What the person sees of it has a terminal of its own, which isn't below it. */
async function shownByTmux(client: number, command: string): Promise<number | null> {
  const server = / -([LS]) ?(\S+)/.exec(command)?.slice(1) ?? [];
  const args = [...(server[0] ? [`-${server[0]}`, server[1]!] : []), 'list-clients', '-F', '#{client_pid} #{pane_pid}'];
  const { stdout } = await runTool('tmux', args, { purpose: 'user-terminal', timeoutMs: TOOL_TIMEOUT_MS });
  const shown = stdout.split('\n').find(line => line.startsWith(`${client} `));
  return shown ? Number(shown.split(' ')[1]) : null;
}

const keysOf = (terminal: string | undefined, listed: readonly Listed[]) =>
  listed.filter(one => one.hasKeys && !one.isOver && one.terminal === terminal);

/** The terminal that was opened there first. */
function terminalBelow(root: number, listed: readonly Listed[]): string | undefined {
  const own = listed.find(one => one.pid === root)?.terminal;
  const inside = below(root, listed).filter(({ terminal }) => HAS_TERMINAL.test(terminal) && terminal !== own);
  return inside.toSorted((a, b) => a.pid - b.pid)[0]?.terminal;
}

export async function frontOf(root: number): Promise<Front | null> {
  const listed = await processes();
  let front: Front | null = null;
  for (let terminal = terminalBelow(root, listed); ; ) {
    const together = keysOf(terminal, listed);
    // The first of a group tells what was started: an editor may have a shell of its own beside it.
    const first = together.find(({ pid, group }) => pid === group) ?? together[0];
    if (!first) return front;
    const asked = together.map(({ pid }) => asksFor(pid)).filter(bytes => bytes !== null);
    const command = await commandOf(first.pid);
    front = {
      group: first.group,
      is: kindOf(command),
      ...(await keysFrom(first)),
      asksFor: asked.length > 0 ? Math.max(...asked) : null,
      isListening: together.some(({ pid }) => isListening(pid)),
    };
    if (front.is !== 'carrier') return front;
    // What it carries may be on this computer, in a terminal of its own.
    const pane = /^\S*tmux\b/.test(command) ? await shownByTmux(first.pid, command) : null;
    terminal = pane === null ? terminalBelow(first.pid, listed) : listed.find(one => one.pid === pane)?.terminal;
  }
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

const isOnlyListed = (pid: number) => /\) Z /.test(textOf(`/proc/${pid}/stat`));

const room = Buffer.alloc(4096);

/** Of the kernel, whose files tell no size: to read each of them whole takes several times as long. */
function textOf(file: string): string {
  let opened: number | null = null;
  try {
    opened = openSync(file, 'r');
    return room.toString('latin1', 0, readSync(opened, room));
  } catch {
    return '';
  } finally {
    if (opened !== null) closeSync(opened);
  }
}
