import assert from 'node:assert/strict';
import test from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { createFakeApi } from '../testing/fakeApi.ts';
import { createPermissionModes, type PermissionMode } from './permissionMode.ts';

test('what is chosen for a new chat goes along with its messages until Core has it, and comes back with the chat', async () => {
  let isReached = false;
  const { api } = createFakeApi({
    'permissionAuto:request': () => (isReached ? { success: true, payload: {} } : { success: false }),
  });
  const modes = createPermissionModes(api);
  modes.chooseForNew('plan');
  const first = modes.forMessage('');
  modes.move('', 'a');
  assert.deepEqual(first('a'), { permissionMode: 'plan' });
  const other = modes.forMessage('');
  modes.move('', 'b');
  assert.deepEqual(other('b'), {}, 'for one chat only');
  isReached = true;
  assert.deepEqual(modes.forMessage('a')('a'), { permissionMode: 'plan' }, 'Core had not taken it');
  for (let turns = 0; turns < 9; turns++) await turn();
  assert.deepEqual(modes.forMessage('a')('a'), {});
  modes.chooseForNew('auto');
  modes.move('a', '');
  assert.equal(modes.newChat.get().mode, 'plan', 'the stricter one where two become one');
});

test('a message goes with what was allowed when it was sent, or with less', async () => {
  const { api } = createFakeApi({ 'permissionAuto:request': () => ({ success: true, payload: {} }) });
  const changes: [then: PermissionMode | null, since: PermissionMode[], goesWith: PermissionMode][] = [
    ['ask', ['auto'], 'ask'],
    ['auto', ['ask'], 'ask'],
    ['ask', ['auto', 'plan'], 'plan'],
    ['auto', ['plan', 'auto'], 'auto'],
    [null, ['auto'], 'ask'],
  ];
  for (const place of ['', 'c']) {
    for (const [then, since, goesWith] of changes) {
      const modes = createPermissionModes(api);
      if (place === '' && then) modes.chooseForNew(then);
      const goes = modes.forMessage(place);
      if (place === '') modes.move('', 'c');
      let from = then;
      for (const mode of since) {
        await modes.set('c', mode, from);
        from = mode;
      }
      assert.deepEqual(goes('c'), { permissionMode: goesWith }, `${place} ${then} ${since}`);
    }
  }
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
  const leaving = modes.forMessage('a')('a');
  for (let turns = 0; answers.length < 4 && turns < 100; turns++) {
    await turn();
    answers.at(-1)?.();
  }
  assert.deepEqual(leaving, { permissionMode: 'ask' });
  assert.deepEqual(await Promise.all(changes), [null, null, null]);
  const told = asked.map(([, , options]) => (options as { body: { mode: string } }).body.mode);
  assert.deepEqual(told, ['ask', 'auto', 'ask', 'ask'], 'one after the other');
});
