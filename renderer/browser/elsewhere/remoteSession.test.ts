import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BrowserSession } from '../../../core-adapter/run-step-facts/browser/browserSessionFacts.ts';
import type { BrowserElsewhereNews } from '../../../window-contract/requests/browserElsewhere.ts';
import { afterNews, createRemoteInput, remoteSessionOf } from './remoteSession.ts';

const tab = (tabId: string, order: number) => ({ tabId, order }) as BrowserSession['tabs'][number];
const news = (kind: string, event: object, sessionId = 's') =>
  ({ kind, event: { sessionId, ...event } }) as BrowserElsewhereNews;

test('a browser elsewhere shows its tabs in order, the latest picture of each, and its end', () => {
  const session = {
    sessionId: 's',
    tabs: [tab('a', 1)],
    activeTabId: 'a',
    closeReason: null,
  } as unknown as BrowserSession;
  const told = [
    news('frame', { tabId: 'a', seq: 2, data: 'new' }),
    news('frame', { tabId: 'a', seq: 1, data: 'late' }),
    news('tab', { tab: tab('b', 0), activeTabId: 'b', removed: false }),
    news('closed', { reason: 'idle' }, 'another'),
  ];
  const now = told.reduce(afterNews, remoteSessionOf(session));
  assert.deepEqual([now.tabs.map(one => one.tabId), now.activeTabId, now.end], [['b', 'a'], 'b', null]);
  assert.equal(now.frames.get('a')?.data, 'new');
  const closed = [
    news('tab', { tab: tab('a', 1), activeTabId: 'b', removed: true }),
    news('closed', { reason: 'idle' }),
  ];
  const last = closed.reduce(afterNews, now);
  assert.deepEqual([last.tabs.length, last.frames.size, last.end], [1, 0, 'idle']);
});

test('input goes out in order, a batch at a time, with the last of several moves', async () => {
  const sent: unknown[] = [];
  const gates: ((arrived: boolean) => void)[] = [];
  const input = createRemoteInput(batch => {
    sent.push([batch.tabId, batch.seq, batch.events.map(one => ('x' in one ? one.x : one.kind))]);
    return new Promise<boolean>(resolve => gates.push(resolve));
  }, 1);
  const move = (x: number) => ({ kind: 'pointer', type: 'move', x, y: 0 }) as const;
  input('a', move(0.1));
  for (const x of [0.2, 0.3]) input('a', move(x));
  input('a', { kind: 'text', text: 'hi' });
  input('b', move(0.4));
  for (let at = 0; at < 3; at++) {
    gates[at]?.(true);
    await new Promise(resolve => setImmediate(resolve));
  }
  assert.deepEqual(sent, [
    ['a', 1, [0.1]],
    ['a', 2, [0.3, 'text']],
    ['b', 3, [0.4]],
  ]);
  input('b', { kind: 'text', text: 'to' });
  input('b', { kind: 'key', type: 'down', key: 'Enter' });
  gates[3]!(false);
  await new Promise(resolve => setImmediate(resolve));
  assert.equal(sent.length, 4, 'nothing follows what was lost');
});
