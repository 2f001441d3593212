import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BrowserSession } from '../../../core-adapter/run-step-facts/browser/browserSessionFacts.ts';
import { remoteSessionOf } from './remoteSession.ts';
import { remoteHand, watchedBrowser } from './watched.ts';

test('a page elsewhere says who has it, and can be handed back unless it lies on another computer', () => {
  const handOf = (plane: string, control: object | null) => {
    const tabs = [{ tabId: 't', order: 0, controlledBy: control && { runId: 'r', label: 'Reads', ...control } }];
    const session = { sessionId: 's', plane, tabs, activeTabId: 't', closeReason: null } as unknown as BrowserSession;
    watchedBrowser.set({ now: remoteSessionOf(session), notHandedBack: null });
    const hand = remoteHand();
    return hand && [hand.who, 'handBack' in hand];
  };
  const free = { takenOver: false, waiting: null };
  for (const [plane, control, expected] of [
    ['cloud', null, null],
    ['cloud', free, ['assistant', false]],
    ['cloud', { ...free, takenOver: true }, ['person', true]],
    ['desktop', { ...free, takenOver: true }, ['person', false]],
    ['cloud', { ...free, waiting: 'sign_in' }, ['waits', true]],
    ['cloud', { ...free, waiting: 'something_new' }, ['waits', true]],
    // That is decided in the chat.
    ['cloud', { ...free, waiting: 'confirmation' }, ['waits', false]],
  ] as const) {
    assert.deepEqual(handOf(plane, control), expected, JSON.stringify([plane, control]));
  }
});
