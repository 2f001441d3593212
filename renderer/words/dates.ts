/** Times as people say them. Core sends them as ISO texts. */
import type { Language } from '../state/settings.ts';

const UNITS: readonly [unit: Intl.RelativeTimeFormatUnit, ms: number, upTo: number][] = [
  ['minute', 60_000, 60],
  ['hour', 3_600_000, 24],
  ['day', 86_400_000, 14],
];

const JUST_NOW = { zh: '刚刚', en: 'just now' };

/** `just now`, `5 minutes ago`, `yesterday`, `in 3 hours`, and further away than two weeks the date. */
export function whenOf(at: string, language: Language, now = Date.now()): string {
  const away = Date.parse(at) - now;
  const found = UNITS.find(([, ms, upTo]) => Math.abs(away) / ms < upTo);
  if (!found) return dateOf(at, language);
  const [unit, ms] = found;
  // What is still to come must not be expected too early.
  const count = Math.ceil(away / ms);
  if (count === 0) return JUST_NOW[language];
  return new Intl.RelativeTimeFormat(language, { numeric: 'auto' }).format(count, unit);
}

const DAY_MS = 86_400_000;
const dayOf = (date: Date) => new Date(date).setHours(0, 0, 0, 0);

/** In short, for the end of a row: `10:14`, `Yesterday`, `3 days ago`, and from a week on the date. */
export function clockOrDay(at: string, language: Language, now = Date.now()): string {
  const date = new Date(at);
  // A day may have an hour more or less.
  const days = Math.round((dayOf(new Date(now)) - dayOf(date)) / DAY_MS);
  if (days <= 0) return date.toLocaleTimeString(language, { timeStyle: 'short' });
  if (days >= 7) return dateOf(at, language);
  const said = new Intl.RelativeTimeFormat(language, { numeric: 'auto' }).format(-days, 'day');
  return said.charAt(0).toUpperCase() + said.slice(1);
}

export const dateOf = (at: string, language: Language): string =>
  new Date(at).toLocaleDateString(language, { dateStyle: 'medium' });
