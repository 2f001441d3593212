import { isRecord, own } from '../../shared/reading/read.ts';

export const CORE_RECONNECT = Object.freeze({
  minMs: 250,
  stepMs: 1_000,
  quickCapMs: 3_000,
  quickWindowMs: 20_000,
  capMs: 10_000,
  jitterRatio: 0.2,
});

export interface CoreUnavailable {
  /** Core said so itself, so it will be back in a moment. */
  restarting: boolean;
  retryAfterMs: number | null;
}

/** The wait before reconnect attempt `attempt`, counted from 1 since Core last answered. `random` lies between 0 and 1. */
export function coreReconnectDelayMs(
  attempt: number,
  {
    retryAfterMs = null,
    outageMs = 0,
    random = Math.random(),
  }: { retryAfterMs?: number | null; outageMs?: number; random?: number } = {},
): number {
  const { minMs, stepMs, quickCapMs, quickWindowMs, capMs, jitterRatio } = CORE_RECONNECT;
  const floor = Math.max(minMs, Math.min(retryAfterMs ?? 0, capMs));
  if (attempt <= 1) return floor;
  const step = Math.min(stepMs * 2 ** Math.min(attempt - 2, 8), outageMs < quickWindowMs ? quickCapMs : capMs);
  const drawn = Math.min(Math.max(random, 0), 0.999);
  return Math.max(floor, Math.floor(step * (1 - jitterRatio * drawn)));
}

/** Whether an answer says that Core restarts or cannot be reached (status 0: no answer at all); null when it does not. */
export function readCoreUnavailable(
  status: number,
  body: unknown,
  retryAfterHeader?: string | null,
): CoreUnavailable | null {
  const top = isRecord(body) ? body : {};
  const error = own(top, 'error');
  const places = isRecord(error) ? [top, error] : [top];
  const restarting = places.some(place => {
    const code = own(place, 'code');
    return typeof code === 'string' && code.toLowerCase() === 'core_restarting';
  });
  if (!restarting && ![0, 502, 503, 504].includes(status)) return null;
  if (!restarting && status !== 503) return { restarting, retryAfterMs: null };
  const named = places
    .map(place => own(place, 'retryAfterMs'))
    .find((ms): ms is number => typeof ms === 'number' && Number.isFinite(ms) && ms >= 0);
  const header = retryAfterHeader?.trim() ?? '';
  const hint = named ?? (/^\d+(?:\.\d+)?$/.test(header) ? Number(header) * 1000 : null);
  return { restarting, retryAfterMs: hint === null ? null : Math.min(hint, CORE_RECONNECT.capMs) };
}
