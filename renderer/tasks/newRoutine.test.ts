import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Routine } from '../../core-adapter/tasks/routines.ts';
import { createFakeApi } from '../testing/fakeApi.ts';
import { addRoutine } from './newRoutine.ts';

test('a routine that Core took before the line was cut is no failure, and one that it has from before is none', async () => {
  const draft = { name: 'News', prompt: 'Send the news.' };
  const held: Routine[] = [];
  let isTaken = true;
  const { api } = createFakeApi({
    'routines:list': () => ({ success: true, routines: [...held] }),
    'routines:create'(given) {
      if (isTaken) held.push({ ...given, id: `routine-${held.length}` } as Routine);
      return { success: false, error: 'fetch failed', unclear: true };
    },
  });
  assert.equal((await addRoutine(draft, api)).success, true);
  isTaken = false;
  assert.equal((await addRoutine(draft, api)).success, false);
});
