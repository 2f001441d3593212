import assert from 'node:assert/strict';
import test from 'node:test';
import type { UserInsights } from '../../../core-contracts/account/userInsights.ts';
import { dayAfterKey, yearOf } from './year.ts';

type Days = UserInsights['activity']['days'];

/** Days from a date on; null for one that Core does not know. */
function daysFrom(first: string, tokens: readonly (number | null)[]): Days {
  const unknown = { known: false, value: null };
  return tokens.map((value, at) => ({
    date: new Date(Date.parse(first) + at * 86_400_000).toISOString().slice(0, 10),
    tokens: {
      input: unknown,
      output: unknown,
      reasoning: unknown,
      cacheRead: unknown,
      total: { known: value !== null, value },
    },
  }));
}

test('each day stands in the column of its week, which begins on Monday', () => {
  // A Friday.
  const { days, weeks } = yearOf({ days: daysFrom('2026-01-02', [1, 1, 1, 1, 1]) });
  assert.deepEqual(
    days.map(({ week, weekday }) => [week, weekday]),
    [
      [0, 4],
      [0, 5],
      [0, 6],
      [1, 0],
      [1, 1],
    ],
  );
  assert.equal(weeks, 2);
});

test('the busiest quarter of the active days is darkest, and idle days do not count', () => {
  const { days, busiest, activeDays } = yearOf({
    days: daysFrom('2026-01-05', [0, 10, 0, 20, null, 30, 40, 1_000_000, 0, 20, 10, 30]),
  });
  assert.deepEqual(
    days.map(({ level }) => level),
    [0, 1, 0, 2, 0, 3, 4, 4, 0, 2, 1, 3],
  );
  assert.equal(days[4]?.tokens, null);
  assert.equal(busiest?.date, '2026-01-12');
  assert.equal(activeDays, 8);
  assert.equal(yearOf({ days: daysFrom('2026-01-05', [0, 0]) }).busiest, null);
});

test('a month is named where it begins, unless the next name leaves no room', () => {
  const named = (first: string) => yearOf({ days: daysFrom(first, Array(365).fill(1)) }).months.map(({ date }) => date);
  const late = named('2026-01-20');
  assert.deepEqual([late[0], late.at(-1)], ['2026-02-01', '2027-01-01']);
  const early = named('2026-01-08');
  assert.deepEqual([early[0], early.at(-1)], ['2026-01-08', '2026-12-01']);
});

test('the arrow keys go through days and weeks and stop at the ends', () => {
  const cases: [key: string, at: number, to: number | null][] = [
    ['ArrowUp', 10, 9],
    ['ArrowDown', 10, 11],
    ['ArrowLeft', 10, 3],
    ['ArrowRight', 10, 17],
    ['ArrowLeft', 3, 3],
    ['ArrowDown', 19, 19],
    ['Home', 10, 0],
    ['End', 10, 19],
    ['a', 10, null],
  ];
  for (const [key, at, to] of cases) assert.equal(dayAfterKey(key, at, 20), to, `${key} at ${at}`);
});
