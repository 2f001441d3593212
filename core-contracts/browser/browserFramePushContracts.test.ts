import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  buildBrowserFramePushFrame,
  buildBrowserFramePushTab,
  cdpInputCommand,
  readBrowserFramePushResponse,
} from './browserFramePushContracts.ts';

const sessionId = `browser_session_${'a'.repeat(32)}`;

test('a tab goes to Core cut to what Core takes', () => {
  const tab = (more: object) => buildBrowserFramePushTab({ tabId: 't', ...more });
  const orders = [1_500, -3, 2.9, 'x', Number.NaN].map(order => tab({ order })?.order);
  assert.deepEqual(orders, [1_000, 0, 2, 0, 0]);
  assert.deepEqual(
    ['vesk', 'page', 'agent', undefined].map(openedBy => tab({ openedBy })?.openedBy),
    ['vesk', 'page', 'user', 'user'],
  );
  const group = { conversationId: 'c', name: ' Ferry\n times ', color: 'blue' };
  assert.equal(tab({ group })?.group?.name, 'Ferry times');
  assert.equal(tab({ group: { ...group, name: ' \n ' } })?.group, null);
  assert.equal(tab({ group: { ...group, color: 'grey' } })?.group, null);
  assert.equal(tab({ url: 'file:///etc/passwd' })?.url, null);
  assert.equal(buildBrowserFramePushTab({ tabId: 'no id' }), null);
});

test('only pictures that Core takes are pushed', () => {
  const frame = {
    tabId: 't',
    seq: 1,
    data: '/9j/AAAA',
    width: 2,
    height: 2,
    viewportWidth: 2,
    viewportHeight: 2,
    at: 0,
  };
  assert.equal(buildBrowserFramePushFrame({ ...frame, width: 0.6 })?.width, 1);
  for (const wrong of [{ width: 0.4 }, { data: 'UklGRAAA' }, { data: `/9j/${'A'.repeat(1_400_000)}` }, { seq: 0 }]) {
    assert.equal(buildBrowserFramePushFrame({ ...frame, ...wrong }), null, Object.keys(wrong).join());
  }
});

test('an unreadable delivery is left out alone, an unreadable answer as a whole', () => {
  const answer = { ok: true, accepted: true, viewers: 1, maxFps: 5, presenceSeconds: 5 };
  const event = { kind: 'text', text: 'a' };
  const input = { kind: 'input', sessionId, tabId: 't', seq: 1, events: [event] };
  const deliveries = [
    { kind: 'tab.open', sessionId, url: null },
    { kind: 'tab.open', sessionId },
    { ...input, events: [event, { kind: 'drop' }] },
    { kind: 'navigate', sessionId, tabId: 't', action: 'navigate', url: 'javascript:1' },
    null,
  ];
  const read = readBrowserFramePushResponse({ ...answer, deliveries });
  assert.deepEqual([read?.deliveries, read?.droppedDeliveries], [[deliveries[0]], 4]);
  for (const wrong of [
    { more: 1 },
    { ok: false },
    { viewers: -1 },
    { presenceSeconds: 0 },
    { deliveries: Array(33) },
  ]) {
    assert.equal(readBrowserFramePushResponse({ ...answer, deliveries: [], ...wrong }), null, JSON.stringify(wrong));
  }
});

test('what a viewer does becomes what the engine takes', () => {
  const params = (event: Parameters<typeof cdpInputCommand>[0]) =>
    cdpInputCommand(event, { width: 1_280, height: 800 }).params;
  assert.deepEqual(params({ kind: 'pointer', type: 'move', x: 0.5, y: 1 }), {
    type: 'mouseMoved',
    x: 640,
    y: 800,
    modifiers: 0,
    button: 'none',
    clickCount: 0,
  });
  const key = (key: string, type: 'down' | 'up', modifiers = 0) => {
    const sent = params({ kind: 'key', type, key, modifiers });
    return [sent['type'], sent['windowsVirtualKeyCode'], sent['text']];
  };
  assert.deepEqual(key('a', 'down'), ['keyDown', 65, 'a']);
  assert.deepEqual(key('a', 'down', 2), ['keyDown', 65, undefined]);
  assert.deepEqual(key('Enter', 'down', 2), ['rawKeyDown', 13, '\r']);
  assert.deepEqual(key('Escape', 'up'), ['keyUp', 27, undefined]);
});
