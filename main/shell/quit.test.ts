import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { EventEmitter, once } from 'node:events';
import { test } from 'node:test';
import { recordingLog } from '../../shared/log.ts';
import { settle, TestClock } from '../../shared/testClock.ts';
import { createOrderedQuit } from './orderedQuit.ts';
import { installQuitSignalCapture } from './quitSignals.ts';
import { createQuitWatchdog } from './quitWatchdog.ts';

test('each signal quits, and the first one is remembered', () => {
  const log = recordingLog();
  const target = new EventEmitter();
  let quits = 0;
  const app = { quit: () => void quits++ };
  const capture = installQuitSignalCapture({ app, log, process: target as unknown as NodeJS.Process });
  assert.equal(capture.signal(), null);
  target.emit('SIGHUP', 'SIGHUP');
  target.emit('SIGTERM', 'SIGTERM');
  assert.deepEqual([capture.signal(), quits], ['SIGHUP', 2]);
  assert.deepEqual(log.lines, ['info: Received SIGHUP: quitting (host restart).']);
  capture.stop();
  assert.equal(target.emit('SIGINT', 'SIGINT'), false);
});

test('the steps run once and in order, whichever of them fails or hangs', async () => {
  const clock = new TestClock();
  const log = recordingLog();
  const seen: string[] = [];
  const quit = createOrderedQuit({
    clock,
    log,
    watchdog: { begin: () => void seen.push('watchdog') },
    steps: [
      { name: 'hub', run: () => void seen.push('hub') },
      {
        name: 'tray',
        run() {
          throw new Error('gone');
        },
      },
      { name: 'network', run: () => new Promise(() => {}), maxMs: 300 },
      { name: 'log', run: async () => void seen.push('log') },
    ],
    exit: () => void seen.push('exit'),
  });
  assert.equal(quit.isQuitting(), false);
  void quit.begin();
  // Before the first await, so that a system that shuts down finds it done.
  assert.deepEqual(seen, ['watchdog', 'hub']);
  void quit.begin();
  assert.equal(quit.isQuitting(), true);
  await clock.advance(299);
  assert.deepEqual(seen, ['watchdog', 'hub']);
  await clock.advance(1);
  await settle();
  assert.deepEqual(seen, ['watchdog', 'hub', 'log', 'exit']);
  assert.deepEqual(log.lines, ['warn: Quit: tray failed.', 'warn: Quit: network did not end in time.']);
  assert.equal(clock.waiting, 0);
});

test('at the deadline the windows are destroyed and the process exits, even when a window refuses', async () => {
  const clock = new TestClock();
  const seen: string[] = [];
  const watchdog = createQuitWatchdog({
    clock,
    killLater: ms => void seen.push(`kill after ${ms}`),
    destroyWindows() {
      seen.push('destroy');
      throw new Error('refused');
    },
    exit: () => void seen.push('exit'),
  });
  watchdog.begin();
  watchdog.begin();
  await clock.advance(5999);
  assert.deepEqual(seen, ['kill after 6500']);
  await clock.advance(1);
  assert.deepEqual(seen, ['kill after 6500', 'destroy', 'exit']);
});

test('a main thread that hangs is ended from outside', async () => {
  const program = `
    import { createQuitWatchdog } from ${JSON.stringify(new URL('quitWatchdog.ts', import.meta.url).href)};
    createQuitWatchdog({ deadlineMs: 100, destroyWindows() {}, exit() {} }).begin();
    for (;;);
  `;
  const child = spawn(process.execPath, ['--input-type=module', '-e', program], { stdio: 'ignore' });
  const [, signal] = await once(child, 'exit');
  assert.equal(signal, 'SIGKILL');
});

test('a process that ends in time is not held up by its watchdog', async () => {
  const program = `
    import { createQuitWatchdog } from ${JSON.stringify(new URL('quitWatchdog.ts', import.meta.url).href)};
    createQuitWatchdog({ deadlineMs: 60_000, destroyWindows() {}, exit: () => process.exit(1) }).begin();
  `;
  const child = spawn(process.execPath, ['--input-type=module', '-e', program], { stdio: 'ignore' });
  assert.deepEqual(await once(child, 'exit'), [0, null]);
});
