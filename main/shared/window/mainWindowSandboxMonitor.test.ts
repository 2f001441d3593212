import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recordingLog } from '../../../shared/log.ts';
import { TestClock } from '../../../shared/testClock.ts';
import type { ProcessFacts } from '../platform/processMetrics.ts';
import { MainWindowSandboxMonitor } from './mainWindowSandboxMonitor.ts';

const GOOD = { sandboxed: true, contextIsolated: true, processType: 'renderer', webdriver: false };

function watched({
  platform = 'darwin' as NodeJS.Platform,
  processes = [{ pid: 7, sandboxed: true }] as ProcessFacts[],
}) {
  const clock = new TestClock();
  const log = recordingLog();
  const page = { pid: 7 };
  const now = { processes };
  const seen: string[] = [];
  const monitor = new MainWindowSandboxMonitor<{ pid: number }>({
    page: () => page,
    osProcessId: it => it.pid,
    processMetrics: () => now.processes,
    platform,
    onVerified: () => void seen.push('verified'),
    onFailed: failure => void seen.push(failure),
    log,
    clock,
  });
  return { clock, log, page, now, seen, monitor };
}

test('each document is verified by its report and by its process', async () => {
  const { clock, log, page, seen, monitor } = watched({});
  const stranger = { pid: 7 };
  assert.ok(monitor.pending());
  monitor.handleAttestation({ sender: stranger }, GOOD);
  assert.deepEqual(log.lines, ['warn: Ignored a sandbox report that did not come from the main window.']);
  assert.equal(monitor.isVerified(page), false);

  monitor.handleAttestation({ sender: page }, { ...GOOD, webdriver: true });
  monitor.pageLoaded();
  assert.deepEqual([monitor.isVerified(page), monitor.isVerified(stranger)], [true, false]);
  assert.deepEqual([monitor.mainWindowSandboxed(), monitor.pending(), monitor.isWebdriver()], [true, null, true]);

  page.pid = 8;
  assert.deepEqual([monitor.isVerified(page), monitor.mainWindowSandboxed()], [false, null], 'another process');
  page.pid = 7;
  monitor.pageGone();
  assert.equal(monitor.isVerified(page), false);
  assert.ok(monitor.pending());
  monitor.handleAttestation({ sender: page }, GOOD);
  monitor.pageLoaded();
  await clock.advance(60_000);
  assert.deepEqual(seen, ['verified', 'verified']);
});

test('a bad report fails at once and for good', () => {
  const cases: [unknown, string][] = [
    [{ ...GOOD, sandboxed: 'true' }, 'preload_not_sandboxed'],
    [{ ...GOOD, contextIsolated: 1 }, 'context_not_isolated'],
    [Object.create(GOOD), 'preload_not_sandboxed'],
    [null, 'preload_not_sandboxed'],
  ];
  for (const [report, failure] of cases) {
    const { page, seen, monitor } = watched({});
    monitor.handleAttestation({ sender: page }, report);
    monitor.handleAttestation({ sender: page }, GOOD);
    monitor.pageGone();
    monitor.pageLoaded();
    assert.deepEqual(seen, [failure]);
    assert.deepEqual(
      [monitor.isVerified(page), monitor.pending(), monitor.mainWindowSandboxed()],
      [false, null, false],
    );
  }
});

test('a process is given time to enter its sandbox, and judged by what its system can tell', async () => {
  const cases: [NodeJS.Platform, ProcessFacts[], string, boolean | null][] = [
    ['darwin', [{ pid: 7, sandboxed: false }], 'os_process_unsandboxed', false],
    ['linux', [{ pid: 7, sandboxed: false }], 'os_process_unsandboxed', false],
    ['darwin', [{ pid: 7 }], 'os_process_unverifiable', false],
    ['win32', [], 'os_process_unverifiable', false],
    ['linux', [{ pid: 7 }], 'verified', null],
  ];
  for (const [platform, processes, outcome, sandboxed] of cases) {
    const { clock, page, seen, monitor } = watched({ platform, processes });
    monitor.handleAttestation({ sender: page }, GOOD);
    await clock.advance(1999);
    assert.deepEqual(seen, []);
    await clock.advance(1);
    assert.deepEqual(seen, [outcome]);
    assert.equal(monitor.mainWindowSandboxed(), sandboxed);
  }
  const late = watched({ processes: [{ pid: 7, sandboxed: false }] });
  late.monitor.handleAttestation({ sender: late.page }, GOOD);
  await late.clock.advance(500);
  late.now.processes = [{ pid: 7, sandboxed: true }];
  const pending = late.monitor.pending();
  await late.clock.advance(100);
  await pending;
  assert.equal(late.monitor.isVerified(late.page), true);
});

test('a loaded page that does not report in time fails, also after a reload', async () => {
  const { clock, page, seen, monitor } = watched({});
  monitor.pageLoaded();
  await clock.advance(4999);
  monitor.handleAttestation({ sender: page }, GOOD);
  await clock.advance(60_000);
  assert.deepEqual(seen, ['verified']);
  monitor.pageLoaded();
  await clock.advance(5000);
  assert.deepEqual(seen, ['verified', 'attestation_missing']);
});
