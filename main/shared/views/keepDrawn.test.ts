import assert from 'node:assert/strict';
import { test } from 'node:test';
import { keepDrawn } from './keepDrawn.ts';

test('a page is drawn until the last of those who need it lets go', () => {
  const calls: string[] = [];
  let isAttached = false;
  const turn = (next: boolean) => () => {
    calls.push(next ? 'attach' : 'detach');
    isAttached = next;
  };
  const protocol = {
    attach: turn(true),
    detach: turn(false),
    isAttached: () => isAttached,
    sendCommand: async (method: string) => void calls.push(method),
  };
  const begin = ['attach', 'Emulation.setFocusEmulationEnabled'];
  const [first, second] = [keepDrawn(protocol), keepDrawn(protocol)];
  first();
  first();
  assert.deepEqual(calls.splice(0), begin);
  second();
  assert.deepEqual(calls.splice(0), ['detach']);

  // A connection that ended by itself takes its users along.
  const late = keepDrawn(protocol);
  isAttached = false;
  const next = keepDrawn(protocol);
  late();
  assert.deepEqual(calls.splice(0), [...begin, ...begin]);
  next();
  assert.deepEqual(calls, ['detach']);
});
