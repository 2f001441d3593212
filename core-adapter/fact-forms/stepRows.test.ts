import assert from 'node:assert/strict';
import { test } from 'node:test';
import { stepRows } from './stepRows.ts';

const type = 'run_progress_step';
const read = (payload: unknown) => (typeof payload === 'string' ? payload : null);
const views = (events: readonly unknown[], runId?: string | null) =>
  stepRows(events, { runId, read }).map(row => row.view);

test('rows come in the order of their numbers only when every row has one', () => {
  const rows = [
    { type, seq: 3, payload: 'c' },
    { type: null, eventType: type, sequence: 1, payload: 'a' },
    { type, seq: '9', sequence: 3, payload: 'd' },
    { type: 'route_decision', payload: 'no step' },
    { type, payload: null },
    null,
  ];
  assert.deepEqual(views(rows), ['a', 'c', 'd']);
  assert.deepEqual(views([...rows, { type, payload: 'b' }]), ['c', 'a', 'd', 'b']);
});

test('a row without a run id belongs to every run', () => {
  const rows = [
    { type, runId: 'other', payload: 'x' },
    { type, runId: 'r', payload: 'y' },
    { type, runId: null, payload: 'z' },
  ];
  assert.deepEqual(views(rows, 'r'), ['y', 'z']);
  assert.deepEqual(views(rows, null), ['x', 'y', 'z']);
  assert.deepEqual(
    stepRows(rows, { runId: 'r', read }).map(row => [row.index, row.seq]),
    [
      [0, null],
      [1, null],
    ],
  );
});
