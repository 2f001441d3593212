import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestClock } from '../../shared/testClock.ts';
import { keepWindowBounds, MAIN_WINDOW_DEFAULT_SIZE, openingBounds } from './windowBounds.ts';

test('the window opens where it was, unless no screen shows its title bar any more', () => {
  const screens = [
    { x: 0, y: 25, width: 1440, height: 875 },
    { x: -1920, y: 0, width: 1920, height: 1080 },
  ];
  const last = { x: 100, y: 100, width: 900, height: 700, maximized: true };
  const centred = { width: 900, height: 700, maximized: true };
  const cases: [unknown, unknown][] = [
    [last, last],
    [
      { ...last, x: -1900 },
      { ...last, x: -1900 },
    ],
    [{ ...last, x: 1400 }, centred],
    [{ ...last, y: -300 }, centred],
    [{ ...last, y: 890 }, centred],
    [
      { ...last, width: 0 },
      { ...MAIN_WINDOW_DEFAULT_SIZE, maximized: false },
    ],
    [undefined, { ...MAIN_WINDOW_DEFAULT_SIZE, maximized: false }],
  ];
  for (const [kept, expected] of cases) assert.deepEqual(openingBounds(kept, screens), expected, JSON.stringify(kept));
});

test('the window is never larger than the screen: Send would lie beyond its edge', () => {
  const laptop = [{ x: 0, y: 0, width: 1366, height: 728 }];
  const inMiddle = (width: number, height: number) => ({ width, height, maximized: false });
  const cases: [unknown, unknown][] = [
    [undefined, inMiddle(1280, 728)],
    // As on the large screen of a desk, which is not connected now.
    [{ x: 0, y: 0, width: 1800, height: 1200, maximized: false }, inMiddle(1366, 728)],
    [{ x: 2400, y: 0, width: 1000, height: 1200, maximized: false }, inMiddle(1000, 728)],
  ];
  for (const [kept, expected] of cases) assert.deepEqual(openingBounds(kept, laptop), expected, JSON.stringify(kept));
  // Drawn over two screens, or snapped to one.
  const wide = { x: 0, y: 0, width: 2000, height: 735, maximized: false };
  assert.deepEqual(openingBounds(wide, [...laptop, { x: 1366, y: 0, width: 1366, height: 728 }]), wide);
});

test('a place is saved once after its last change, and at once when the window closes', async () => {
  const clock = new TestClock();
  const saved: unknown[] = [];
  const place = { x: 0, y: 0, width: 900, height: 700 };
  let isDestroyed = false;
  const window = { getNormalBounds: () => place, isMaximized: () => false, isDestroyed: () => isDestroyed };
  const keeper = keepWindowBounds({ window, clock, store: { set: (...entry) => void saved.push(entry) } });
  keeper.changed();
  await clock.advance(499);
  place.x = 5;
  keeper.changed();
  await clock.advance(499);
  assert.deepEqual(saved, []);
  await clock.advance(1);
  assert.deepEqual(saved, [['mainWindowBounds', { x: 5, y: 0, width: 900, height: 700, maximized: false }]]);
  keeper.changed();
  keeper.closing();
  keeper.changed();
  isDestroyed = true;
  await clock.advance(1000);
  assert.equal(saved.length, 2);
});
