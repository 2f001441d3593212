import assert from 'node:assert/strict';
import test from 'node:test';
import { createAlongNext } from './alongNext.ts';

test('a thing goes with one message, comes back when that fails, and follows a new chat', () => {
  const next = createAlongNext<string>();
  next.add('', 'remember');
  next.move('', 'c');
  assert.deepEqual([next.of(''), next.of('c')], [null, 'remember']);
  assert.equal(next.leave('c'), 'remember');
  assert.deepEqual([next.of('c'), next.leave('c')], [null, null], 'the message after it has none');
  next.giveBack('c');
  assert.equal(next.leave('c'), 'remember');
  // What was chosen while it was on its way is for the message after it.
  next.add('c', 'watch');
  next.sent('c');
  assert.equal(next.of('c'), 'watch');
  next.leave('c');
  next.sent('c');
  assert.equal(next.get().size, 0);
});
