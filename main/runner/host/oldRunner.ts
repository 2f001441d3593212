/**
 * A Runner that was there before. It owns its data folder for as long as it listens, however busy it is, so nothing is
 * started beside it, and its socket is removed exactly when nobody listens on it any more.
 */
import { existsSync, rmSync } from 'node:fs';
import { type Clock, pause, systemClock } from '../../../shared/clock.ts';
import type { Log } from '../../../shared/log.ts';
import { guardedSignal, signalTargetRefusal } from '../../shared/platform/processSignalGuard.ts';
import { runTool } from '../../shared/platform/toolRunner.ts';
import { codeOfFailure } from '../connection/hostError.ts';
import { LocalRunnerRpcClient } from '../connection/rpcClient.ts';
import type { LocalRunnerHostTimings } from './lifecycle.ts';

export interface OldRunnerOptions {
  socketPath: string;
  timings: LocalRunnerHostTimings;
  log: Pick<Log, 'info' | 'warn'>;
  clock?: Clock;
  processCommand?(pid: number): Promise<string | null>;
}

/** With all its arguments; null when it can't be read. */
export async function readProcessCommand(pid: number): Promise<string | null> {
  if (signalTargetRefusal(pid)) return null;
  const { code, stdout } = await runTool('/bin/ps', ['-o', 'command=', '-p', String(pid)], { timeoutMs: 2_000 });
  return (code === 0 && stdout.trim()) || null;
}

export function createOldRunner(options: OldRunnerOptions) {
  const { socketPath, timings, log, clock = systemClock, processCommand = readProcessCommand } = options;

  async function isGone(): Promise<boolean> {
    if (!existsSync(socketPath)) return true;
    try {
      const rpc = await LocalRunnerRpcClient.connect({ socketPath, connectTimeoutMs: timings.healthTimeoutMs });
      rpc.close();
      return false;
    } catch (error) {
      if (codeOfFailure(error, '') !== 'runner_not_listening') return false;
      rmSync(socketPath, { force: true });
      return true;
    }
  }

  async function waitUntilGone(ms: number, signal?: AbortSignal): Promise<boolean> {
    const end = performance.now() + ms;
    while (!(await isGone())) {
      if (signal?.aborted || performance.now() >= end) return false;
      await pause(clock, timings.socketPollMs, signal);
    }
    return true;
  }

  /** To that process alone, and only when its command names our socket. True when it was sent. */
  async function signalForeignRunner(pid: number | null, reason: string): Promise<boolean> {
    if (pid === null) return false;
    const refusal = signalTargetRefusal(pid);
    if (refusal) {
      log.warn(`Local Runner (${reason}): no signal sent to pid ${pid} (${refusal}).`);
      return false;
    }
    if (!(await processCommand(pid))?.includes(socketPath)) {
      log.warn(`Local Runner (${reason}): no signal sent to pid ${pid} (not this host's Runner).`);
      return false;
    }
    return guardedSignal(pid, 'SIGTERM', { log, label: `Local Runner ${reason}` });
  }

  return {
    isGone,
    waitUntilGone,
    signalForeignRunner,
    /** Waits for one that was asked to leave, and signals it when it takes too long. Says why it still listens. */
    async staysFor(pid: number | null, reason: string, askedMs: number, signal: AbortSignal): Promise<string | null> {
      if (await waitUntilGone(askedMs, signal)) return null;
      if (signal.aborted || !(await signalForeignRunner(pid, reason))) return 'no signal allowed';
      const isGone = await waitUntilGone(Math.max(2 * timings.shutdownGraceMs, timings.staleRunnerExitMs), signal);
      return isGone ? null : 'it did not exit';
    },
  };
}

export type OldRunner = ReturnType<typeof createOldRunner>;
