import type { Speech } from './lines.ts';

/** `8 s` or `2 min 5 s`. */
export function duration(ms: number, { t }: Pick<Speech, 't'>): string {
  const seconds = Math.max(1, Math.round(ms / 1_000));
  return seconds < 60 ? t.seconds(seconds) : t.minutes(Math.floor(seconds / 60), seconds % 60);
}

export const figure = (value: number, { language }: Pick<Speech, 'language'>): string =>
  value.toLocaleString(language, { maximumFractionDigits: 2 });

const UNITS = ['B', 'KB', 'MB', 'GB'];
export function fileSize(bytes: number, speech: Pick<Speech, 'language'>): string {
  const power = Math.min(Math.floor(Math.log2(Math.max(1, bytes)) / 10), UNITS.length - 1);
  const size = bytes / 1_024 ** power;
  return `${figure(power > 0 && size < 10 ? Math.round(size * 10) / 10 : Math.round(size), speech)} ${UNITS[power]}`;
}
