import assert from 'node:assert/strict';
import test from 'node:test';
import { settle } from '../../shared/testClock.ts';
import { createFakeApi, type FakeAnswers } from '../testing/fakeApi.ts';
import { madeUpSignIn, madeUpState } from '../testing/madeUp.ts';
import { createSession } from './session.ts';

const lena = madeUpSignIn('Lena Hofer');
const nothing = { user: null, productContext: null, productContextFacts: lena.productContextFacts };

async function started(answers: FakeAnswers = {}) {
  const fake = createFakeApi({
    'app:getState': () => madeUpState(true),
    'auth:getUser': () => ({ ...lena, token: '' }),
    ...answers,
  });
  const session = createSession(fake.api);
  const identities: number[] = [];
  session.onIdentity(({ identity }) => identities.push(identity));
  session.start();
  await settle();
  return { fake, session, identities };
}

test('a start finds who is signed in, and who was here last when nobody is', async () => {
  const { session } = await started();
  assert.equal(session.get().phase, 'signedIn');
  assert.equal(session.get().user?.name, 'Lena Hofer');

  const { session: left } = await started({ 'app:getState': () => madeUpState(false) });
  assert.equal(left.get().phase, 'signedOut');
  assert.equal(left.get().user?.email, 'lena@example.com');
});

test('what was heard while the start asked is newer than its answer', async () => {
  let answer = (_: ReturnType<typeof madeUpState>) => {};
  const { fake, session } = await started({ 'app:getState': () => new Promise(resolve => (answer = resolve)) });
  fake.emit('auth:updated', nothing);
  answer(madeUpState(true));
  await settle();
  assert.equal(session.get().phase, 'signedOut');
});

test('only another person or another place of work is a new identity', async () => {
  const { fake, session, identities } = await started({
    'auth:getUser': () => ({ ...lena, productContext: null, token: '' }),
  });
  assert.equal(identities.length, 1);
  fake.emit('auth:updated', lena);
  const state = session.get();
  fake.emit('auth:updated', structuredClone(lena));
  assert.equal(session.get(), state, 'a repeat changes nothing');
  fake.emit('auth:updated', { user: { ...lena.user!, name: 'Lena H.' } });
  assert.equal(session.get().productContext?.contextId, 'context_lena-hofer');
  assert.equal(identities.length, 1);

  const places = [{ sessionGeneration: 2 }, { organizationId: 'o' }, { workspaceId: 'w' }, { contextId: 'context_c' }];
  for (const place of places) {
    fake.emit('auth:updated', { ...lena, productContext: { ...lena.productContext!, ...place } });
  }
  assert.equal(identities.length, 5);
  fake.emit('auth:updated', { user: madeUpSignIn('Bo Lin').user });
  assert.equal(identities.length, 6);
  assert.equal(session.get().productContext, null, "nothing of the other person's is kept");
  fake.emit('auth:updated', nothing);
  assert.equal(identities.length, 7);
});

test('the end of a session says why, until somebody is signed in again', async () => {
  const { fake, session } = await started();
  const ended = { code: 'auth_token_revoked', reason: 'signed_out_elsewhere', byDeviceModel: 'MacBook Pro' } as const;
  fake.emit('auth:updated', { ...nothing, sessionInvalid: ended });
  assert.deepEqual(session.get().ended, ended);

  fake.emit('auth:updated', { user: null, error: 'access_denied', provider: 'google' });
  fake.emit('auth:updated', { user: null, error: 'access_denied', provider: 'google' });
  assert.equal(session.get().ended?.reason, 'signed_out_elsewhere');
  assert.deepEqual(session.get().failure, { error: 'access_denied', count: 2 });

  fake.emit('auth:updated', lena);
  assert.deepEqual([session.get().ended, session.get().failure], [null, null]);
});

test('a sign-in in the browser that fails leaves the session that is there', async () => {
  const { fake, session, identities } = await started();
  fake.emit('auth:updated', { user: lena.user, error: 'access_denied', provider: 'google' });
  assert.equal(session.get().phase, 'signedIn');
  assert.equal(identities.length, 1);
});

test('a sign-out that ends after the next sign-in does not end that one', async () => {
  let finish = () => {};
  const { fake, session } = await started({
    'auth:logout': () => new Promise(resolve => (finish = () => resolve({ success: true }))),
  });
  const out = session.signOut();
  await settle();
  fake.emit('auth:updated', nothing);
  fake.emit('auth:updated', madeUpSignIn('Bo Lin'));
  finish();
  await out;
  assert.equal(session.get().user?.name, 'Bo Lin');
});

test('a refused password leaves everything as it was, an accepted one signs in', async () => {
  const refusal = { success: false, code: 'auth_credentials_invalid', status: 401 };
  const { fake, session } = await started({
    'app:getState': () => madeUpState(false),
    'auth:login': () => refusal,
  });
  assert.deepEqual(await session.signIn('lena', 'x'), refusal);
  assert.equal(session.get().phase, 'signedOut');
  fake.answers['auth:login'] = () => ({ success: true, user: lena.user! });
  await session.signIn('lena', 'y');
  assert.equal(session.get().phase, 'signedIn');
});

test('who registers is in, also when the answer was lost after the account was made', async () => {
  const { session } = await started({
    'app:getState': () => madeUpState(false),
    'auth:register': () => ({ success: false, status: 503, error: 'HTTP 503', unclear: true }),
    'auth:login': (email, password) =>
      password === 'a long one' ? { success: true, user: { ...lena.user!, email } } : { success: false, status: 500 },
  });
  const made = await session.register({ email: 'lena@example.com', password: 'a long one' });
  assert.equal(made.success, true);
  assert.equal(session.get().phase, 'signedIn');
});
