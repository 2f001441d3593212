/** A Runner that this process started: in a group of its own, so that all of it can be ended, or can outlive us. */
import { spawn } from 'node:child_process';
import type { Log } from '../../../shared/log.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { guardedSignal, ownedChildPid } from '../../shared/platform/processSignalGuard.ts';

export interface ProcessEnd {
  code: number | null;
  signal: NodeJS.Signals | null;
  /** Of a program that could not be started. */
  error: string | null;
}

export interface RunnerProcess {
  readonly pid: number | null;
  readonly instanceId: string | null;
  readonly startedAt: number;
  readonly hasEnded: boolean;
  readonly ended: Promise<ProcessEnd>;
  /** Asks the whole group to end. */
  terminate(): void;
  /** Lets it outlive this process. */
  release(): void;
}

export interface StartedProgram {
  command: string;
  args: readonly string[];
  env: Record<string, string>;
  instanceId: string | null;
  /** For its standard input. It holds the key, so it is written nowhere else. */
  input: string | null;
}

export function startRunnerProcess(
  { command, args, env, instanceId, input }: StartedProgram,
  log: Pick<Log, 'warn'>,
): RunnerProcess {
  // It must not write into our pipes: they are gone when it outlives us, and writing would end it.
  const child = spawn(command, args, { env, detached: true, stdio: ['pipe', 'ignore', 'ignore'], windowsHide: true });
  let end: ProcessEnd | null = null;
  const ended = new Promise<ProcessEnd>(resolve => {
    const finish = (how: ProcessEnd) => {
      end ??= how;
      resolve(end);
    };
    // A missing program doesn't throw. Without a listener its error would end the application.
    child.on('error', (error: NodeJS.ErrnoException) => {
      if (child.pid === undefined) finish({ code: null, signal: null, error: error.code ?? messageOf(error) });
    });
    child.on('exit', (code, signal) => finish({ code, signal, error: null }));
  });
  child.stdin.on('error', () => {});
  child.stdin.end(input ?? '');
  return {
    pid: child.pid ?? null,
    instanceId,
    startedAt: performance.now(),
    get hasEnded() {
      return end !== null;
    },
    ended,
    terminate() {
      const owned = ownedChildPid(child);
      if ('pid' in owned) guardedSignal(owned.pid, 'SIGTERM', { group: true, log, label: 'Local Runner group' });
      else if (owned.refused !== 'handle_exited') {
        log.warn(`Local Runner child: no group signal sent (${owned.refused}).`);
      }
    },
    release: () => child.unref(),
  };
}
