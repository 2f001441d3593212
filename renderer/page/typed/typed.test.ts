import assert from 'node:assert/strict';
import test from 'node:test';
import { TestClock } from '../../../shared/testClock.ts';
import { createFakeApi } from '../../testing/fakeApi.ts';
import { fakeDrafts } from '../../testing/fakeDrafts.ts';
import { createTypedValues } from './typed.ts';

test('what was typed in a form is at the main process within a second, for its account alone', async () => {
  const { api } = createFakeApi(fakeDrafts({ sessionId: 'a', text: 'A draft', onTheWay: [] }));
  const clock = new TestClock();
  const typed = createTypedValues({ api, clock });
  await typed.enter('lena');
  assert.equal(typed.get().size, 0, 'drafts of messages are others');
  typed.set('run name', { first: 'Lena' });
  typed.set('run gone', 'x');
  typed.set('run gone', undefined);
  await clock.advance(1_000);

  const after = createTypedValues({ api, clock });
  const entered = after.enter('lena');
  after.set('run new', 1);
  await entered;
  assert.deepEqual([after.get().get('run name'), after.get().get('run gone')], [{ first: 'Lena' }, undefined]);
  assert.equal(after.get().get('run new'), 1);

  const other = createTypedValues({ api, clock });
  await other.enter('bo');
  assert.equal(other.get().size, 0);
});
