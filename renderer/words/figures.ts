import type { Language } from '../state/settings.ts';

export const figure = (value: number, language: Language): string =>
  value.toLocaleString(language, { maximumFractionDigits: 2 });

const UNITS = ['B', 'KB', 'MB', 'GB'];
export function fileSize(bytes: number, language: Language): string {
  const power = Math.min(Math.floor(Math.log2(Math.max(1, bytes)) / 10), UNITS.length - 1);
  const size = bytes / 1_024 ** power;
  return `${figure(power > 0 && size < 10 ? Math.round(size * 10) / 10 : Math.round(size), language)} ${UNITS[power]}`;
}
