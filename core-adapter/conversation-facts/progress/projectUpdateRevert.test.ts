import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readProjectUpdateReverted, readProjectUpdateUndoResponse } from './projectUpdateRevert.ts';

const command = (digit: number) => `command_${String(digit).repeat(32)}`;

test('Core says how far an update is undone', () => {
  const answer = { ok: true, state: 'pending', commandId: command(1), undoCommandId: command(2) };
  const { ok: _, ...read } = answer;
  const cases: [more: object, read: object | null][] = [
    [{}, { ...read, reverted: [], conflicts: [] }],
    [
      { state: 'done', reverted: ['a/b.ts', '../c', '/d', 7], conflicts: 'e' },
      { ...read, state: 'done', reverted: ['a/b.ts'], conflicts: [] },
    ],
    [{ state: 'failed' }, null],
    [{ ok: 1 }, null],
    [{ undoCommandId: 'command_2' }, null],
  ];
  for (const [more, expected] of cases)
    assert.deepEqual(readProjectUpdateUndoResponse({ ...answer, ...more }), expected, JSON.stringify(more));
});

test('the Runner says which files went back', () => {
  const sent = { commandId: command(1), undoRunId: 'r' };
  const read = { ...sent, revertCommandId: null, files: [], revertedAt: null };
  const file = { path: 'a.ts', outcome: 'conflict' };
  const cases: [more: object, read: object | null][] = [
    [{ type: 'project.update.reverted', revertedAt: 'today' }, read],
    [
      { files: [{ ...file, outcome: 'skipped' }, { ...file, more: 1 }, null, { ...file, path: ' ' }] },
      { ...read, files: [file] },
    ],
    [{ files: [...Array(500).fill(null), file] }, read],
    [
      { revertCommandId: command(2), revertedAt: '2026-01-01T08:00:00Z' },
      { ...read, revertCommandId: command(2), revertedAt: '2026-01-01T08:00:00Z' },
    ],
    [{ type: 'project.update.applied' }, null],
    [{ undoRunId: 'r'.repeat(161) }, null],
  ];
  for (const [more, expected] of cases)
    assert.deepEqual(readProjectUpdateReverted({ ...sent, ...more }), expected, JSON.stringify(more));
});
