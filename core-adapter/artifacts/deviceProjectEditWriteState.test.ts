import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  deviceProjectEditWriteStateText,
  readDeviceProjectEditWriteState,
  readDeviceRunRevertResponse,
} from './deviceProjectEditWriteState.ts';

const file = { path: 'src/a.ts', action: 'update', changeId: null };
const none = { state: 'not_written', knownFileCount: 0, files: [], complete: true, unknownReasons: [], rollback: null };
const partial = {
  ...none,
  state: 'partially_written',
  knownFileCount: 2,
  files: [file],
  rollback: { kind: 'device_run_revert', runId: 'run-1' },
};
const unknown = { ...none, state: 'unknown', complete: false, unknownReasons: ['write_in_flight'] };

test('a write state reads only when all of it agrees', () => {
  const good = [
    none,
    partial,
    unknown,
    { ...partial, complete: false, unknownReasons: ['newer_reason'] },
    { ...partial, files: [] },
    { ...partial, files: [{ ...file, path: 'src/a copy ' }] },
  ];
  for (const value of good) assert.deepEqual(readDeviceProjectEditWriteState(value), value, JSON.stringify(value));
  const refused = [
    { ...none, knownFileCount: 1 },
    { ...none, complete: false },
    { ...none, complete: false, unknownReasons: ['write_in_flight'] },
    { ...none, seventh: 1 },
    { ...partial, rollback: null },
    { ...partial, files: [file, file, file] },
    { ...partial, files: [{ ...file, path: '../a.ts' }] },
    { ...partial, complete: false },
    { ...unknown, complete: true },
    { ...unknown, unknownReasons: [] },
    { ...unknown, complete: true, unknownReasons: [] },
    { ...unknown, rollback: partial.rollback },
  ];
  for (const value of refused) assert.equal(readDeviceProjectEditWriteState(value), null, JSON.stringify(value));
});

test('the explanation never makes more of a write state than it says', () => {
  const one = deviceProjectEditWriteStateText({ ...partial, knownFileCount: 1 });
  assert.match(one?.en ?? '', /^1 file was already written; /);
  assert.match(one?.zh ?? '', /^已经写入了 1 个文件，/);
  const some = deviceProjectEditWriteStateText({
    ...partial,
    knownFileCount: 3,
    complete: false,
    unknownReasons: ['write_in_flight'],
  });
  assert.match(some?.en ?? '', /^At least 3 files were already written; /);
  assert.match(some?.zh ?? '', /^已经写入了至少 3 个文件，/);
  const reasons = ['write_in_flight', 'device_terminal_facts_missing'];
  assert.match(deviceProjectEditWriteStateText({ ...unknown, unknownReasons: reasons })?.en ?? '', /no final receipt/);
  assert.match(deviceProjectEditWriteStateText({ ...unknown, unknownReasons: ['x'] })?.en ?? '', /it ran commands/);
  assert.equal(deviceProjectEditWriteStateText({}), null);
});

test('the answer to a revert belongs to the run that was asked for', () => {
  const answer = {
    ok: true,
    type: 'device_run_revert.v1',
    state: 'done',
    deviceRunId: 'device-run',
    assistantRunId: 'run',
    revertCommandId: 'command',
    revertedCount: 2,
    conflictCount: 0,
  };
  const { ok: _, type: __, ...read } = answer;
  assert.deepEqual(readDeviceRunRevertResponse(answer), { ...read, reverted: null, conflicts: null });
  assert.deepEqual(readDeviceRunRevertResponse({ ...answer, reverted: ['a'] }, 'device-run')?.reverted, ['a']);
  assert.equal(readDeviceRunRevertResponse(answer, 'other'), null);
  for (const more of [{ type: 'x' }, { state: 'failed' }, { reverted: [''] }, { conflicts: null }, { newer: 1 }]) {
    assert.equal(readDeviceRunRevertResponse({ ...answer, ...more }), null, JSON.stringify(more));
  }
});
