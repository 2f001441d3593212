import assert from 'node:assert/strict';
import test from 'node:test';
import { whenOf } from './dates.ts';

test('a time is told as people say it, and nothing to come too early', () => {
  const now = Date.parse('2026-03-10T12:00:00Z');
  const cases: [at: string, en: string, zh: string][] = [
    ['2026-03-10T11:55:10Z', '4 minutes ago', '4分钟前'],
    ['2026-03-09T10:00:00Z', 'yesterday', '昨天'],
    ['2026-03-10T14:10:00Z', 'in 3 hours', '3小时后'],
    ['2026-01-05T12:00:00Z', 'Jan 5, 2026', '2026年1月5日'],
    ['2026-08-05T12:00:00Z', 'Aug 5, 2026', '2026年8月5日'],
  ];
  for (const [at, en, zh] of cases) assert.deepEqual([whenOf(at, 'en', now), whenOf(at, 'zh', now)], [en, zh]);
});
