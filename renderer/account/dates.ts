/** Times as people say them. Core sends them as ISO texts. */
import type { Language } from '../state/settings.ts';

const UNITS: readonly [unit: Intl.RelativeTimeFormatUnit, ms: number, upTo: number][] = [
  ['minute', 60_000, 60],
  ['hour', 3_600_000, 24],
  ['day', 86_400_000, 14],
];

/** `5 minutes ago`, `yesterday`, `in 3 hours`, and further away than two weeks the date. */
export function whenOf(at: string, language: Language, now = Date.now()): string {
  const away = Date.parse(at) - now;
  const found = UNITS.find(([, ms, upTo]) => Math.abs(away) / ms < upTo);
  if (!found) return dateOf(at, language);
  const [unit, ms] = found;
  // What is still to come must not be expected too early.
  return new Intl.RelativeTimeFormat(language, { numeric: 'auto' }).format(Math.ceil(away / ms), unit);
}

export const dateOf = (at: string, language: Language): string =>
  new Date(at).toLocaleDateString(language, { dateStyle: 'medium' });
