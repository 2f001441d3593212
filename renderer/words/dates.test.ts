import assert from 'node:assert/strict';
import test from 'node:test';
import { clockOrDay, whenOf } from './dates.ts';

test('a time is told as people say it, and nothing to come too early', () => {
  const now = Date.parse('2026-03-10T12:00:00Z');
  const cases: [at: string, en: string, zh: string][] = [
    ['2026-03-10T11:59:10Z', 'just now', '刚刚'],
    ['2026-03-10T11:55:10Z', '4 minutes ago', '4分钟前'],
    ['2026-03-09T10:00:00Z', 'yesterday', '昨天'],
    ['2026-03-10T14:10:00Z', 'in 3 hours', '3小时后'],
    ['2026-01-05T12:00:00Z', 'Jan 5, 2026', '2026年1月5日'],
    ['2026-08-05T12:00:00Z', 'Aug 5, 2026', '2026年8月5日'],
  ];
  for (const [at, en, zh] of cases) assert.deepEqual([whenOf(at, 'en', now), whenOf(at, 'zh', now)], [en, zh]);
});

test('at the end of a row a time is told by the clock, then by its day', () => {
  const now = new Date(2026, 2, 10, 0, 20).getTime();
  const cases: [at: Date, en: string, zh: string][] = [
    [new Date(2026, 2, 10, 0, 14), '12:14 AM', '00:14'],
    [new Date(2026, 2, 9, 23, 50), 'Yesterday', '昨天'],
    [new Date(2026, 2, 4, 8), '6 days ago', '6天前'],
    [new Date(2026, 2, 3, 8), 'Mar 3, 2026', '2026年3月3日'],
  ];
  for (const [at, en, zh] of cases) {
    const said = (['en', 'zh'] as const).map(language => clockOrDay(at.toISOString(), language, now));
    // Its blanks may be narrow ones.
    assert.deepEqual(
      said.map(one => one.replace(/\s/g, ' ')),
      [en, zh],
    );
  }
});
