import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import { settle } from '../../shared/testClock.ts';
import { PARAMS_WINDOW_CLOSE_URL } from './nativeReviewDialog.ts';
import { createParamsWindowOpener } from './paramsWindow.ts';

/** A window that loads when the test says so. */
class FakeWindow extends EventEmitter {
  readonly webContents = Object.assign(new EventEmitter(), { setWindowOpenHandler() {} });
  readonly loading = Promise.withResolvers<void>();
  address = '';
  isGone = false;
  isDestroyed = () => this.isGone;
  loadURL(address: string) {
    this.address = address;
    return this.loading.promise;
  }
  close() {
    this.emit('close');
    this.destroy();
  }
  destroy() {
    this.isGone = true;
    this.emit('closed');
  }
  /** Whether the page was kept from what it began. */
  happens(name: string, facts: object): boolean {
    let prevented = false;
    const event = { preventDefault: () => (prevented = true), ...facts };
    this.webContents.emit(name, event, facts);
    return prevented;
  }
}

function opened() {
  const window = new FakeWindow();
  const end = new AbortController();
  const made: Electron.BrowserWindowConstructorOptions[] = [];
  const open = createParamsWindowOpener({
    createWindow(options) {
      made.push(options);
      return window as never;
    },
    getParent: () => null,
  });
  const document = { title: 'Parameters', html: '<p>全部</p>' };
  return { window, end, made, answer: open(document, { signal: end.signal }) };
}

const closings: [string, (of: ReturnType<typeof opened>) => void][] = [
  ['its close button', ({ window }) => window.close()],
  ['Escape', ({ window }) => assert.ok(window.happens('before-input-event', { type: 'keyDown', key: 'Escape' }))],
  ['its link', ({ window }) => assert.ok(window.happens('will-navigate', { url: PARAMS_WINDOW_CLOSE_URL }))],
  ['the end of the question', ({ end }) => end.abort()],
];
for (const [name, close] of closings) {
  test(`the parameters were seen, once the window is closed by ${name}`, async () => {
    const of = opened();
    of.window.loading.resolve();
    assert.ok(of.window.happens('will-navigate', { url: 'https://elsewhere.test/' }));
    assert.equal(of.window.happens('before-input-event', { type: 'keyDown', key: 'a' }), false);
    await settle();
    assert.equal(of.window.isGone, false);
    close(of);
    assert.equal(await of.answer, true);
  });
}

test('a document that never came was not seen', async () => {
  const closed = opened();
  closed.window.close();
  closed.window.loading.reject(new Error('aborted'));
  assert.equal(await closed.answer, false);

  const failed = opened();
  failed.window.loading.reject(new Error('too long'));
  await assert.rejects(failed.answer, /too long/);
  assert.equal(failed.window.isGone, true);
});

test('the window runs no scripts and shares no storage', async () => {
  const { window, made } = opened();
  const { modal, webPreferences } = made[0] ?? {};
  assert.deepEqual(
    [modal, webPreferences?.javascript, webPreferences?.sandbox, webPreferences?.partition],
    [false, false, true, 'approval-review-readonly'],
  );
  const [, html = ''] = window.address.split('base64,');
  assert.equal(Buffer.from(html, 'base64').toString(), '<p>全部</p>');
});
