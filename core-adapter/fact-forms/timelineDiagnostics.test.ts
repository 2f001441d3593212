import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import {
  listTimelineDiagnostics,
  readTimelineDiagnostic,
  reportTimelineDiagnostic,
  setTimelineDiagnosticsEnabled,
  subscribeTimelineDiagnosticReports,
  subscribeTimelineDiagnostics,
  timelineDiagnosticsVersion,
} from './timelineDiagnostics.ts';

afterEach(() => setTimelineDiagnosticsEnabled(false));

test('while the collector is off nothing is kept and nobody is told', () => {
  let calls = 0;
  const stops = [subscribeTimelineDiagnostics(() => calls++), subscribeTimelineDiagnosticReports(() => calls++)];
  const version = timelineDiagnosticsVersion();
  reportTimelineDiagnostic({ event: 'e', reason: 'r' });
  assert.deepEqual([calls, timelineDiagnosticsVersion(), listTimelineDiagnostics()], [0, version, []]);
  for (const stop of stops) stop();
});

test('the newest 200 reports are kept, and turning the collector off drops them', () => {
  const version = timelineDiagnosticsVersion();
  setTimelineDiagnosticsEnabled(true);
  setTimelineDiagnosticsEnabled(true);
  assert.equal(timelineDiagnosticsVersion(), version + 1);
  for (let seq = 1; seq <= 201; seq++) reportTimelineDiagnostic({ event: 'e', reason: 'r', seq });
  assert.deepEqual(
    [listTimelineDiagnostics().length, listTimelineDiagnostics()[0]],
    [200, { event: 'e', reason: 'r', seq: 2 }],
  );
  setTimelineDiagnosticsEnabled(false);
  assert.deepEqual([listTimelineDiagnostics(), timelineDiagnosticsVersion()], [[], version + 203]);
});

test('a report keeps only what was given', () => {
  setTimelineDiagnosticsEnabled(true);
  const keys = Array.from({ length: 40 }, (_, at) => `k${at}`);
  reportTimelineDiagnostic({ reason: 'r', droppedKeys: [], runId: '', stepId: 's', seq: null });
  reportTimelineDiagnostic({ event: 'e', reason: 'r', droppedKeys: keys, runId: 'b', issueCount: 2 });
  assert.deepEqual(listTimelineDiagnostics('b'), [
    { event: '', reason: 'r', stepId: 's' },
    { event: 'e', reason: 'r', droppedKeys: keys.slice(0, 32), runId: 'b', issueCount: 2 },
  ]);
  assert.equal(listTimelineDiagnostics('a').length, 1);
});

test('a listener may throw or leave while it is called', () => {
  setTimelineDiagnosticsEnabled(true);
  const told: string[] = [];
  const stops = [
    subscribeTimelineDiagnosticReports(() => {
      throw new Error('panel');
    }),
    subscribeTimelineDiagnosticReports(({ event }) => {
      told.push(event);
      stops[1]?.();
    }),
    subscribeTimelineDiagnosticReports(({ event }) => told.push(event)),
  ];
  reportTimelineDiagnostic({ event: 'one', reason: 'r' });
  reportTimelineDiagnostic({ event: 'two', reason: 'r' });
  assert.deepEqual(told, ['one', 'one', 'two']);
  for (const stop of stops) stop();
});

test('a diagnostic of another process is read again', () => {
  const keys = Array.from({ length: 40 }, (_, at) => `k${at}`);
  const base = { event: 'e', reason: 'r' };
  assert.deepEqual(readTimelineDiagnostic({ ...base, droppedKeys: ['a b', 'c'], runId: '', seq: -1, issueCount: -1 }), {
    ...base,
    droppedKeys: ['c'],
    seq: -1,
  });
  assert.deepEqual(readTimelineDiagnostic({ ...base, droppedKeys: ['', ...keys] })?.droppedKeys, keys.slice(0, 32));
  assert.deepEqual(readTimelineDiagnostic({ ...base, droppedKeys: ['a b'] }), base);
  for (const bad of [null, { event: 'e' }, { event: 'e'.repeat(161), reason: 'r' }, { event: 'e', reason: '' }]) {
    assert.equal(readTimelineDiagnostic(bad), null, JSON.stringify(bad));
  }
});
