/** When the grant is read: at each sign-in, when Core or the Local Runner is there again, and every few minutes. */
import { type Clock, every, passedSince, systemClock } from '../../../shared/clock.ts';
import type { ControlGrantStatus } from '../../../window-contract/requests/desktopControl.ts';
import type { DesktopControlGrantClient } from './grantClient.ts';

export const DESKTOP_CONTROL_GRANT_REFRESH_MS = 300_000;
export const DESKTOP_CONTROL_GRANT_EVENT_MIN_GAP_MS = 30_000;

export interface GrantRefreshOptions {
  client: Pick<DesktopControlGrantClient, 'read' | 'reset' | 'lastReadFinishedAt'>;
  signedIn(): boolean;
  clock?: Clock;
}

export function createDesktopControlGrantRefresh({ client, signedIn, clock = systemClock }: GrantRefreshOptions) {
  let stopTimer: (() => void) | null = null;
  /** Null before the first report. */
  let coreReachable: boolean | null = null;
  let nodeRunning: boolean | null = null;

  function stop() {
    stopTimer?.();
    stopTimer = null;
  }

  function startTimer() {
    if (stopTimer || !signedIn()) return;
    stopTimer = every(clock, DESKTOP_CONTROL_GRANT_REFRESH_MS, () => {
      if (signedIn()) void client.read('periodic');
      else stop();
    });
  }

  function readAfterEvent(reason: string) {
    const last = client.lastReadFinishedAt();
    if (!signedIn() || (last !== 0 && passedSince(clock, last) < DESKTOP_CONTROL_GRANT_EVENT_MIN_GAP_MS)) return;
    void client.read(reason);
    startTimer();
  }

  return {
    async authReady(reason: string): Promise<ControlGrantStatus> {
      const read = client.read(reason);
      startTimer();
      return read;
    },
    pollOutcome(kind: 'ok' | 'skipped' | 'rate-limited' | 'failed') {
      // Neither shows whether Core can be reached.
      if (kind === 'skipped' || kind === 'rate-limited') return;
      const isReachable = kind === 'ok';
      if (isReachable && coreReachable === false) readAfterEvent('core_reconnected');
      coreReachable = isReachable;
    },
    nodeStatus(lifecycle: string) {
      const isRunning = lifecycle === 'running';
      if (isRunning && nodeRunning === false) readAfterEvent('node_status');
      nodeRunning = isRunning;
    },
    sessionEnded() {
      client.reset();
      stop();
    },
    stop,
  };
}
