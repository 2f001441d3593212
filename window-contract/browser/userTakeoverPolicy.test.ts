import assert from 'node:assert/strict';
import { test } from 'node:test';
import { browserInputIntent, type DesktopInputReading, desktopTakeoverCause } from './userTakeoverPolicy.ts';

test('only a press, the wheel, a touch or a key takes a page over', () => {
  const intents = [
    'mouseDown',
    'mouseWheel',
    'touchStart',
    'char',
    'mouseMove',
    'mouseLeave',
    'mouseUp',
    'constructor',
  ];
  assert.deepEqual(intents.map(browserInputIntent), [
    ...['takeover', 'takeover', 'takeover', 'takeover', 'hover', 'leave', 'none', 'none'],
  ]);
});

test('a press on the desktop counts when it is new, the person’s own, and not for this application', () => {
  const reading: DesktopInputReading = {
    activity: { mouseDownAgoMs: null, keyDownAgoMs: 10 },
    readAt: 1_000,
    since: 900,
    echoUntil: 950,
    injecting: false,
    appFocused: false,
  };
  const cases: [more: Partial<DesktopInputReading>, cause: 'click' | 'key' | null][] = [
    [{}, 'key'],
    [{ activity: { mouseDownAgoMs: 10, keyDownAgoMs: null } }, 'click'],
    [{ activity: null }, null],
    [{ activity: { mouseDownAgoMs: null, keyDownAgoMs: null } }, null],
    [{ since: 990 }, null],
    [{ echoUntil: 995 }, null],
    [{ injecting: true }, null],
    [{ appFocused: true }, null],
  ];
  for (const [more, cause] of cases) {
    assert.equal(desktopTakeoverCause({ ...reading, ...more }), cause, JSON.stringify(more));
  }
});
