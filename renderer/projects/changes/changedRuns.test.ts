import assert from 'node:assert/strict';
import test from 'node:test';
import { TestClock } from '../../../shared/testClock.ts';
import { createFakeApi } from '../../testing/fakeApi.ts';
import { createChangedRuns } from './changedRuns.ts';

test('many changes are counted at once', async () => {
  const clock = new TestClock();
  let files = 2;
  const { api, asked, emit } = createFakeApi({
    'localRunner:listBindings': () => [{ rootId: 'r' }] as never,
    'localRunner:countChanges': () => ({ ok: true, value: [{ runId: 'run', files }] }),
  });
  const changed = createChangedRuns(api, clock);
  changed.start();
  await changed.reload();
  await clock.advance(0);
  assert.equal(changed.get().files.get('run'), 2);
  files = 1;
  for (let times = 0; times < 20; times++) emit('localRunner:changes' as never, { rootId: 'r' } as never);
  await clock.advance(5_000);
  assert.equal(changed.get().files.get('run'), 1);
  assert.equal(asked.filter(([channel]) => channel === 'localRunner:countChanges').length, 2);
});
