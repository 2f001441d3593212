import assert from 'node:assert/strict';
import test from 'node:test';
import { settle } from '../../shared/testClock.ts';
import { createFakeApi, type FakeAnswers } from '../testing/fakeApi.ts';
import { madeUpSignIn, madeUpState } from '../testing/madeUp.ts';
import { createSession, type Session } from './session.ts';

const lena = madeUpSignIn('Lena Hofer');
const nothing = { user: null, productContext: null, productContextFacts: lena.productContextFacts };

async function started(answers: FakeAnswers = {}, endedBefore: Session['ended'] = null) {
  const fake = createFakeApi({
    'app:getState': () => madeUpState(true),
    'auth:getUser': () => ({ ...lena, token: '' }),
    ...answers,
  });
  /** What each page that takes the place of this one has to tell. */
  const next: Session['ended'][] = [];
  const goesOn: (string | null)[] = [];
  const session = createSession({
    api: fake.api,
    ended: endedBefore,
    beginAnew(ended, account) {
      next.push(ended);
      goesOn.push(account);
    },
  });
  session.start();
  await settle();
  return { fake, session, next, goesOn };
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

test('only another person or another place of work gets a page of its own', async () => {
  const { fake, session, next } = await started({
    'auth:getUser': () => ({ ...lena, productContext: null, token: '' }),
  });
  fake.emit('auth:updated', lena);
  const state = session.get();
  fake.emit('auth:updated', structuredClone(lena));
  assert.equal(session.get(), state, 'a repeat changes nothing');
  fake.emit('auth:updated', { user: { ...lena.user!, name: 'Lena H.' } });
  assert.equal(session.get().productContext?.contextId, 'context_lena-hofer');
  assert.equal(next.length, 0);

  const place = lena.productContext!;
  const others = [
    { ...lena, productContext: { ...place, sessionGeneration: 2 } },
    { ...lena, productContext: { ...place, organizationId: 'o' } },
    { ...lena, productContext: { ...place, workspaceId: 'w' } },
    { ...lena, productContext: { ...place, contextId: 'context_c' } },
    madeUpSignIn('Bo Lin'),
    nothing,
  ];
  for (const other of others) {
    const page = await started();
    page.fake.emit('auth:updated', other);
    assert.equal(page.session.get().phase, 'starting', 'nothing of the person is in sight');
    page.fake.emit('auth:updated', madeUpSignIn('Ada'));
    assert.deepEqual(
      [page.next, page.session.get().phase],
      [[null], 'starting'],
      'who comes then is for the next page',
    );
  }
});

test('whatever waits for the person is told of them once, however early or late it asks', async () => {
  const { fake, session } = await started({ 'app:getState': () => madeUpState(false) });
  const told: string[] = [];
  session.onSignedIn(account => told.push(`early ${account}`));
  await settle();
  assert.equal(told.length, 0);
  fake.emit('auth:updated', lena);
  session.onSignedIn(account => told.push(`late ${account}`));
  assert.equal(told.length, 1, 'a module that asks runs to its end first');
  fake.emit('auth:updated', { user: { ...lena.user!, name: 'Lena H.' } });
  await settle();
  assert.deepEqual(told, [`early ${lena.user!.id}`, `late ${lena.user!.id}`]);

  const unnamed = new Set<string>();
  for (const { productContext } of [lena, madeUpSignIn('Bo Lin')]) {
    const page = await started({ 'app:getState': () => madeUpState(false) });
    page.session.onSignedIn(account => unnamed.add(account));
    page.fake.emit('auth:updated', { user: null, productContext });
  }
  assert.equal(unnamed.size, 2, 'drafts of one would be there for the other');
});

test('what lies in the page alone goes along for whoever is expected back, and for nobody else', async () => {
  const ended = { code: 'auth_token_expired', reason: 'expired' } as const;
  const cases = [
    [{ ...lena, productContext: { ...lena.productContext!, sessionGeneration: 2 } }, true],
    [{ ...nothing, sessionInvalid: ended }, true],
    [nothing, false],
    [madeUpSignIn('Bo Lin'), false],
  ] as const;
  for (const [told, isBack] of cases) {
    const { fake, goesOn } = await started();
    fake.emit('auth:updated', told);
    assert.deepEqual(goesOn, [isBack ? String(lena.user!.id) : null]);
  }
});

test('the end of a session says why, until somebody is signed in again', async () => {
  const { fake, next } = await started();
  const ended = { code: 'auth_token_revoked', reason: 'signed_out_elsewhere', byDeviceModel: 'MacBook Pro' } as const;
  fake.emit('auth:updated', { ...nothing, sessionInvalid: ended });
  assert.deepEqual(next, [ended]);

  const page = await started({ 'app:getState': () => madeUpState(false) }, ended);
  page.fake.emit('auth:updated', { user: null, error: 'access_denied', provider: 'google' });
  page.fake.emit('auth:updated', { user: null, error: 'access_denied', provider: 'google' });
  assert.equal(page.session.get().ended?.reason, 'signed_out_elsewhere');
  assert.deepEqual(page.session.get().failure, { error: 'access_denied', count: 2 });

  page.fake.emit('auth:updated', lena);
  assert.deepEqual([page.session.get().ended, page.session.get().failure], [null, null]);
});

test('a sign-in in the browser that fails leaves the session that is there', async () => {
  const { fake, session, next } = await started();
  fake.emit('auth:updated', { user: lena.user, error: 'access_denied', provider: 'google' });
  assert.deepEqual([session.get().phase, next], ['signedIn', []]);
});

test('a sign-out ends the page once, also where nobody has heard of it', async () => {
  for (const isHeard of [true, false]) {
    const { fake, session, next } = await started({
      'auth:logout': () => {
        if (isHeard) fake.emit('auth:updated', nothing);
        return { success: true };
      },
    });
    await session.signOut();
    assert.deepEqual([session.get().phase, next], ['starting', [null]]);
  }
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
