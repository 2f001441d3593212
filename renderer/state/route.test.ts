import assert from 'node:assert/strict';
import test from 'node:test';
import { createFakeKeptValues } from '../testing/fakeShelf.ts';
import { createRoute } from './route.ts';

const chat = (conversationId: string | null) => ({ page: 'chat', conversationId });

test('each account comes back to its own place', () => {
  const kept = createFakeKeptValues();
  const route = createRoute(kept);
  route.enter('lena');
  route.openChat('c1');
  route.openSettings('usage');
  const another = createRoute(kept);
  another.enter('bo');
  assert.deepEqual(another.get().route, chat(null));

  const restarted = createRoute(kept);
  restarted.enter('lena');
  assert.deepEqual(restarted.get().route, { page: 'settings', tab: 'usage' });
  restarted.backToChat();
  assert.deepEqual(restarted.get().route, chat('c1'));
});

test('who is at a new chat, or comes back to it, is in what it has become', () => {
  const route = createRoute(createFakeKeptValues());
  route.moveChat(null, 'c1');
  assert.deepEqual(route.get().route, chat('c1'));
  route.openSettings();
  route.moveChat('c1', null);
  route.moveChat(null, 'c2');
  route.moveChat('c1', 'c3');
  assert.deepEqual(route.get().route, { page: 'settings', tab: 'general' });
  route.backToChat();
  assert.deepEqual(route.get().route, chat('c2'));
});

test('a place that an older or newer window kept otherwise is the start', () => {
  const route = createRoute(
    createFakeKeptValues({ 'place.lena': { route: { page: 'kitchen' }, conversationId: null } }),
  );
  route.enter('lena');
  assert.deepEqual(route.get().route, chat(null));
});

test('nobody signed in keeps nothing', () => {
  const kept = createFakeKeptValues();
  const route = createRoute(kept);
  route.openChat('c1');
  route.enter('lena');
  assert.deepEqual(route.get().route, chat(null));
});
