import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recordingLog } from '../../../shared/log.ts';
import { TestClock } from '../../../shared/testClock.ts';
import { createRendererErrorLog, readRendererError } from './rendererErrorLog.ts';

test('a report keeps bounded facts and file names without their folders', () => {
  const cases: [unknown, unknown][] = [
    [
      {
        kind: 'boundary',
        scope: 'chat:message',
        message: "ENOENT: open '/Users/jo doe/My Files/tax 2025.pdf' at app://renderer/assets/index-a1.js:1:20",
        stack: 'TypeError: x\n    at f (app://renderer/assets/index-a1.js:1:20)\n    at C:\\Users\\jo\\x.js:2:3',
        source: 'file:///Applications/a/b.js',
        runId: 'agent_run_1',
        repeat: 3,
        content: 'what the user wrote',
      },
      {
        kind: 'boundary',
        scope: 'chat:message',
        message: "ENOENT: open 'tax 2025.pdf' at index-a1.js:1:20",
        stack: 'TypeError: x\n    at f (index-a1.js:1:20)\n    at x.js:2:3',
        source: 'b.js',
        runId: 'agent_run_1',
        repeat: 3,
      },
    ],
    [
      { kind: 'onerror', message: 'm'.repeat(301), stack: 'l\n'.repeat(25), scope: 'a b', repeat: '3', runId: 5 },
      { kind: 'onerror', message: 'm'.repeat(300), stack: `${'l\n'.repeat(23)}l` },
    ],
    [
      { kind: 'onerror', message: '1/2 and a/b' },
      { kind: 'onerror', message: '1/2 and a/b' },
    ],
    [{ kind: 'console', message: 'm' }, null],
    [{ kind: 'onerror', scope: 'a', componentStack: 'at div' }, null],
    [{ kind: 'onerror', message: '  ' }, null],
    ['message', null],
    [null, null],
  ];
  for (const [sent, kept] of cases) assert.deepEqual(readRendererError(sent), kept, JSON.stringify(sent));
});

test('thirty lines a minute are written, the others are counted', () => {
  const clock = new TestClock();
  const log = recordingLog();
  const errors = createRendererErrorLog(log, clock);
  for (let count = 0; count < 32; count++) errors.report({ kind: 'onerror', message: 'x' });
  assert.equal(log.lines.length, 30);
  clock.set(clock.now() + 60_000);
  errors.console('broken', 'app://renderer/index.js');
  assert.deepEqual(log.lines.slice(30), [
    'warn: Suppressed 2 more renderer errors in the last minute.',
    'error: Renderer error (console): broken',
  ]);
});
