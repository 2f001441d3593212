import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import type { BrowserWindow } from 'electron';
import { recordingLog } from '../../../shared/log.ts';
import { TestClock } from '../../../shared/testClock.ts';
import type { DesktopOverlayState } from '../../../window-contract/requests/desktopControl.ts';
import { createDesktopControlOverlayController } from './desktopControlOverlayController.ts';
import { desktopOverlayBannerText, desktopOverlayLine } from './desktopControlOverlayWording.ts';
import { desktopControlOverlayDocument } from './overlayDocument.ts';
import type { OverlayCommand } from './overlayMessages.ts';
import type { OverlayDisplay } from './overlayWindows.ts';

const DISPLAYS: OverlayDisplay[] = [0, 1].map(id => ({
  id,
  bounds: { x: id * 1000, y: 0, width: 1000, height: 800 },
  workArea: { x: id * 1000, y: 25, width: 1000, height: 775 },
}));

class FakeWindow extends EventEmitter {
  isShown = false;
  readonly told: OverlayCommand[] = [];
  readonly webContents = Object.assign(new EventEmitter(), {
    setWindowOpenHandler() {},
    send: (_: string, command: OverlayCommand) => void this.told.push(command),
  });
  loadURL = async () => {};
  isVisible = () => this.isShown;
  isDestroyed = () => false;
  showInactive = () => void (this.isShown = true);
  hide = () => void (this.isShown = false);
  destroy() {}
  setBounds() {}
  setIgnoreMouseEvents() {}
  setAlwaysOnTop() {}
  setVisibleOnAllWorkspaces() {}
  setContentProtection() {}
}

async function open(platform = 'darwin') {
  const clock = new TestClock();
  const windows: FakeWindow[] = [];
  const events: string[] = [];
  const states: DesktopOverlayState[] = [];
  const log = recordingLog();
  /** The last press anywhere, whoever made it. */
  const pressed = { mouse: Number.NEGATIVE_INFINITY, keys: Number.NEGATIVE_INFINITY };
  const desk = { cursor: { x: 500, y: 500 }, isOwnFocused: false, isStepActive: false, isStill: false };
  const ago = (at: number) => (Number.isFinite(at) ? clock.now() - at : null);
  const overlay = createDesktopControlOverlayController({
    clock,
    log,
    platform,
    bridgeScript: '',
    isPackaged: false,
    locale: () => 'en',
    createWindow({ x = 0 }) {
      const window = new FakeWindow();
      windows[x / 1000] = window;
      return window as unknown as BrowserWindow;
    },
    displayForIndex: (index = 0) => DISPLAYS[index] ?? null,
    displayForPoint: ({ x }) => DISPLAYS[Math.floor(x / 1000)] ?? null,
    cursorPoint: () => desk.cursor,
    inputActivity: async () => ({ mouseDownAgoMs: ago(pressed.mouse), keyDownAgoMs: ago(pressed.keys) }),
    appFocused: () => desk.isOwnFocused,
    stepActive: () => desk.isStepActive,
    reducedMotion: () => desk.isStill,
    onTakeover: ({ paused, cause }) => events.push(`${paused ? 'paused' : 'resumed'} ${cause}`),
    onState: state => states.push(state),
  });
  const { presenter } = overlay;
  const start = (capability = 'desktop.click', displayIndex?: number) =>
    presenter.stepStarted({ capability, app: 'TextEdit', displayIndex });
  /** An input of the assistant's, as the companion reports it too. */
  async function inject(hand: 'mouse' | 'keys', ms = 0) {
    const delivered = presenter.injecting(hand);
    for (let left = ms; left >= 0; left -= 50) {
      pressed[hand] = clock.now();
      await clock.advance(50);
    }
    delivered();
  }
  const press = (hand: 'mouse' | 'keys') => {
    pressed[hand] = clock.now();
    return clock.advance(150);
  };
  const seen = () => windows.map(({ isShown }) => isShown);
  start();
  await clock.advance(0);
  return { clock, windows, events, states, log, desk, overlay, presenter, start, inject, press, seen };
}

test('on Linux nothing lies over the desktop, where it would take the clicks, and the page tells of the work', async () => {
  const { clock, windows, presenter, overlay, press } = await open('linux');
  await presenter.beforeInput({ x: 100, y: 100, kind: 'click' });
  const { app, action, takenOver } = overlay.state();
  assert.deepEqual([windows.length, app, action, takenOver], [0, 'TextEdit', 'clicking', false]);
  await clock.advance(100);
  await press('mouse');
  assert.equal(overlay.state().takenOver, true);
});

