import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  fileBatchRefusal,
  LOCAL_FILE_BATCH_LIMITS,
  parseRunnerApprovalReview,
  sanitizeFileBatchDecision,
  sanitizeFileBatchDetail,
  sanitizeFileBatchList,
  sanitizeFileBatchOperations,
} from './fileBatch.ts';
import {
  fileBatchCounts,
  fileBatchFullOpsCounts,
  fileBatchFullOpsWords,
  NATIVE_FILE_BATCH_SHOWN,
  nativeFileBatchFactsFromReview,
  nativeFileBatchLines,
} from './fileBatchWords.ts';
import { sanitizeRunnerActivity } from './runnerActivity.ts';

const hex = '0a'.repeat(16);
const digest = 'ab'.repeat(32);
const batchId = `file_batch_${hex}`;
const approvalId = `runner_approval_${hex}`;
const read = (...entries: object[]) => sanitizeFileBatchOperations(entries) ?? assert.fail('unreadable');

test('operations read by themselves, from the first places of the list', () => {
  const [folder, file] = read(
    { op: 'mkdir_out', path: '~/b', precedes: '~/b/c' },
    { op: 'write_out', path: '~/b/c', precedes: '~/d', before: 'x' },
  );
  assert.equal(folder?.precedes, '~/b/c');
  assert.deepEqual(file, {
    op: 'write_out',
    path: '~/b/c',
    to: null,
    kind: null,
    own: false,
    outside: true,
    movedTo: null,
    replaces: true,
  });
  const many = Array.from({ length: LOCAL_FILE_BATCH_LIMITS.operations + 5 }, (_, at) =>
    at < 3 ? { op: 'delete', path: '.' } : { op: 'delete', path: `f${at}` },
  );
  assert.equal(sanitizeFileBatchOperations(many)?.length, LOCAL_FILE_BATCH_LIMITS.operations - 3);
  assert.equal(sanitizeFileBatchOperations({}), null);
});

test('a batch without its digests is never shown', () => {
  const batch = { batchId, rootId: 'local_root_1', origin: 'agent', listDigest: digest, bindingDigest: digest };
  const listed = sanitizeFileBatchList({
    batches: [batch, { ...batch, listDigest: null }, { ...batch, origin: 'other' }],
  });
  assert.equal(listed.length, 1);
  assert.equal(sanitizeFileBatchDetail({ batch }), null);
  assert.deepEqual(
    sanitizeFileBatchDetail({ batch: { ...batch, operations: 9, items: [{ op: 'delete', path: 'a' }] } })?.operations,
    9,
  );
});

test('a list that was refused as a whole says so, and counts no marker as a conflict', () => {
  const marker = { path: '.', reason: 'batch_refused_conflicts' };
  const conflicts = Array.from({ length: LOCAL_FILE_BATCH_LIMITS.listed }, (_, at) => ({
    path: `f${at}`,
    reason: 'changed',
  }));
  const refusal = fileBatchRefusal({ conflicts: [...conflicts, marker] });
  assert.equal(refusal?.code, 'batch_refused_conflicts');
  assert.equal(refusal?.conflicts.length, conflicts.length);
  assert.equal(fileBatchRefusal({ conflicts }), null);
  assert.deepEqual(
    sanitizeFileBatchDecision({ batchId: 'x', applied: [1, 2], conflicts: [{ path: 'a' }, marker] }, batchId),
    {
      batchId,
      state: 'unknown',
      applied: 2,
      conflicts: [{ path: 'a', to: null, reason: 'unknown' }],
      refused: 'batch_refused_conflicts',
    },
  );
});

test('counts in words', () => {
  const items = read(
    { op: 'delete', path: 'a', keepsOriginal: false },
    { op: 'rmdir', path: 'b' },
    { op: 'copy_out', path: 'c', to: '~/c', kind: 'directory', files: 12, size: 900, keepsOriginal: true },
  );
  const counts = { ...fileBatchCounts(items), ...fileBatchFullOpsCounts(items) };
  assert.equal(
    fileBatchFullOpsWords(counts, 'zh-CN'),
    '项目内 删除 2；跨项目边界 复制 1 个文件夹（12 个文件）到项目外（原件保留）',
  );
  assert.equal(
    fileBatchFullOpsWords(counts),
    'inside the project 2 delete; across the project boundary 1 folder(s) (12 file(s)) copied out of the project (originals kept)',
  );
  const cases: [Parameters<typeof fileBatchFullOpsWords>[0], string | null][] = [
    [{ deletes: 1, moves: 2 }, null],
    [
      { copiesOut: 3, copiesOutDirs: 1 },
      '跨项目边界 复制 2（原件保留）、复制 1 个文件夹（0 个文件）到项目外（原件保留）',
    ],
    [{ moves: 1, movesOut: 2 }, '跨项目边界 移动 2（原位置不再保留）'],
  ];
  for (const [given, expected] of cases)
    assert.equal(fileBatchFullOpsWords(given, 'zh'), expected, JSON.stringify(given));
});

test("the system's box names what leaves the project first, and how much it does not show", () => {
  const operations = [
    ...Array.from({ length: NATIVE_FILE_BATCH_SHOWN.inside + 2 }, (_, at) => ({ op: 'delete', path: `f${at}` })),
    { op: 'write_out', path: `~/${'x'.repeat(300)}\u202e` },
  ];
  const review = { kind: 'runner_approval', id: approvalId, action: 'file_batch', binding: { bindingDigest: digest } };
  const fullParams = { batchId, listDigest: digest, bindingDigest: digest, operations, summary: 'tidy up' };
  const parsed = parseRunnerApprovalReview({ ...review, fullParams }, approvalId);
  const lines = nativeFileBatchLines(nativeFileBatchFactsFromReview(parsed!, 2)!);
  assert.equal(lines[0], '11 operation(s): 10 delete, 0 move, 1 create, 0 change');
  assert.deepEqual(lines.slice(1, 3), ['2 calls put together', 'Outside the project (1):']);
  assert.equal(lines[3]?.length, NATIVE_FILE_BATCH_SHOWN.lineChars + 2);
  assert.deepEqual(lines.slice(-3), ['  …and 2 more', '', "The AI's summary: tidy up"]);
  assert.equal(parseRunnerApprovalReview(review, `runner_approval_${'1'.repeat(32)}`), null);
});

test('activity of the Runner', () => {
  const preparing = (payload: object) =>
    sanitizeRunnerActivity(
      {
        kind: 'source_write.preparing',
        runId: 'local_cmd_1',
        commandId: 'c1',
        payload: { rootId: 'local_root_1', ...payload },
      },
      () => 'command',
    );
  const cancelOf = (phase: string) => {
    const fact = preparing({ phase });
    return fact?.type === 'preparing' ? [fact.cancel, fact.reason] : null;
  };
  assert.deepEqual(cancelOf('copying'), ['command', undefined]);
  assert.deepEqual(cancelOf('ready'), [null, undefined]);
  assert.deepEqual(cancelOf('aborted'), [null, null]);
  assert.deepEqual(
    sanitizeRunnerActivity({ kind: 'file_batch.decided', payload: { batchId, decision: 'confirmed' } }),
    {
      type: 'file_batch',
      rootId: null,
      runId: null,
      batchId,
      event: 'decided',
      reason: 'confirmed',
      origin: null,
    },
  );
  for (const row of [
    { kind: 'exec_config.held', payload: { path: 'a' } },
    { kind: 'process.output', payload: {} },
    { kind: 'file_batch.pending' },
  ]) {
    assert.equal(sanitizeRunnerActivity(row), null, JSON.stringify(row));
  }
});
