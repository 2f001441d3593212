import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openTestStore } from '../testing/openTestStore.ts';
import { createAccountSession } from './session.ts';

test('what the person decided last stands, whichever answer comes last', t => {
  const { secrets, store } = openTestStore(t);
  const lifetime = { generation: 0 };
  const session = createAccountSession({ secrets, store, lifetime, onForgotten() {} });
  const user = (name: string) => ({ id: name, email: '', name, username: name, tier: 'free', plan: 'free' });

  const first = session.decide();
  const second = session.decide();
  assert.equal(session.begin(second, { token: 'two', user: user('two') }), true);
  assert.equal(session.begin(first, { token: 'one', user: user('one') }), false);
  assert.deepEqual([session.token(), session.user()?.id, lifetime.generation], ['two', 'two', 1]);
  assert.equal(session.updateUser('one', user('one')), false);
  assert.equal(session.updateUser('two', user('deux')), true);

  const late = session.decide();
  const signOut = session.decide();
  assert.equal(signOut.settle(), true);
  secrets.setStoredSecret('desktopDeviceToken', 'device');
  session.forget();
  assert.equal(session.begin(late, { token: 'late', user: null }), false);
  assert.equal(session.updateUser('two', user('two')), false);
  assert.equal(session.holds(''), false);
  assert.deepEqual([session.token(), session.user(), secrets.getStoredSecret('desktopDeviceToken')], ['', null, '']);

  assert.equal(session.begin(session.decide(), { token: 'three', user: null }), true);
  assert.equal(signOut.stands(), false);
});

test('what is kept for an account goes by a key of its own, which says nothing of whom it is', t => {
  const { secrets, store } = openTestStore(t);
  const session = () => createAccountSession({ secrets, store, lifetime: { generation: 0 }, onForgotten() {} });
  const enter = (id: string) => session().begin(session().decide(), { token: `token of ${id}`, user: { id } as never });
  assert.equal(session().accountOwnerKey('browser'), null);
  enter('anna');
  const key = session().accountOwnerKey('browser');
  assert.match(String(key), /^[0-9a-f]{64}$/);
  assert.notEqual(session().accountOwnerKey('folders'), key);
  enter('ben');
  assert.notEqual(session().accountOwnerKey('browser'), key);
  enter('anna');
  assert.equal(session().accountOwnerKey('browser'), key);
  session().forget();
  assert.equal(session().accountOwnerKey('browser'), null);
});
