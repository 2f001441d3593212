import assert from 'node:assert/strict';
import { test } from 'node:test';
import { coreIdleHintMs, idleRefreshIntervalMs, windowActivityOf } from './idlePollPolicy.ts';

test('background reads follow what the person sees of the window', () => {
  const window = (of: { destroyed?: boolean; visible?: boolean; minimized?: boolean; focused?: boolean } = {}) => ({
    isDestroyed: () => of.destroyed ?? false,
    isVisible: () => of.visible ?? true,
    isMinimized: () => of.minimized ?? false,
    isFocused: () => of.focused ?? false,
  });
  const broken = {
    ...window(),
    isVisible(): boolean {
      throw new Error('Object has been destroyed');
    },
  };
  const cases = [
    [null, 'hidden', 300_000],
    [window({ destroyed: true }), 'hidden', 300_000],
    [window({ visible: false }), 'hidden', 300_000],
    [window({ minimized: true, focused: true }), 'hidden', 300_000],
    [window(), 'visible', 60_000],
    [window({ focused: true }), 'focused', 30_000],
    [broken, 'focused', 30_000],
  ] as const;
  for (const [asked, activity, interval] of cases) {
    assert.equal(windowActivityOf(asked), activity);
    assert.equal(idleRefreshIntervalMs(activity), interval, activity);
  }
  assert.equal(idleRefreshIntervalMs('constructor'), 30_000);
});

test('of all the waits that Core names, the longest counts', () => {
  const cases: [unknown, string | null | undefined, number | null][] = [
    [{ retryAfterMs: 2000, poll: { nextPollMs: 9000.6 }, error: { backoffMs: -1 } }, '3', 9001],
    [{ poll: { pollAfterMs: 30_000 } }, '45', 45_000],
    [{ backoff: { backoffMs: 600_000 } }, null, 300_000],
    [{}, ' 1.5 ', 1500],
    [{}, 'Wed, 21 Oct 2026 07:28:00 GMT', null],
    [{ retryAfterMs: '5000', pollAfterMs: Number.POSITIVE_INFINITY, poll: [] }, undefined, null],
    [null, undefined, null],
  ];
  for (const [body, header, hint] of cases) assert.equal(coreIdleHintMs(body, header), hint, JSON.stringify(body));
});
