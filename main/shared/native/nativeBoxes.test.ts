import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BrowserWindow } from 'electron';

type MessageBoxOptions = Electron.MessageBoxOptions;

import { recordingLog } from '../../../shared/log.ts';
import { settle } from '../../../shared/testClock.ts';
import { resolveDialogParent } from './dialogParent.ts';
import { createNativeBoxes, MOST_BOXES } from './nativeBoxes.ts';

const throwing = () => {
  throw new Error('gone');
};

function window(facts: Partial<Record<keyof BrowserWindow, unknown>> = {}) {
  const done: string[] = [];
  const base = {
    isDestroyed: () => false,
    isMinimized: () => false,
    isVisible: () => true,
    isEnabled: () => true,
    isModal: () => false,
    getChildWindows: () => [],
    restore: () => void done.push('restore'),
    show: () => void done.push('show'),
    focus: () => void done.push('focus'),
    destroy: () => void done.push('destroy'),
  };
  return { done, ...base, ...facts } as unknown as BrowserWindow & { done: string[] };
}

test('a box is attached only to a window that can show it', () => {
  const modal = (facts = {}) => window({ isModal: () => true, ...facts });
  const cases: [object | null, string][] = [
    [null, 'no_window'],
    [{}, 'not_browser_window'],
    [window({ isDestroyed: () => true }), 'destroyed'],
    [window({ isDestroyed: throwing }), 'destroyed'],
    [window({ isEnabled: () => false }), 'window_disabled'],
    [window({ getChildWindows: () => [modal({ isVisible: throwing })] }), 'modal_child_open'],
    [window({ getChildWindows: () => [window(), modal({ isVisible: () => false })] }), 'window'],
    [window({ getChildWindows: () => [window({ isModal: throwing })] }), 'window'],
    [window({ getChildWindows: throwing, focus: throwing }), 'window'],
  ];
  for (const [candidate, decision] of cases) {
    const found = resolveDialogParent(candidate);
    assert.deepEqual([found.decision, found.parent], [decision, decision === 'window' ? candidate : null]);
  }
  assert.equal(resolveDialogParent(window(), () => false).decision, 'not_browser_window');
  const hidden = window({ isMinimized: () => true, isVisible: () => false });
  assert.equal(resolveDialogParent(hidden, undefined, true).parent, hidden);
  assert.deepEqual(hidden.done, []);
  resolveDialogParent(hidden);
  assert.deepEqual(hidden.done, ['restore', 'show', 'focus']);
});

/** A dialog that stays open until it is answered, or its signal aborts. */
function boxes(standInParent: (() => BrowserWindow) | null = null) {
  const log = recordingLog();
  const shown: { parent: unknown; title: string | undefined; answer(response: number): void }[] = [];
  const show = (first: BrowserWindow | MessageBoxOptions, second?: MessageBoxOptions) => {
    const options = second ?? (first as MessageBoxOptions);
    return new Promise(resolve => {
      const answer = (response: number) => resolve({ response, checkboxChecked: false });
      const cancel = () => answer(options.cancelId ?? 0);
      if (options.signal?.aborted) cancel();
      options.signal?.addEventListener('abort', cancel);
      shown.push({ parent: second ? first : null, title: options.title, answer });
    });
  };
  const dialog = { showMessageBox: show, showOpenDialog: show, showSaveDialog: show } as never;
  const words = { prefersChinese: () => true };
  return { log, shown, native: createNativeBoxes({ dialog, isAppWindow: () => true, standInParent, ...words, log }) };
}

const QUESTION = { message: 'Sure?', buttons: ['Yes', 'No'], cancelId: 1 };

test('the boxes know whether one is open, and end with their signal or all together', async () => {
  const { log, shown, native } = boxes();
  const main = window();
  const first = native.showMessageBox(main, QUESTION);
  assert.deepEqual([native.isOpen(), shown[0]?.parent], [true, main]);
  shown[0]?.answer(0);
  assert.equal((await first).response, 0);
  assert.equal(native.isOpen(), false);

  const aborted = new AbortController();
  const second = native.showMessageBox(window({ isEnabled: () => false }), { ...QUESTION, signal: aborted.signal });
  assert.equal(shown[1]?.parent, null);
  assert.deepEqual(log.lines, ['warn: Native dialog shown app-level (window_disabled).']);
  aborted.abort();
  assert.equal((await second).response, 1);

  const third = native.showMessageBox(null, QUESTION);
  native.close();
  assert.equal((await third).response, 1);
  assert.equal((await native.showMessageBox(null, QUESTION)).response, 1);
  assert.equal(native.isOpen(), false);
});

test('where a box needs a window to be closed again, it gets one for its time', async () => {
  const own = window();
  const { shown, native } = boxes(() => own);
  const answer = native.showMessageBox(null, QUESTION);
  await settle();
  assert.equal(shown[0]?.parent, own);
  native.close();
  await answer;
  assert.deepEqual(own.done, ['destroy']);
});

test('keys that are still arriving never answer a box', async () => {
  const { shown, native } = boxes();
  const typing = Promise.withResolvers<void>();
  native.comeAfter(typing.promise);
  const answer = native.showMessageBox(null, QUESTION);
  await settle();
  assert.deepEqual([native.isOpen(), shown.length], [true, 0]);
  typing.resolve();
  await settle();
  shown[0]?.answer(0);
  assert.equal((await answer).response, 0);
});

test('a box for files speaks the language of the window, and a name of the person stays', () => {
  const { shown, native } = boxes();
  for (const title of ['Save artifact as', 'constructor']) void native.showSaveDialog(null, { title });
  void native.showOpenDialog(window(), { title: 'Choose the folder again' });
  assert.deepEqual(
    shown.map(({ title }) => title),
    ['成果另存为', 'constructor', '重新选择文件夹'],
  );
});

test('a page that asks without end gets a few boxes, and the others count as cancelled', async () => {
  const { shown, native } = boxes();
  for (let count = 0; count < MOST_BOXES; count++) void native.showOpenDialog(null, {});
  assert.equal((await native.showOpenDialog(null, {})).canceled, true);
  assert.equal((await native.showMessageBox(null, QUESTION)).response, QUESTION.cancelId);
  assert.equal(shown.length, MOST_BOXES);
  shown[0]?.answer(0);
  await new Promise(setImmediate);
  void native.showOpenDialog(null, {});
  assert.equal(shown.length, MOST_BOXES + 1);
});
