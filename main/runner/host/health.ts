/** Watches one connection. It says what it finds; what follows is the host's business. */
import { type Clock, every, systemClock } from '../../../shared/clock.ts';
import { CoalescedFlight } from '../../../shared/coalescedFlight.ts';
import type { Log } from '../../../shared/log.ts';
import { codeOfFailure } from '../connection/hostError.ts';
import type { RunnerConnection } from '../connection/runnerLink.ts';
import type { LocalRunnerHostTimings } from './lifecycle.ts';

export interface HealthOptions {
  connection: RunnerConnection;
  /** Taken up from an earlier start: it may need a while. */
  isAdopted: boolean;
  isCurrent(): boolean;
  healthy(answer: unknown, connectedForMs: number): void;
  failing(detail: string): void;
  /** So many failures in a row that it has to be started anew. */
  dead(): void;
  timings: LocalRunnerHostTimings;
  log: Pick<Log, 'warn'>;
  clock?: Clock;
}

export interface HealthWatch {
  /** Resolves after a check that began with this call or later. */
  check(): Promise<void>;
  stop(): void;
}

export function watchHealth(options: HealthOptions): HealthWatch {
  const { connection, isAdopted, isCurrent, timings, log, clock = systemClock } = options;
  const flight = new CoalescedFlight();
  const begun = performance.now();
  const connectedFor = () => performance.now() - begun;
  const reattachGraceMs = isAdopted ? timings.reattachGraceMs || timings.socketWaitMs : 0;
  let failures = 0;

  async function checkOnce() {
    if (!isCurrent() || connection.rpc.closed) return;
    let answer: unknown;
    try {
      answer = await connection.rpc.request('runner.health', {}, { timeoutMs: timings.healthTimeoutMs });
    } catch (error) {
      failed(codeOfFailure(error, 'runner_health_failed'));
      return;
    }
    if (!isCurrent()) return;
    failures = 0;
    options.healthy(answer, connectedFor());
  }

  function failed(code: string) {
    // An older Runner has no health to tell: the connection itself is the sign.
    if (code === 'runner_method_unsupported' || code === 'runner_disconnected') return;
    if (!isCurrent() || connection.rpc.closed) return;
    if (code === 'runner_busy') {
      log.warn(
        'Local Runner health check not sent (runner_busy: too many requests pending on this connection); not counted as a failure.',
      );
      return;
    }
    const detail = code === 'runner_request_timeout' ? 'runner_health_timeout' : 'runner_health_failed';
    if (connectedFor() < reattachGraceMs) {
      log.warn(`Local Runner health check failed during the re-attach grace (${code}); waiting.`);
      options.failing(detail);
      return;
    }
    failures++;
    if (failures < timings.healthFailuresBeforeRestart) {
      log.warn(`Local Runner health check failed (${code}).`);
      options.failing(detail);
      return;
    }
    log.warn(`Local Runner stopped answering health checks (${code}); restarting it.`);
    options.dead();
  }

  const check = () => flight.run(checkOnce);
  return { check, stop: every(clock, timings.healthIntervalMs, () => void check()) };
}
