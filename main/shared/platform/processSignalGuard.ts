/** A signal ends programs. It goes only to processes that this application started and that still run. */
import type { ChildProcess } from 'node:child_process';
import type { Log } from '../../../shared/log.ts';

export type SignalRefusal = 'pid_invalid' | 'own_process' | 'parent_process';

/** Why a process may not be signalled; null when it may. */
export function signalTargetRefusal(pid: unknown): SignalRefusal | null {
  if (!Number.isSafeInteger(pid) || (pid as number) <= 1) return 'pid_invalid';
  if (pid === process.pid) return 'own_process';
  return pid === process.ppid ? 'parent_process' : null;
}

export interface GuardedSignalOptions {
  kill?: (pid: number, signal: NodeJS.Signals) => unknown;
  /** To the whole group that the process leads. */
  group?: boolean;
  log: Pick<Log, 'warn'>;
  /** Whose process it is, for the log. */
  label: string;
}

/** True when the signal was sent. */
export function guardedSignal(
  pid: number,
  signal: NodeJS.Signals,
  { kill = process.kill, group = false, log, label }: GuardedSignalOptions,
): boolean {
  const refusal = signalTargetRefusal(pid);
  if (refusal) {
    log.warn(`${label}: ${signal} not sent (${refusal}, pid ${pid})`);
    return false;
  }
  try {
    kill(group ? -pid : pid, signal);
    return true;
  } catch {
    // It ended by itself, or belongs to somebody else by now.
    return false;
  }
}

export type ChildHandle = Pick<ChildProcess, 'pid' | 'exitCode' | 'signalCode'>;

/**
 * The number of a child that still runs. After its end the system may give the number to any other program, so it is
 * asked for before every signal and never kept.
 */
export function ownedChildPid(
  child: ChildHandle,
): { pid: number } | { refused: SignalRefusal | 'handle_exited' | 'never_started' } {
  const { pid, exitCode, signalCode } = child;
  if (pid === undefined) return { refused: 'never_started' };
  if (exitCode !== null || signalCode !== null) return { refused: 'handle_exited' };
  const refused = signalTargetRefusal(pid);
  return refused ? { refused } : { pid };
}

const MAX_DESCENDANTS = 512;

/** What may be signalled of the processes that a listing names below `root`, each once. */
export const signalTargetsBelow = (root: number, listed: readonly unknown[]): number[] =>
  [...new Set(listed)]
    .filter((pid): pid is number => pid !== root && signalTargetRefusal(pid) === null)
    .slice(0, MAX_DESCENDANTS);
