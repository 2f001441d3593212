import assert from 'node:assert/strict';
import { test } from 'node:test';
import { nextRunAfter } from './routines.ts';

test('a routine is due at its time, on its day', () => {
  // A Thursday evening.
  const now = new Date(2026, 4, 14, 21, 30).getTime();
  const cases: [schedule: object, at: Date | null][] = [
    [{ recurrence: 'daily', at: '09:00' }, new Date(2026, 4, 15, 9)],
    [{ recurrence: 'daily', at: '22:15' }, new Date(2026, 4, 14, 22, 15)],
    [{ recurrence: 'weekly', at: '09:00', dayOfWeek: 4 }, new Date(2026, 4, 21, 9)],
    [{ recurrence: 'weekly', at: '09:00', dayOfWeek: 0 }, new Date(2026, 4, 17, 9)],
    [{ recurrence: 'once', fireAt: '2026-05-16T08:00' }, new Date(2026, 4, 16, 8)],
    [{ recurrence: 'once', fireAt: '2026-05-01T08:00' }, null],
    [{ recurrence: 'cron', cron: '0 9 * * 1' }, new Date(2026, 4, 15, 21, 30)],
  ];
  for (const [schedule, at] of cases) {
    assert.equal(nextRunAfter(now, schedule), at?.toISOString() ?? null, JSON.stringify(schedule));
  }
});
