/** How things stand with the Local Runner, and how long the host waits for what. */

export const LOCAL_RUNNER_LIFECYCLES = [
  /** None is managed. The detail says why. */
  'stopped',
  'not_installed',
  'unsupported_platform',
  'starting',
  'restarting',
  'running',
  /** Connected, but its health checks fail. */
  'degraded',
  /** Too many starts failed in a row: only the person starts it again. */
  'crash_loop',
  /** It speaks no version of the protocol that is spoken here. */
  'incompatible',
] as const;
export type LocalRunnerLifecycle = (typeof LOCAL_RUNNER_LIFECYCLES)[number];

export type LocalRunnerHostTimings = Readonly<Record<keyof typeof TIMINGS, number>>;
const TIMINGS = {
  /** For each request of start, health and end. */
  healthTimeoutMs: 5_000,
  healthIntervalMs: 15_000,
  healthFailuresBeforeRestart: 3,
  /** For the socket of a Runner that was just started. */
  socketWaitMs: 15_000,
  socketPollMs: 100,
  /** Before and after the signal that ends it. */
  shutdownGraceMs: 3_000,
  /** For a Runner of an earlier start that was asked to leave. */
  staleRunnerExitMs: 15_000,
  /** Failed checks so soon after it was taken up again don't count. */
  reattachGraceMs: 30_000,
  crashLoopThreshold: 5,
  /** A Runner that stayed up so long has earned a fresh start of the back-off. */
  stableAfterMs: 60_000,
  coreRequestTimeoutMs: 60_000,
  bindingCreateTimeoutMs: 60_000,
  previewStartTimeoutMs: 60_000,
};
export const LOCAL_RUNNER_HOST_TIMINGS: LocalRunnerHostTimings = Object.freeze(TIMINGS);

const FIRST_RESTART_MS = 1_000;
const LAST_RESTART_MS = 60_000;

/** `failures` is at least 1. */
export const localRunnerRestartDelayMs = (failures: number): number =>
  Math.min(FIRST_RESTART_MS * 2 ** Math.min(failures - 1, 16), LAST_RESTART_MS);

/** Starting it again would bring the same refusal, or meet the same stranger on the socket. */
export const staysRefused = (detail: string | null): boolean =>
  detail !== null &&
  (/^(?:socket_|runner_host_)/.test(detail) ||
    detail === 'runner_token_rejected' ||
    detail === 'runner_pairing_unavailable');

/** An old Runner did not leave. None is started beside it. */
export const STALE_UNHEALTHY = 'runner_stale_unhealthy_running';
export const STALE_CODE = 'runner_stale_code_running';
