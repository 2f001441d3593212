import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { recordingLog } from '../../shared/log.ts';
import { TestClock } from '../../shared/testClock.ts';
import { armSessionExit, SESSION_EXIT_FILE } from './sessionExit.ts';

const root = mkdtempSync(join(tmpdir(), 'session-exit-'));
after(() => rmSync(root, { recursive: true, force: true }));
const path = join(root, SESSION_EXIT_FILE);

test('a run that never ended is told of at the next start, once', () => {
  const log = recordingLog();
  const clock = new TestClock();
  armSessionExit({ path, log, clock });
  assert.deepEqual(log.lines, []);

  const second = armSessionExit({ path, log, clock });
  const warning = 'warn: The application did not end properly after its start at 2026-01-01T00:00:00.000Z.';
  assert.deepEqual(log.lines, [warning]);
  clock.set(clock.now() + 5000);
  second.complete('user');
  second.complete('watchdog');
  assert.deepEqual(JSON.parse(readFileSync(path, 'utf8')), {
    v: 1,
    pid: process.pid,
    startedAt: '2026-01-01T00:00:00.000Z',
    endedAt: '2026-01-01T00:00:05.000Z',
    reason: 'user',
  });

  armSessionExit({ path, log, clock });
  writeFileSync(path, 'damaged');
  armSessionExit({ path, log, clock });
  assert.deepEqual(log.lines, [warning]);
});

test('a folder that cannot be written does not stop the start', () => {
  const log = recordingLog();
  armSessionExit({ path: join(path, 'no-folder', SESSION_EXIT_FILE), log }).complete('user');
  const line = 'warn: The session marker could not be written.';
  assert.deepEqual(log.lines, [line, line]);
});
