import assert from 'node:assert/strict';
import test from 'node:test';
import { draftOf, fieldsOf } from './routineFields.ts';

const schedule = { recurrence: 'every_day', timeOfDay: '09:00', humanSummary: 'Daily at nine' } as const;
const routine = { name: 'News', prompt: 'Send the news.', enabled: true, schedule };

test('only what was changed here is sent: whether a routine is on and when it runs may have been changed elsewhere', () => {
  const before = fieldsOf(routine);
  const cases = [
    [{ prompt: 'Send them short.' }, { prompt: 'Send them short.' }],
    [{ timeOfDay: '10:00' }, { schedule: { recurrence: 'every_day', timeOfDay: '10:00' } }],
    // These belong to other schedules.
    [{ weekday: 3, fireAt: '', cronExpression: '' }, {}],
  ] as const;
  for (const [typed, sent] of cases) assert.deepEqual(draftOf({ ...before, ...typed }, before), sent);
  assert.deepEqual(Object.keys(draftOf(before, null)), ['name', 'prompt', 'schedule']);
});
