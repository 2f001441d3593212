import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import type { WebContentsView } from 'electron';
import { TestClock } from '../../../shared/testClock.ts';
import { createPlacedViews, placementOf } from './placedViews.ts';
import { fittedBounds, type HostWindow, ViewHeight, viewHostOf } from './viewHost.ts';

/** A window whose views keep the order that the platform gives them. */
function fakeWindow() {
  const children: unknown[] = [];
  const removeChildView = (view: unknown) => {
    if (children.includes(view)) children.splice(children.indexOf(view), 1);
  };
  const window = Object.assign(new EventEmitter(), {
    children,
    isFocused: () => true,
    webContents: Object.assign(new EventEmitter(), { focus() {}, isDestroyed: () => false }),
    contentView: {
      removeChildView,
      addChildView(view: unknown) {
        removeChildView(view);
        children.push(view);
      },
    },
    isDestroyed: () => false,
    getContentBounds: () => ({ x: 0, y: 0, width: 800, height: 600 }),
  });
  return window as typeof window & HostWindow;
}

function fakeView(name: string) {
  const page = Object.assign(new EventEmitter(), {
    closed: 0,
    isDestroyed: () => page.closed > 0,
    close: () => void page.closed++,
    isSlow: false,
    focus() {},
    capturePage: () =>
      page.isSlow ? new Promise(() => {}) : Promise.resolve({ isEmpty: () => false, toJPEG: () => Buffer.from(name) }),
  });
  const bounds: unknown[] = [];
  const view = {
    name,
    webContents: page,
    bounds,
    isVisible: true,
    setBounds: (it: unknown) => void bounds.push(it),
    setVisible: (isVisible: boolean) => void (view.isVisible = isVisible),
  };
  return view as typeof view & WebContentsView;
}

test('a window has one host, which keeps overlays above and lets no view be in two windows', () => {
  const [first, second] = [fakeWindow(), fakeWindow()];
  assert.equal(viewHostOf(null), null);
  const host = viewHostOf(first);
  assert.equal(viewHostOf(first), host);
  const [overlay, tab, other] = [fakeView('overlay'), fakeView('tab'), fakeView('other')];
  host.addBrowserView(overlay, ViewHeight.overlay);
  for (const view of [tab, other, tab]) host.addBrowserView(view);
  assert.deepEqual(first.children, [tab, other, overlay]);

  viewHostOf(second).addBrowserView(tab);
  assert.deepEqual([first.children, second.children], [[other, overlay], [tab]]);
  other.webContents.emit('destroyed');
  assert.deepEqual(first.children, [overlay]);
  first.emit('closed');
  assert.deepEqual(
    [overlay.webContents, tab.webContents, other.webContents].map(page => page.isDestroyed()),
    [true, false, false],
  );
});

test('a place is cut to the window, and nothing is placed outside of it', () => {
  const content = { width: 800, height: 600 };
  const cases: [unknown, ReturnType<typeof fittedBounds>][] = [
    [
      { x: -10, y: 5, width: 100, height: 50 },
      { x: 0, y: 5, width: 100, height: 50 },
    ],
    [
      { x: 790, y: 0, width: 100, height: 50 },
      { x: 790, y: 0, width: 10, height: 50 },
    ],
    [{ x: 800, y: 0, width: 100, height: 50 }, null],
    [
      { x: 0.5, y: 0.4, width: '120', height: 50 },
      { x: 1, y: 0, width: 120, height: 50 },
    ],
    [{ x: 0, y: 0, width: 0.4, height: 50 }, null],
    [{ x: 0, y: 0, width: 10 }, null],
    [{ x: Number.NaN, y: 0, width: 10, height: 10 }, null],
    [null, null],
  ];
  for (const [input, expected] of cases)
    assert.deepEqual(fittedBounds(input, content), expected, JSON.stringify(input));
  assert.equal(fittedBounds({ x: 0, y: 0, width: 99_999, height: 1 }, null)?.width, 16_384);
});

test('a view is out of sight while a dialog lies over it, and the page gets its picture', async () => {
  const window = fakeWindow();
  const view = fakeView('tab');
  const views = createPlacedViews({
    enter: () => false,
    leave: () => false,
    callBack: () => {},
    showsSecret: async () => false,
  });
  const clock = new TestClock();
  const takeBack = views.offer('tab-1', placementOf({ view, host: () => viewHostOf(window), clock }));
  const bounds = { x: 1, y: 2, width: 30, height: 40 };
  const place = (more = {}) =>
    views.handlers['view:place'](null, 'tab-1', { bounds, isShown: true, isObscured: false, ...more });

  assert.deepEqual(await place(), { success: true });
  assert.deepEqual(await place({ isObscured: true }), {
    success: true,
    snapshot: `data:image/jpeg;base64,${Buffer.from('tab').toString('base64')}`,
  });
  // In no window nobody could take its picture.
  assert.deepEqual([window.children, view.isVisible], [[view], false]);
  await place();
  view.webContents.isSlow = true;
  const late = place({ isObscured: true });
  // The dialog went again before its picture came.
  await place();
  await clock.advance(1000);
  await late;
  assert.deepEqual([view.isVisible, view.bounds], [true, [bounds]]);
  assert.deepEqual(await place({ isShown: false }), { success: true });
  assert.deepEqual([window.children, view.isVisible], [[view], false]);
  assert.deepEqual(await place({ bounds: { ...bounds, x: 900 } }), { success: false });
  takeBack();
  assert.deepEqual(await place(), { success: false });
});
