import assert from 'node:assert/strict';
import test from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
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

test('a message that is sent while Core is still being told keeps to the new choice', async () => {
  const answers: (() => void)[] = [];
  const { api, asked } = createFakeApi({
    'permissionAuto:request': () => new Promise(done => answers.push(() => done({ success: true, payload: {} }))),
  });
  const modes = createPermissionModes(api);
  const changes = [modes.set('a', 'ask'), modes.set('a', 'auto'), modes.set('a', 'ask')];
  await turn();
  answers[0]!();
  assert.equal(await changes[0], null);
  // The first choice was the same, and Core is about to hear of the second.
  const leaving = modes.forMessage('a', false);
  for (let turns = 0; answers.length < 4 && turns < 100; turns++) {
    await turn();
    answers.at(-1)?.();
  }
  assert.deepEqual(await leaving, { permissionMode: 'ask' });
  assert.deepEqual(await Promise.all(changes), [null, null, null]);
  const told = asked.map(([, , options]) => (options as { body: { mode: string } }).body.mode);
  assert.deepEqual(told, ['ask', 'auto', 'ask', 'ask'], 'one after the other');
});
