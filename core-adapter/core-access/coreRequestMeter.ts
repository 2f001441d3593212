import { type Clock, systemClock } from '../../shared/clock.ts';

export type CoreRequestSource = 'bff' | 'gateway' | 'device' | 'runner';

export interface CoreRequestRate {
  enabled: boolean;
  perMinute?: number;
  bySource?: Record<CoreRequestSource, number>;
}

const WINDOW_MS = 60_000;

/** Counts requests to Core while the application is developed. It keeps times and labels, never an address. */
export function createCoreRequestMeter(clock: Clock = systemClock) {
  let on = false;
  let noted: { at: number; source: CoreRequestSource }[] = [];
  const recent = () => {
    const now = clock.now();
    noted = noted.filter(({ at }) => now - at < WINDOW_MS && at <= now);
    return noted;
  };
  return {
    /** Only unpackaged builds switch it on. */
    enable() {
      on = true;
    },
    note(source: CoreRequestSource) {
      if (on) recent().push({ at: clock.now(), source });
    },
    summary(): CoreRequestRate {
      if (!on) return { enabled: false };
      const bySource = { bff: 0, gateway: 0, device: 0, runner: 0 };
      for (const { source } of recent()) bySource[source]++;
      return { enabled: true, perMinute: noted.length, bySource };
    },
  };
}

export const coreRequestMeter = createCoreRequestMeter();

export function noteCoreUrl(url: string, bases: { bff: string; gateway: string }, meter = coreRequestMeter): void {
  if (url.startsWith(bases.gateway)) meter.note('gateway');
  else if (url.startsWith(bases.bff)) meter.note('bff');
}
