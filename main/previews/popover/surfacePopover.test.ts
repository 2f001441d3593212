import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import type { BrowserWindow } from 'electron';
import { recordingLog } from '../../../shared/log.ts';
import { parseSurfacePopoverShowInput } from '../../../window-contract/requests/views/surfacePopover.ts';
import { parseSurfacePopoverPageEvent } from './popoverInput.ts';
import { DesktopSurfacePopoverController } from './surfacePopover.ts';

const rect = { x: 10, y: 20, width: 30, height: 40 };
const request = (ownerId: string, mode = 'input') => ({
  ownerId,
  anchor: rect,
  container: { x: 100, y: 50, width: 1000, height: 600 },
  content: { mode },
});

test('what the window asks and what the page reports is read with care', () => {
  const reads = (change: object) => parseSurfacePopoverShowInput({ ...request('a'), ...change }) !== undefined;
  const cases: [object, boolean][] = [
    [{}, true],
    [{ anchor: { ...rect, x: -16_384 } }, true],
    [{ anchor: { ...rect, x: -16_385 } }, false],
    [{ anchor: { ...rect, width: -1 } }, false],
    [{ container: { ...rect, height: 0 } }, false],
    [{ ownerId: 'a'.repeat(65) }, false],
    [{ ownerId: 'a.b' }, false],
    [{ content: { mode: 'other' } }, false],
  ];
  for (const [change, read] of cases) assert.equal(reads(change), read, JSON.stringify(change));
  const content = { mode: 'failed', summary: 'x'.repeat(300), valueNonce: 1.5, submitDisabled: 1, labels: { stop: 5 } };
  const read = parseSurfacePopoverShowInput({ ...request('a'), content })!.content;
  assert.deepEqual([read.summary.length, read.valueNonce, read.submitDisabled, read.labels.stop], [200, 0, false, '']);
  assert.deepEqual(parseSurfacePopoverPageEvent({ type: 'submit', text: 5, more: 1 }), { type: 'submit', text: '' });
  assert.equal(parseSurfacePopoverPageEvent({ type: 'hidden' }), null);
});

function setUp() {
  const fakeWindow = () => {
    const page = Object.assign(new EventEmitter(), {
      sent: [] as unknown[],
      setWindowOpenHandler() {},
      isDestroyed: () => false,
    });
    const state = { isVisible: false, isFocused: false, bounds: {} as object, loaded: Promise.withResolvers<void>() };
    return Object.assign(new EventEmitter(), {
      state,
      webContents: Object.assign(page, { send: (...sent: unknown[]) => void page.sent.push(sent[0]) }),
      isDestroyed: () => false,
      isMinimized: () => false,
      isVisible: () => state.isVisible,
      show: () => void (state.isVisible = true),
      showInactive: () => void (state.isVisible = true),
      hide: () => void (state.isVisible = false),
      isFocused: () => state.isFocused,
      focus: () => void (state.isFocused = true),
      destroy() {},
      getContentBounds: () => ({ x: 1000, y: 2000, width: 1200, height: 800 }),
      setBounds: (bounds: object) => void (state.bounds = bounds),
      loadURL: () => state.loaded.promise,
    });
  };
  const [main, own] = [fakeWindow(), fakeWindow()];
  const told: string[] = [];
  const popover = new DesktopSurfacePopoverController({
    parentWindow: () => main as unknown as BrowserWindow,
    createWindow: () => own as unknown as BrowserWindow,
    bridgeScript: '',
    leave: () => void (own.state.isFocused = false),
    emit: event => void told.push([event.ownerId, event.type, 'text' in event && event.text].filter(Boolean).join(' ')),
    isPackaged: true,
    log: recordingLog(),
  });
  return { main, own, told, popover };
}

test('the field goes with the window, and tells only whom it belongs to', async () => {
  const { main, own, told, popover } = setUp();
  const { webContents: window } = main;
  const { webContents: page, state } = own;
  assert.equal(
    await popover.show(page, parseSurfacePopoverShowInput(request('a'))!),
    false,
    'only the window opens it',
  );
  const first = popover.show(window, parseSurfacePopoverShowInput(request('a'))!);
  const second = popover.show(window, parseSurfacePopoverShowInput(request('b', 'status'))!);
  state.loaded.resolve();
  assert.deepEqual(await Promise.all([first, second]), [true, true]);
  assert.deepEqual([told, page.sent], [['a hidden'], ['surfacePopover:content']]);
  assert.deepEqual(state.bounds, { x: 1110, y: 2118, width: 260, height: 40 });

  await popover.show(window, parseSurfacePopoverShowInput(request('b'))!);
  popover.handleResize(page, { height: 2_001 });
  popover.handleResize(page, { height: 200.4 });
  assert.deepEqual(state.bounds, { x: 1110, y: 2118, width: 420, height: 200 });
  assert.equal(popover.handlePageEvent(window, { type: 'submit', text: 'x' }), false);
  assert.equal(popover.handlePageEvent(page, { type: 'submit', text: 'x' }), true);
  assert.equal(popover.hide(window, 'a'), false);
  main.emit('minimize');
  assert.deepEqual([told.slice(1), state.isVisible], [['b submit x', 'b hidden'], false]);
  assert.equal(popover.handlePageEvent(page, { type: 'cancel' }), false, 'nothing is shown');
  assert.equal(main.listenerCount('move'), 0);

  await popover.show(window, parseSurfacePopoverShowInput(request('b'))!);
  window.emit('did-start-navigation', { isMainFrame: true, isSameDocument: false });
  assert.equal(state.isVisible, false, 'a page that begins anew has not asked for it');
});

test('who is to write in the field gets its keys also when it is told anew where it lies while its page loads', async () => {
  const { main, own, popover } = setUp();
  const show = (focus: boolean) =>
    popover.show(main.webContents, parseSurfacePopoverShowInput({ ...request('a'), focus })!);
  const shown = [show(true), show(false)];
  own.state.loaded.resolve();
  await Promise.all(shown);
  await show(false);
  const [content, focus] = ['surfacePopover:content', 'surfacePopover:focus'];
  assert.deepEqual(own.webContents.sent, [content, focus, content], 'once');
  assert.equal(own.state.isFocused, true);
  await popover.show(main.webContents, parseSurfacePopoverShowInput(request('a', 'status'))!);
  assert.equal(own.state.isFocused, false, 'nothing is written there any more');
  await show(true);
  assert.equal(own.state.isFocused, true);
  popover.handlePageEvent(own.webContents, { type: 'cancel' });
  assert.equal(own.state.isFocused, false, 'they go on in the chat');
});
