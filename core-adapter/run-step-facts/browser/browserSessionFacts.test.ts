import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  browserSessionBffPath,
  readBrowserSession,
  readBrowserSessionCursorEvent,
  readBrowserSessionFrame,
  readBrowserSessionInputAnswer,
  readBrowserSessionInputBatch,
  readBrowserSessionNoticeEvent,
  readBrowserSessionSources,
  readBrowserSessionTab,
} from './browserSessionFacts.ts';

const hex = 'a'.repeat(32);
const sessionId = `browser_session_${hex}`;
const at = '2026-01-01T00:00:00.000Z';
const tab = {
  tabId: 't1',
  order: 1,
  active: true,
  loading: false,
  canGoBack: false,
  canGoForward: false,
  url: 'https://example.com/',
  title: '',
  security: 'secure',
  blockedCode: null,
  group: null,
  controlledBy: null,
};
const session = {
  type: 'browser_session',
  sessionId,
  plane: 'cloud',
  state: 'active',
  groupKey: null,
  conversationId: 'c1',
  nodeId: null,
  tabs: [tab],
  activeTabId: 't1',
  viewport: { width: 1280, height: 800 },
  cookiePolicy: 'session',
  urlPolicyTier: 'vesk_driven',
  audio: false,
  createdAt: at,
  lastActivityAt: at,
  idleReclaimAt: null,
  closedAt: null,
  closeReason: null,
  limits: { maxFps: 30, idleReclaimSeconds: 86_400, tabsPerSession: 8 },
};

test('a session reads wrapped or bare, with its readable tabs in order', () => {
  const tabs = [{ ...tab, order: 2, tabId: 'c' }, { ...tab, tabId: 'b' }, { ...tab, tabId: 'a' }, { tabId: 'bad' }];
  const got = readBrowserSession({ session: { ...session, tabs, activeTabId: 'bad' } });
  assert.deepEqual(
    got?.tabs.map(one => one.tabId),
    ['a', 'b', 'c'],
  );
  assert.equal(got.activeTabId, null);
  assert.equal(got.tabs[0]?.openedBy, null);
  assert.equal(readBrowserSession(session)?.activeTabId, 't1');
  for (const wrong of [
    { urlPolicyTier: 'user' },
    { audio: true },
    { viewport: { width: 319, height: 800 } },
    { limits: { ...session.limits, maxFps: 31 } },
    { newer: 1 },
  ]) {
    assert.equal(readBrowserSession({ ...session, ...wrong }), null, JSON.stringify(wrong));
  }
  const { group: _, ...ungrouped } = tab;
  assert.equal(readBrowserSessionTab(ungrouped), null);
  assert.equal(readBrowserSessionTab({ ...tab, group: { conversationId: 'c', name: '  ', color: 'blue' } }), null);
});

test('events of the stream read without their type, or not at all', () => {
  const size = { width: 1, height: 1, viewportWidth: 1, viewportHeight: 1 };
  const frame = { type: 'browser.session.frame', sessionId, tabId: 't', seq: 1, format: 'jpeg', ...size, at };
  assert.deepEqual(Object.keys(readBrowserSessionFrame({ ...frame, data: '/9j/AAAA' }) ?? {}).includes('type'), false);
  for (const data of ['UklGRAAA', '/9j/AAA', '/9j/AA A']) {
    assert.equal(readBrowserSessionFrame({ ...frame, data }), null, data);
  }
  const notice = { type: 'browser.session.notice', sessionId, kind: 'download', at };
  const none = { noticeId: null, code: null, fileId: null, fileName: null, bytes: null };
  assert.deepEqual(readBrowserSessionNoticeEvent({ ...notice, tabId: null }), {
    sessionId,
    kind: 'download',
    tabId: null,
    at,
    ...none,
  });
  assert.equal(readBrowserSessionNoticeEvent(notice), null);
  const cursor = {
    type: 'browser.session.cursor',
    sessionId,
    runId: 'r',
    tabRef: { tabId: 't', groupId: null },
    seq: 1,
    kind: 'click',
    to: { x: 1, y: 0 },
    label: 'Book',
    at,
  };
  assert.equal(readBrowserSessionCursorEvent(cursor)?.from, null);
  assert.equal(readBrowserSessionCursorEvent({ ...cursor, label: 'Book ' }), null);
});

test('one bad event refuses the whole batch of input', () => {
  const move = { kind: 'pointer', type: 'move', x: 0, y: 1 };
  const batch = (event: object) => readBrowserSessionInputBatch({ tabId: 't', seq: 1, events: [move, event] });
  assert.deepEqual(batch({ kind: 'text', text: 'é' })?.events, [move, { kind: 'text', text: 'é' }]);
  for (const event of [
    { ...move, clickCount: 4 },
    { ...move, x: 1.01 },
    { kind: 'wheel', x: 0, y: 0, deltaX: 0, deltaY: 10_001 },
    { kind: 'key', type: 'down', key: 'a', code: 'K'.repeat(33) },
    { kind: 'text', text: 'a\0b' },
    { kind: 'drop' },
  ]) {
    assert.equal(batch(event), null, JSON.stringify(event));
  }
  assert.equal(readBrowserSessionInputAnswer({ ok: true, accepted: 65, seq: 1, takeover: false }), null);
});

test('unreadable desktops leave the other sources, and paths take only ids of their form', () => {
  const desktop = { nodeId: `device_node_${hex}`, name: null, connected: true, available: true, reason: 'ok' };
  const cloud = { available: true, reason: 'ok' };
  assert.deepEqual(readBrowserSessionSources({ ok: true, cloud, desktops: [{ ...desktop, name: 1 }, desktop] }), {
    cloud,
    desktops: [desktop],
  });
  const path = browserSessionBffPath('tab', { sessionId, tabId: 'a:b' });
  assert.equal(path, `/api/browser-sessions/${sessionId}/tabs/a%3Ab`);
  assert.throws(() => browserSessionBffPath('tab', { sessionId: '../x', tabId: 't' }), {
    message: 'browser session sessionId is invalid',
  });
  assert.throws(() => browserSessionBffPath('tab', { sessionId, tabId: '..' }), { message: /tabId is invalid/ });
});
