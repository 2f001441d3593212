import assert from 'node:assert/strict';
import test from 'node:test';
import { createFakeApi } from '../testing/fakeApi.ts';
import { createPermissionModes } from './permissionMode.ts';

test('what is chosen for a new chat goes along with its messages until Core has it, and comes back with the chat', async () => {
  let isReached = false;
  const { api } = createFakeApi({
    'permissionAuto:request': () => (isReached ? { success: true, payload: {} } : { success: false }),
  });
  const modes = createPermissionModes(api);
  modes.newChat.set({ mode: 'plan' });
  assert.deepEqual(await modes.forMessage('a', true), { permissionMode: 'plan' });
  assert.deepEqual(await modes.forMessage('b', true), {}, 'for one chat only');
  isReached = true;
  assert.deepEqual(await modes.forMessage('a', false), { permissionMode: 'plan' }, 'Core had not taken it');
  assert.deepEqual(await modes.forMessage('a', false), {});
  modes.takenBack('a');
  assert.deepEqual(modes.newChat.get(), { mode: 'plan' });
});
