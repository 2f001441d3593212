/** Whether VeskBrell can work on this computer, in one word: what stands in its way first comes first. */
import type { LocalRunnerStatus } from '../../window-contract/requests/runner/runnerHost.ts';

type Known = Pick<LocalRunnerStatus, 'lifecycle' | 'featureEnabled' | 'dispatchEnabled' | 'device' | 'agent'>;

export const isUp = ({ lifecycle }: Pick<LocalRunnerStatus, 'lifecycle'>) =>
  lifecycle === 'running' || lifecycle === 'degraded';

export type Readiness = Exclude<LocalRunnerStatus['lifecycle'], 'running'> | 'paused' | 'inCloud' | 'away' | 'ready';

export function readinessOf({ lifecycle, dispatchEnabled, device, agent }: Known): Readiness {
  if (lifecycle !== 'running') return lifecycle;
  if (agent?.upgradeRequired) return 'paused';
  if (!dispatchEnabled) return 'inCloud';
  if (device.online) return 'ready';
  return device.isUntried ? 'starting' : 'away';
}

/** Where only the person starts it again. */
export const hasGivenUp = ({ lifecycle, featureEnabled }: Pick<Known, 'lifecycle' | 'featureEnabled'>) =>
  featureEnabled && ['stopped', 'crash_loop', 'degraded'].includes(lifecycle);
