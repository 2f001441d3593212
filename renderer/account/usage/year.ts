/** A year of activity as a calendar: one column for each week, which begins on Monday. */
import type { UserInsights } from '../../../core-contracts/account/userInsights.ts';

type Activity = UserInsights['activity'];

export interface YearDay {
  /** As `2026-01-31`. */
  date: string;
  /** Null when Core does not know it. */
  tokens: number | null;
  /** 0 for none, 4 for the busiest quarter of the active days. */
  level: number;
  /** The column. */
  week: number;
  /** The row, from Monday. */
  weekday: number;
}

export interface Year {
  days: readonly YearDay[];
  weeks: number;
  /** The columns in which a month begins. */
  months: readonly { week: number; date: string }[];
  busiest: YearDay | null;
  activeDays: number;
}

export const LEVELS = 4;
/** So many columns does the name of a month need. */
const MONTH_WEEKS = 3;

const weekdayOf = (date: string) => (new Date(`${date}T00:00:00Z`).getUTCDay() + 6) % 7;

export function yearOf({ days: told }: Pick<Activity, 'days'>): Year {
  const tokensOf = ({ tokens: { total } }: Activity['days'][number]) => (total.known ? (total.value ?? 0) : null);
  const active = told
    .map(day => tokensOf(day) ?? 0)
    .filter(tokens => tokens > 0)
    .sort((a, b) => a - b);
  const steps = Array.from({ length: LEVELS - 1 }, (_, at) => active[Math.floor(((at + 1) * active.length) / LEVELS)]!);
  const levelOf = (tokens: number) => (tokens > 0 ? 1 + steps.filter(step => tokens >= step).length : 0);

  const first = told[0] ? weekdayOf(told[0].date) : 0;
  const days = told.map((day, at): YearDay => {
    const tokens = tokensOf(day);
    const place = first + at;
    return { date: day.date, tokens, level: levelOf(tokens ?? 0), week: Math.floor(place / 7), weekday: place % 7 };
  });
  const weeks = (days.at(-1)?.week ?? -1) + 1;
  const months = days
    .filter(({ date }, at) => at === 0 || date.endsWith('-01'))
    .map(({ week, date }) => ({ week, date }))
    .filter(({ week }, at, all) => (all[at + 1]?.week ?? weeks) - week >= MONTH_WEEKS);
  const busiest = days.reduce<YearDay | null>(
    (best, day) => ((day.tokens ?? 0) > (best?.tokens ?? 0) ? day : best),
    null,
  );
  return { days, weeks, months, busiest, activeDays: active.length };
}

const STEPS: Readonly<Record<string, number>> = { ArrowUp: -1, ArrowDown: 1, ArrowLeft: -7, ArrowRight: 7 };

/** Where a key leads from a day, or null for a key that leads nowhere. */
export function dayAfterKey(key: string, at: number, count: number): number | null {
  if (key === 'Home') return 0;
  if (key === 'End') return count - 1;
  const step = STEPS[key];
  if (step === undefined) return null;
  const next = at + step;
  return next >= 0 && next < count ? next : at;
}
