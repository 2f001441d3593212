/** Takes up a Runner that an earlier start of the application left running, or has it leave. */
import { existsSync } from 'node:fs';
import type { Log } from '../../../shared/log.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { count } from '../../../shared/reading/values.ts';
import { greetRunner } from '../connection/hello.ts';
import { codeOfFailure } from '../connection/hostError.ts';
import type { HostProofOptions } from '../connection/hostProof.ts';
import type { LocalRunnerRpcClient } from '../connection/rpcClient.ts';
import type { HelloFacts } from '../connection/runnerLink.ts';
import { type SocketVerdict, verifySocketSecurity } from '../connection/socketSecurity.ts';
import type { CodeDigestResult } from '../install/codeDigest.ts';
import type { LocalRunnerInstall } from '../install/install.ts';
import { compareRunnerVersions } from '../install/runnerVersion.ts';
import { type LocalRunnerHostTimings, STALE_CODE, STALE_UNHEALTHY } from './lifecycle.ts';
import type { OldRunner } from './oldRunner.ts';

export interface AdoptOptions {
  socketPath: string;
  install: LocalRunnerInstall;
  proof: Omit<HostProofOptions, 'spawned' | 'spawnedInstanceId'>;
  connect(): Promise<LocalRunnerRpcClient>;
  codeDigest(): Promise<CodeDigestResult>;
  oldRunner: OldRunner;
  timings: LocalRunnerHostTimings;
  log: Pick<Log, 'info' | 'warn'>;
}

export type Adoption = { socket: SocketVerdict | null } & (
  | { kind: 'adopted'; rpc: LocalRunnerRpcClient; hello: HelloFacts; isLegacy: boolean }
  /** Nobody is there: one may be started. */
  | { kind: 'clear' }
  /** Somebody is, and nothing may be started. */
  | { kind: 'blocked'; detail: string }
);

/** Sends one away that is still there when the application quits, and that the host never came to take up. */
export async function dismissEarlier({
  socketPath,
  proof,
  connect,
  oldRunner,
}: Pick<AdoptOptions, 'socketPath' | 'proof' | 'connect' | 'oldRunner'>): Promise<void> {
  if (!existsSync(socketPath) || !verifySocketSecurity(socketPath).secure) return;
  const rpc = await connect();
  const greeting = await greetRunner(rpc, { ...proof, spawned: false, spawnedInstanceId: null });
  rpc.notify('runner.shutdown', { reason: 'app_quit' });
  rpc.close();
  await oldRunner.signalForeignRunner(greeting.ok ? greeting.hello.pid : greeting.pid, 'adopted');
}

const short = (digest: string | null) => digest?.slice(0, 12) ?? 'unknown';

export async function tryAdopt(options: AdoptOptions, signal: AbortSignal): Promise<Adoption> {
  const { socketPath, install, oldRunner, timings, log } = options;
  if (!existsSync(socketPath)) return { kind: 'clear', socket: null };
  const socket = verifySocketSecurity(socketPath);
  if (!socket.secure) {
    if (socket.reason === 'socket_missing') return { kind: 'clear', socket };
    log.warn(`Local Runner socket refused: ${socket.reason}`);
    return { kind: 'blocked', detail: socket.reason ?? 'socket_insecure', socket };
  }
  const outcome = (staysFor: string | null, detail: string): Adoption =>
    staysFor === null ? { kind: 'clear', socket } : { kind: 'blocked', detail, socket };

  let rpc: LocalRunnerRpcClient;
  try {
    rpc = await options.connect();
  } catch (error) {
    // Also removes the socket of one that died.
    if (await oldRunner.isGone()) return { kind: 'clear', socket };
    log.warn(`Local Runner from an earlier session cannot be reached (${codeOfFailure(error, 'unknown')}).`);
    return outcome(await oldRunner.staysFor(null, 'stale', timings.staleRunnerExitMs, signal), STALE_UNHEALTHY);
  }

  const greeting = await greetRunner(rpc, { ...options.proof, spawned: false, spawnedInstanceId: null });
  if (signal.aborted) {
    rpc.close();
    return { kind: 'blocked', detail: 'stopped', socket };
  }
  if (!greeting.ok) {
    const { restart, detail, pid } = greeting;
    log.info(
      `Local Runner from an earlier session cannot be re-attached as host (${restart ?? detail}); restarting it.`,
    );
    // It takes orders from a proven host only, so there is nothing to wait for before the signal.
    rpc.notify('runner.shutdown', { reason: 'host_replaces_unhealthy' });
    rpc.close();
    return outcome(await oldRunner.staysFor(pid, 'stale', timings.socketPollMs, signal), STALE_UNHEALTHY);
  }

  const { hello, isLegacy } = greeting;
  if (compareRunnerVersions(hello.runnerVersion, install.version) < 0) {
    log.info(`Local Runner ${hello.runnerVersion} is older than bundled ${install.version}; upgrading.`);
    rpc.notify('runner.shutdown', { reason: 'upgrade' });
    rpc.close();
    return outcome(await oldRunner.staysFor(hello.pid, 'upgrade', timings.staleRunnerExitMs, signal), STALE_CODE);
  }
  const otherCode = await otherCodeReason(hello, options);
  if (otherCode === null) {
    const { pid, hostCapability, codeDigest } = hello;
    log.info(
      `Local Runner from an earlier session re-attached as host (pid ${pid ?? 'unknown'}, capability ${hostCapability ?? 'unknown'}).`,
    );
    log.info(`Its code (${short(codeDigest)}) equals the installed code.`);
    return { kind: 'adopted', rpc, hello, isLegacy, socket };
  }
  log.info(
    `Local Runner from an earlier session is not re-attached (${otherCode}); asking it to shut down (${await workInFlight(rpc, timings)}; receipts stay in its ledger for the replacement).`,
  );
  await rpc
    .request('runner.shutdown', { reason: 'code_changed' }, { timeoutMs: timings.healthTimeoutMs })
    .catch(() => {});
  rpc.close();
  const why = await oldRunner.staysFor(hello.pid, 'code_changed', timings.staleRunnerExitMs, signal);
  if (why !== null) {
    log.warn(
      `An older Local Runner (pid ${hello.pid ?? 'unknown'}) is still running and was not replaced (${why}); no second Runner is started.`,
    );
  }
  return outcome(why, STALE_CODE);
}

/** Null when it runs the code that is installed now. */
async function otherCodeReason({ codeDigest }: HelloFacts, { codeDigest: installed, log }: AdoptOptions) {
  if (!codeDigest) return 'runner_code_digest_missing';
  const result = await installed();
  if (!result.ok) {
    log.warn(
      `Local Runner code digest of the installed Runner unavailable (${result.reason}); the running Runner is not re-attached.`,
    );
    return 'runner_code_digest_unavailable';
  }
  if (result.digest === codeDigest) return null;
  log.info(
    `Local Runner from an earlier session runs other code (${short(codeDigest)}) than installed now (${short(result.digest)}).`,
  );
  return 'runner_code_changed';
}

async function workInFlight(rpc: LocalRunnerRpcClient, { healthTimeoutMs }: LocalRunnerHostTimings): Promise<string> {
  const health = await rpc.request('runner.health', {}, { timeoutMs: healthTimeoutMs }).catch(() => null);
  if (!isRecord(health)) return 'unknown';
  const ledger = own(health, 'ledger');
  const pending = count(isRecord(ledger) ? own(ledger, 'outboxPending') : null);
  return `${count(own(health, 'liveProcesses')) ?? '?'} live process(es), ${pending ?? '?'} pending receipt event(s)`;
}
