import assert from 'node:assert/strict';
import test from 'node:test';
import { TestClock } from '../../../shared/testClock.ts';
import { createFakeKept } from '../../testing/fakeShelf.ts';
import { createDrafts } from './drafts.ts';

function restartable() {
  const kept = createFakeKept();
  const clock = new TestClock();
  return {
    clock,
    start(account = 'lena') {
      const drafts = createDrafts({ kept, clock });
      drafts.enter(account);
      return drafts;
    },
  };
}

test('each conversation has its draft, over a restart, and each account its own', async () => {
  const { clock, start } = restartable();
  const drafts = start();
  drafts.write('a', 'For a');
  drafts.write('__proto__', 'For an odd name');
  drafts.write('b', 'For b');
  drafts.write('b', '');
  await clock.advance(1_000);
  const again = start();
  assert.deepEqual(['a', '__proto__', 'b'].map(again.textOf), ['For a', 'For an odd name', '']);
  again.enter('bo');
  assert.equal(again.textOf('a'), '');
  again.enter(null);
  again.write('a', 'Written by nobody');
  again.flush();
  assert.equal(start().textOf('a'), 'For a');
});

test('a message that was on its way at the end comes back, unless Core has it', () => {
  const { start } = restartable();
  const drafts = start();
  drafts.send('a', { id: '1', text: 'Arrived' });
  drafts.send('a', { id: '2', text: 'Lost' });
  drafts.write('a', 'Next');
  drafts.settle('a', () => false);
  assert.equal(drafts.textOf('a'), 'Next', 'its answer is still awaited');
  drafts.flush();

  const again = start();
  assert.equal(again.textOf('a'), 'Next');
  again.settle('a', id => id === '1');
  assert.equal(again.textOf('a'), 'Lost\n\nNext');
  again.settle('a', () => false);
  assert.equal(again.textOf('a'), 'Lost\n\nNext');
});
