import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createShownViewer } from './shownViewer.ts';

test('a picture that is on its way comes, also when the one before it is closed meanwhile', () => {
  let closed = 0;
  const viewer = createShownViewer({
    close: async () => closed++,
    setBounds: async () => true,
    setObscured: async () => {},
    focus: async () => true,
  });
  viewer.begin('first');
  viewer.shown.set({ now: { viewId: 'first', status: 'open' } });
  const isWanted = viewer.begin('second');
  viewer.close('first');
  assert.deepEqual([closed, isWanted(), viewer.isOpen('first')], [1, true, false]);
  viewer.close('second');
  assert.deepEqual([closed, isWanted()], [2, false]);
  viewer.close('first');
  assert.equal(closed, 2);
});