test('the person sees what is done on their desktop, and where', async () => {
  const { clock, windows, presenter, start, seen, overlay, desk } = await open();
  assert.deepEqual(windows[0]?.told, [
    { type: 'banner', text: 'VeskBrell is using TextEdit · clicking', top: 33, pulse: true },
  ]);
  const glide = async (x: number) => {
    const before = clock.now();
    let landed = 0;
    void presenter.beforeInput({ x, y: 100, kind: 'click' }).then(() => (landed = clock.now() - before));
    await clock.advance(400);
    return landed;
  };
  assert.deepEqual([await glide(100), await glide(400)], [0, 200]);
  assert.equal(await glide(1100), 0, 'never across displays');
  assert.deepEqual(seen(), [false, true]);
  assert.deepEqual(windows[1]?.told.at(-1), { type: 'cursor', kind: 'click', x: 100, y: 100, moveMs: 0 });
  presenter.appKnown('Notes\n  evil');
  assert.equal(overlay.state().app, 'Notes evil');
  presenter.stepEnded('done');
  await clock.advance(5999);
  start('desktop.notify');
  assert.equal(overlay.state().capability, 'desktop.click', 'a step without the screen is not shown there');
  await clock.advance(1);
  assert.deepEqual([overlay.state().active, seen()], [false, [false, false]]);
  desk.isStill = true;
  start('desktop.type', 1);
  assert.deepEqual(seen(), [false, true]);
  presenter.stepEnded('revoked');
  assert.deepEqual(seen(), [false, false]);
});

test('the assistant never takes its own input for the person’s hand', async () => {
  const { events, inject, press, start, presenter } = await open();
  await inject('mouse');
  await inject('keys', 5000);
  presenter.stepEnded('done');
  start('desktop.key');
  await inject('keys');
  assert.deepEqual(events, []);
  const delivered = presenter.injecting('keys');
  await press('mouse');
  assert.deepEqual(events, ['paused click'], 'a click takes over while it types');
  delivered();
});

test('a click or a key takes over, until it is handed back', async () => {
  const { clock, events, press, overlay, seen, start, desk, presenter } = await open();
  desk.isOwnFocused = true;
  await press('mouse');
  assert.deepEqual(events, [], 'it was for this application');
  desk.isOwnFocused = false;
  await clock.advance(300);
  clock.after(100, () => (desk.isOwnFocused = true));
  await press('mouse');
  assert.deepEqual(events, [], 'a click brings its window to the front a moment later');
  desk.isOwnFocused = false;
  await clock.advance(300);
  await press('keys');
  assert.deepEqual([events, seen()], [['paused key'], [false]]);
  assert.equal(overlay.takeOver('button'), false);
  presenter.stepEnded('stopped');
  start();
  assert.deepEqual([overlay.state().takenOver, seen()], [true, [false]], 'it stays the person’s');
  assert.deepEqual([overlay.resume(), overlay.resume()], [true, false]);
  assert.deepEqual(events.splice(0), ['paused key', 'resumed resume']);
  await clock.advance(6000);
  assert.equal(overlay.state().active, false);

  start();
  overlay.takeOver('button');
  desk.isStepActive = true;
  await clock.advance(70_000);
  assert.deepEqual(events, ['paused button']);
  desk.isStepActive = false;
  await clock.advance(5000);
  assert.deepEqual(events, ['paused button', 'resumed ended:takeover_idle']);
});

test('a move of the mouse hides the drawing for this step, and pauses nothing', async () => {
  const { clock, desk, seen, events, start, inject } = await open();
  await clock.advance(50);
  await inject('mouse');
  desk.cursor = { x: 900, y: 500 };
  await clock.advance(200);
  assert.deepEqual(seen(), [true], 'the assistant moved it');
  await clock.advance(100);
  for (const x of [904, 908]) {
    desk.cursor = { x, y: 500 };
    await clock.advance(50);
  }
  assert.deepEqual(seen(), [true]);
  desk.cursor = { x: 909, y: 500 };
  await clock.advance(50);
  assert.deepEqual([seen(), events], [[false], []]);
  start();
  assert.deepEqual(seen(), [true]);
});

test('no picture holds what is drawn', async () => {
  const { clock, presenter, seen, overlay } = await open();
  const during: boolean[][] = [];
  const capture = async () => void during.push(seen());
  const both = [presenter.aroundCapture(capture), presenter.aroundCapture(() => capture().then(capture))];
  await clock.advance(50);
  await Promise.all(both);
  assert.deepEqual([during, seen()], [[[false], [false], [false]], [true]]);
  const failing = presenter.aroundCapture(() => Promise.reject(new Error('no screen')));
  failing.catch(() => {});
  overlay.takeOver('button');
  await clock.advance(50);
  await assert.rejects(failing, { message: 'no screen' });
  assert.deepEqual(seen(), [false]);
});

test('others’ words stay on one line, and the document runs by its hashes', () => {
  assert.equal(desktopOverlayLine(`a\u202e\n${'b'.repeat(50)}`, 10), 'a bbbbbbb…');
  assert.equal(desktopOverlayBannerText('zh', { app: '备忘录', action: '点击' }), 'VeskBrell 正在操作 备忘录 · 点击');
  const { html, scriptHash, styleHash } = desktopControlOverlayDocument();
  assert.ok(html.includes(`script-src '${scriptHash}'`) && html.includes(`style-src '${styleHash}'`));
});
