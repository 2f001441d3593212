import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import { recordingLog, silentLog } from '../../shared/log.ts';
import { settle, TestClock } from '../../shared/testClock.ts';
import type { UpdateState } from '../../window-contract/requests/updates.ts';
import { type AppUpdater, createFullUpdates, type UpdaterEvents } from './fullUpdates.ts';

/** Tells everything in the order of the real one, which winds a cancelled download down before it takes another. */
function fakeUpdater() {
  const events = new EventEmitter<UpdaterEvents>();
  const downloads: { end(error?: Error): void }[] = [];
  let isBusy = false;
  const seen = { checks: 0, installs: [] as unknown[] };
  return {
    events,
    downloads,
    seen,
    updater: {
      on: ((name, listener) => events.on(name, listener as never)) as AppUpdater['on'],
      async checkForUpdates() {
        seen.checks++;
        events.emit('checking-for-update');
        events.emit('update-available', { version: '1.2.0' });
      },
      async downloadUpdate() {
        assert.equal(isBusy, false, 'the last download has not ended');
        isBusy = true;
        const { promise, resolve, reject } = Promise.withResolvers<void>();
        downloads.push({ end: error => (error ? reject(error) : resolve()) });
        await promise.finally(() => {
          isBusy = false;
        });
      },
      quitAndInstall: (...how: unknown[]) => void seen.installs.push(how),
    },
  };
}

function wired(isPackaged = true) {
  const fake = fakeUpdater();
  const told: UpdateState[] = [];
  const clock = new TestClock();
  const updates = createFullUpdates({
    isPackaged,
    currentVersion: '1.1.1',
    openUpdater: () => ({ updater: fake.updater, createToken: () => ({ cancel() {} }) }),
    emit: state => void told.push(state),
    log: silentLog,
    clock,
  });
  updates.wireAutoUpdater();
  const phase = () => updates.desktopUpdateState().phase;
  return { ...fake, told, clock, updates, phase };
}

test('a release is found, downloaded and installed', async () => {
  const { clock, updates, events, downloads, seen, phase, told } = wired();
  assert.equal(phase(), 'idle');
  assert.equal(updates.applyUpdateNow(), false);
  await clock.advance(30_000);
  assert.deepEqual([phase(), downloads.length], ['downloading', 1]);
  events.emit('download-progress', { percent: 130, transferred: 5, total: 'many' });
  const { percent, transferred, total } = updates.desktopUpdateState();
  assert.deepEqual([percent, transferred, total], [100, 5, 0]);
  events.emit('update-downloaded', {});
  downloads[0]!.end();
  await settle();
  assert.deepEqual([phase(), updates.desktopUpdateState().version], ['downloaded', '1.2.0']);
  await clock.advance(6 * 60 * 60_000);
  events.emit('update-available', { version: '1.3.0' });
  assert.deepEqual([phase(), seen.checks, downloads.length], ['downloaded', 1, 1]);
  assert.equal(updates.applyUpdateNow(), true);
  assert.deepEqual(seen.installs, [[false, true]]);
  assert.deepEqual(
    [...new Set(told.map(state => state.phase))],
    ['checking', 'available', 'downloading', 'downloaded'],
  );
});

test('a stopped download shows no error, and the next one waits for its end', async () => {
  const { updates, events, downloads, phase } = wired();
  updates.checkForUpdatesNow();
  await settle();
  assert.equal(updates.cancelUpdateDownload().phase, 'cancelled');
  events.emit('error', new Error('cancelled'));
  assert.equal(phase(), 'cancelled');
  assert.equal(updates.retryUpdateDownload().phase, 'downloading');
  events.emit('download-progress', { percent: 70 });
  events.emit('error', new Error('late'));
  await settle();
  assert.deepEqual([downloads.length, phase(), updates.desktopUpdateState().percent], [1, 'downloading', 0]);
  downloads[0]!.end(new Error('cancelled'));
  await settle();
  assert.deepEqual([downloads.length, phase()], [2, 'downloading']);
  events.emit('error', new Error('broken'));
  downloads[1]!.end(new Error('broken'));
  await settle();
  assert.deepEqual([phase(), updates.desktopUpdateState().error], ['error', 'update_download_failed']);
  updates.retryUpdateDownload();
  await settle();
  assert.deepEqual([downloads.length, updates.desktopUpdateState().error], [3, undefined]);
});

test('without an updater it says why', () => {
  const log = recordingLog();
  const open = (isPackaged: boolean, openUpdater: () => null) => {
    const updates = createFullUpdates({ isPackaged, currentVersion: '1.1.1', openUpdater, emit() {}, log });
    updates.wireAutoUpdater();
    return [updates.desktopUpdateState().phase, updates.checkForUpdatesNow().status, updates.applyUpdateNow()];
  };
  assert.deepEqual(
    open(false, () => null),
    ['dev_build', 'dev_build', false],
  );
  const fail = () => {
    throw new Error('missing');
  };
  assert.deepEqual(open(true, fail), ['unavailable', 'unavailable', false]);
  assert.deepEqual(log.lines, ['warn: Signed update runtime unavailable']);
});
