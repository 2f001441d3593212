/** Notices that this computer is back: from being offline, or from sleep. */
import { type Cancel, type Clock, every, systemClock } from '../../../shared/clock.ts';
import { type Log, silentLog } from '../../../shared/log.ts';

export const NETWORK_RECOVERY_POLL_MS = 2_000;

export type RecoveryCause = 'online' | 'resume';

export interface NetworkRecoveryWatchOptions {
  isOnline(): boolean;
  onRecovered(cause: RecoveryCause): unknown;
  log?: Pick<Log, 'info'>;
  clock?: Clock;
}

export type NetworkRecoveryWatch = ReturnType<typeof createNetworkRecoveryWatch>;

export function createNetworkRecoveryWatch(options: NetworkRecoveryWatchOptions) {
  const { isOnline, onRecovered, log = silentLog, clock = systemClock } = options;
  let online = true;
  let stopChecks: Cancel | null = null;

  function check(otherwise: boolean): boolean {
    try {
      return isOnline();
    } catch {
      return otherwise;
    }
  }

  function recovered(cause: RecoveryCause): void {
    log.info(`Network ${cause === 'online' ? 'is back' : 'check after wake'}: reconnecting now.`);
    // What fails there is no matter of the watch.
    (async () => onRecovered(cause))().catch(() => {});
  }

  return {
    start(): void {
      if (stopChecks) return;
      online = check(true);
      stopChecks = every(clock, NETWORK_RECOVERY_POLL_MS, () => {
        const before = online;
        online = check(before);
        if (online && !before) recovered('online');
      });
    },
    stop(): void {
      stopChecks?.();
      stopChecks = null;
    },
    /** The computer woke up. The network may have changed without ever looking offline. */
    resumed: () => recovered('resume'),
  };
}
