import assert from 'node:assert/strict';
import test from 'node:test';
import { TestClock } from '../../../shared/testClock.ts';
import { createFakeApi } from '../../testing/fakeApi.ts';
import { createChangedRuns } from './changedRuns.ts';

test('many changes are read at once, and undone files no longer count', async () => {
  const clock = new TestClock();
  const files = [{ state: 'unchanged_since_run' }, { state: 'unchanged_since_run' }];
  const { api, asked, emit } = createFakeApi({
    'localRunner:listBindings': () => [{ rootId: 'r' }] as never,
    'localRunner:listChanges': () => ({ ok: true, value: [{ runId: 'run', files: [...files] }] as never }),
  });
  const changed = createChangedRuns(api, clock);
  changed.start();
  await changed.reload();
  await clock.advance(0);
  assert.equal(changed.get().files.get('run'), 2);
  files[0] = { state: 'reverted' };
  for (let times = 0; times < 20; times++) emit('localRunner:changes' as never, { rootId: 'r' } as never);
  await clock.advance(5_000);
  assert.equal(changed.get().files.get('run'), 1);
  assert.equal(asked.filter(([channel]) => channel === 'localRunner:listChanges').length, 2);
});
