import assert from 'node:assert/strict';
import test from 'node:test';
import { createConnection } from './connection.ts';

test('this computer is offline when the system says so and Core does not answer', () => {
  let online = true;
  let changed = () => {};
  const connection = createConnection({
    isOnline: () => online,
    onChange(listener) {
      changed = listener;
      return () => {};
    },
  });
  connection.start();
  const heard: boolean[] = [];
  connection.onChanged(isOnline => heard.push(isOnline));
  const { get } = connection;

  connection.reached(false);
  assert.equal(get().offline, false, 'Core may be down by itself');
  online = false;
  changed();
  assert.equal(get().offline, false, 'not before it was tried');
  connection.reached(false);
  assert.equal(get().offline, true);
  connection.reached(true);
  assert.equal(get().offline, false, 'a Core on this computer answers without a network');
  connection.reached(false);
  online = true;
  changed();
  assert.equal(get().offline, false);
  assert.deepEqual(heard, [false, true]);

  for (const didAnswer of [true, false, false, true, true]) connection.listed(didAnswer);
  assert.deepEqual(heard, [false, true, true], 'once, when the list of chats comes after it did not');
});
