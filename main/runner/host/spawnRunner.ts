/** Starts a Runner and waits until it has proven itself. */
import { existsSync } from 'node:fs';
import { LOCAL_RUNNER_HOST_NAME, type RunnerKeyLine } from '../../../core-contracts/runner/protocol.ts';
import { type Clock, pause, systemClock } from '../../../shared/clock.ts';
import type { Log } from '../../../shared/log.ts';
import { greetRunner } from '../connection/hello.ts';
import { codeOfFailure } from '../connection/hostError.ts';
import type { LocalRunnerPairing } from '../connection/hostPairing.ts';
import type { HostProofOptions } from '../connection/hostProof.ts';
import type { LocalRunnerRpcClient } from '../connection/rpcClient.ts';
import type { HelloFacts } from '../connection/runnerLink.ts';
import { type SocketVerdict, verifySocketSecurity } from '../connection/socketSecurity.ts';
import type { LocalRunnerInstall } from '../install/install.ts';
import type { LocalRunnerPaths } from '../install/privatePaths.ts';
import { buildLocalRunnerArgs, buildLocalRunnerEnv } from '../install/runnerEnvironment.ts';
import { type LocalRunnerHostTimings, staysRefused } from './lifecycle.ts';
import { type RunnerProcess, startRunnerProcess } from './runnerProcess.ts';

export interface SpawnOptions {
  install: LocalRunnerInstall;
  paths: LocalRunnerPaths;
  coreUrl: string;
  env: NodeJS.ProcessEnv;
  /** What this start adds: the user's SSH agent and the Runner's switches. */
  extraEnv: Readonly<Record<string, string>>;
  coreApprovalKey: RunnerKeyLine['coreApprovalKey'] | null;
  proof: Omit<HostProofOptions, 'spawned' | 'spawnedInstanceId'>;
  connect(): Promise<LocalRunnerRpcClient>;
  /** Called before anything is waited for. */
  started(process: RunnerProcess): void;
  timings: LocalRunnerHostTimings;
  clock?: Clock;
  log: Pick<Log, 'info' | 'warn'>;
}

export type SpawnOutcome = { socket: SocketVerdict | null } & (
  | { kind: 'started'; rpc: LocalRunnerRpcClient; hello: HelloFacts }
  /** Not to be tried again by itself. */
  | { kind: 'refused'; lifecycle: 'stopped' | 'incompatible'; detail: string }
  | { kind: 'failed'; reason: string }
  /** It was told to stop, or the process ended, which whoever hears that deals with. */
  | { kind: 'over' }
);

export async function spawnRunner(options: SpawnOptions, signal: AbortSignal): Promise<SpawnOutcome> {
  const { install, paths, proof, log } = options;
  const refused = (detail: string, socket: SocketVerdict | null = null): SpawnOutcome => ({
    kind: 'refused',
    lifecycle: 'stopped',
    detail,
    socket,
  });
  let env: Record<string, string>;
  try {
    const extra = { VESK_LOCAL_RUNNER_HOST: LOCAL_RUNNER_HOST_NAME, ...options.extraEnv };
    env = buildLocalRunnerEnv(install, options.env, extra);
  } catch (error) {
    log.warn(`Local Runner not started: its environment could not be built (${codeOfFailure(error, 'unknown')}).`);
    return refused('runner_env_unavailable');
  }
  const { pairing } = proof;
  if (install.hostProof && !pairing) return refused('runner_pairing_unavailable');
  const keyLine = install.hostProof && pairing ? newKeyLine(pairing, options.coreApprovalKey) : null;
  const instanceId = keyLine?.instanceId ?? null;
  const args = buildLocalRunnerArgs(install, paths, options.coreUrl);
  const input = keyLine && `${JSON.stringify(keyLine)}\n`;
  const process = startRunnerProcess({ command: install.command, args, env, instanceId, input }, log);
  options.started(process);

  const found = await waitForSocket(options, process, signal);
  if (found.kind !== 'connected') {
    if (found.kind !== 'over') process.terminate();
    return found;
  }
  const { rpc, socket } = found;
  const greeting = await greetRunner(rpc, { ...proof, spawned: true, spawnedInstanceId: instanceId });
  if (greeting.ok && !signal.aborted && !rpc.closed) {
    const { codeDigest } = greeting.hello;
    if (codeDigest) log.info(`Local Runner started (code ${codeDigest.slice(0, 12)}).`);
    return { kind: 'started', rpc, hello: greeting.hello, socket };
  }
  rpc.close();
  if (signal.aborted) return { kind: 'over', socket };
  process.terminate();
  if (!greeting.ok && (greeting.incompatible || staysRefused(greeting.detail))) {
    return greeting.incompatible
      ? { kind: 'refused', lifecycle: 'incompatible', detail: greeting.detail, socket }
      : refused(greeting.detail, socket);
  }
  return process.hasEnded ? { kind: 'over', socket } : { kind: 'failed', reason: 'runner_hello_failed', socket };
}

function newKeyLine(pairing: LocalRunnerPairing, coreApprovalKey: SpawnOptions['coreApprovalKey']): RunnerKeyLine {
  const instanceId = pairing.newInstanceId();
  const hostKey = pairing.deriveHostKey(instanceId);
  return { v: 1, instanceId, hostKey, ...(coreApprovalKey && { coreApprovalKey }) };
}

type FoundSocket =
  { kind: 'connected'; rpc: LocalRunnerRpcClient; socket: SocketVerdict } | Exclude<SpawnOutcome, { kind: 'started' }>;

async function waitForSocket(
  { paths: { socketPath }, connect, timings, clock = systemClock, log }: SpawnOptions,
  process: RunnerProcess,
  signal: AbortSignal,
): Promise<FoundSocket> {
  const end = performance.now() + timings.socketWaitMs;
  let socket: SocketVerdict | null = null;
  while (!signal.aborted && !process.hasEnded) {
    if (existsSync(socketPath)) {
      socket = verifySocketSecurity(socketPath);
      if (!socket.secure && socket.reason !== 'socket_missing') {
        log.warn(`Local Runner socket refused: ${socket.reason}`);
        return { kind: 'refused', lifecycle: 'stopped', detail: socket.reason ?? 'socket_insecure', socket };
      }
      const rpc = await connect().catch(() => null);
      if (rpc) return { kind: 'connected', rpc, socket };
    }
    if (performance.now() >= end) return { kind: 'failed', reason: 'runner_socket_timeout', socket };
    await pause(clock, timings.socketPollMs, signal);
  }
  return { kind: 'over', socket };
}
