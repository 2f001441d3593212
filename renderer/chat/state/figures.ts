import type { Speech } from './lines.ts';

/** `8 s` or `2 min 5 s`. */
export function duration(ms: number, { t }: Pick<Speech, 't'>): string {
  const seconds = Math.max(1, Math.round(ms / 1_000));
  return seconds < 60 ? t.seconds(seconds) : t.minutes(Math.floor(seconds / 60), seconds % 60);
}
