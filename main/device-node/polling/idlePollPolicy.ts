/** How often this process may ask Core while nothing is known to have changed. */
import { isRecord, own } from '../../../shared/reading/read.ts';

export type WindowActivity = 'focused' | 'visible' | 'hidden';

/** Between two background reads or reports that nothing calls for. A known change is sent at once. */
export const IDLE_REFRESH_INTERVAL_MS: Readonly<Record<WindowActivity, number>> = Object.freeze({
  focused: 30_000,
  visible: 60_000,
  hidden: 300_000,
});

/** Idle long polls start at least this far apart. */
export const LONG_POLL_IDLE_MIN_INTERVAL_MS = 10_000;
/** The longest that Core may send an idle poll away for. */
export const CORE_IDLE_HINT_MAX_MS = 300_000;

const HINT_KEYS = ['retryAfterMs', 'pollAfterMs', 'nextPollMs', 'backoffMs'];

export interface AskedWindow {
  isDestroyed(): boolean;
  isVisible(): boolean;
  isMinimized(): boolean;
  isFocused(): boolean;
}

export function windowActivityOf(window: AskedWindow | null | undefined): WindowActivity {
  try {
    if (!window || window.isDestroyed() || !window.isVisible() || window.isMinimized()) return 'hidden';
    return window.isFocused() ? 'focused' : 'visible';
  } catch {
    // Rather a request too many than a device that is deaf.
    return 'focused';
  }
}

export const idleRefreshIntervalMs = (activity: unknown): number =>
  activity === 'visible' || activity === 'hidden'
    ? IDLE_REFRESH_INTERVAL_MS[activity]
    : IDLE_REFRESH_INTERVAL_MS.focused;

/** When Core wants to be asked again, by an answer that brought nothing: the longest wait that it names anywhere. */
export function coreIdleHintMs(body: unknown, retryAfterHeader?: string | null): number | null {
  const top = isRecord(body) ? body : {};
  const scopes = [top, own(top, 'poll'), own(top, 'backoff'), own(top, 'error')].filter(isRecord);
  const header = retryAfterHeader?.trim() ?? '';
  const named = [
    ...scopes.flatMap(scope => HINT_KEYS.map(key => own(scope, key))),
    /^\d+(?:\.\d+)?$/.test(header) ? Number(header) * 1000 : null,
  ];
  const waits = named.filter((ms): ms is number => typeof ms === 'number' && Number.isFinite(ms) && ms > 0);
  return waits.length === 0 ? null : Math.min(Math.round(Math.max(...waits)), CORE_IDLE_HINT_MAX_MS);
}
