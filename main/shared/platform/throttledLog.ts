import type { Log } from '../../../shared/log.ts';

const MAX_REMEMBERED = 512;

/** Writes the same line at most once in `windowMs`, and says then how often it was held back. */
export function createThrottledLog(
  log: Pick<Log, 'info' | 'warn'>,
  now: () => number = () => performance.now(),
  windowMs = 1000,
): { info(message: string): void; warn(message: string): void } {
  const written = new Map<string, { at: number; suppressed: number }>();
  const write = (level: 'info' | 'warn') => (message: string) => {
    const key = `${level} ${message}`;
    const last = written.get(key);
    const at = now();
    if (last && at - last.at < windowMs) {
      last.suppressed++;
      return;
    }
    if (written.size > MAX_REMEMBERED) written.clear();
    written.set(key, { at, suppressed: 0 });
    try {
      log[level](last?.suppressed ? `${message} (suppressed ${last.suppressed} identical line(s) before)` : message);
    } catch {
      // What cannot be logged must not end what it speaks of.
    }
  };
  return { info: write('info'), warn: write('warn') };
}
