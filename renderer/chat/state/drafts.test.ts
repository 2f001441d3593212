import assert from 'node:assert/strict';
import test from 'node:test';
import { TestClock } from '../../../shared/testClock.ts';
import { createFakeApi } from '../../testing/fakeApi.ts';
import { fakeDrafts } from '../../testing/fakeDrafts.ts';
import { createDrafts } from './drafts.ts';

function restartable() {
  const { api } = createFakeApi(fakeDrafts());
  const clock = new TestClock();
  return {
    clock,
    async start(account = 'lena') {
      const drafts = createDrafts({ api, clock });
      drafts.enter(account);
      await drafts.ready();
      return drafts;
    },
  };
}

test('each conversation has its draft, over a restart, and each account its own', async () => {
  const { clock, start } = restartable();
  const drafts = await start();
  drafts.write('a', 'For a');
  drafts.write('__proto__', 'For an odd name');
  drafts.write('b', 'For b');
  drafts.write('b', '');
  await clock.advance(1_000);
  const again = await start();
  assert.deepEqual(['a', '__proto__', 'b'].map(again.textOf), ['For a', 'For an odd name', '']);
  again.write('a', 'For a, at the last moment');
  again.enter('bo');
  assert.equal(again.textOf('a'), '');
  again.enter(null);
  again.write('a', 'Written by nobody');
  again.flush();
  assert.equal((await start('bo')).textOf('a'), '');
  assert.equal((await start()).textOf('a'), 'For a, at the last moment');
});

test('what is written before the old draft is there stands behind it', async () => {
  const { api } = createFakeApi(fakeDrafts({ sessionId: 'a', text: 'Old', onTheWay: [] }));
  const drafts = createDrafts({ api, clock: new TestClock() });
  drafts.enter('lena');
  drafts.write('a', 'New');
  await drafts.ready();
  assert.equal(drafts.textOf('a'), 'Old\n\nNew');
  for (const account of ['lena', null, 'lena']) drafts.enter(account);
  await drafts.ready();
  assert.equal(drafts.textOf('a'), 'Old\n\nNew', 'Who comes back at once has it once.');
});

test('a message that was on its way at the end comes back, unless Core has it', async () => {
  const { start } = restartable();
  const drafts = await start();
  drafts.send('a', { id: '1', text: 'Arrived' });
  drafts.send('a', { id: '2', text: 'Lost' });
  drafts.write('a', 'Next');
  await drafts.settle('a', () => false);
  assert.equal(drafts.textOf('a'), 'Next', 'its answer is still awaited');
  drafts.flush();

  const again = await start();
  assert.equal(again.textOf('a'), 'Next');
  await again.settle('a', id => id === '1');
  assert.equal(again.textOf('a'), 'Lost\n\nNext');
  await again.settle('a', () => false);
  assert.equal(again.textOf('a'), 'Lost\n\nNext');
});

test('a message in a new chat is kept as it is sent, and goes with it to its conversation', async () => {
  const { start } = restartable();
  const drafts = await start();
  drafts.send('', { id: '1', text: 'Hello' });
  const cutOff = await start();
  assert.deepEqual([await cutOff.settle('', () => false), cutOff.textOf('')], [true, 'Hello']);
  drafts.move('', 'a');
  const later = await start();
  assert.deepEqual([await later.settle('', () => false), later.textOf('')], [false, '']);
  assert.deepEqual([await later.settle('a', () => false), later.textOf('a')], [true, 'Hello']);
});
