import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readHostPreviewProbeRequest, readHostPreviewViewport } from '../hostCapture.ts';
import {
  LOCAL_FILES_LIMITS,
  sanitizeFileContent,
  sanitizeFileDeleteReceipt,
  sanitizeFileListing,
  sanitizeFileSearchResult,
  sanitizeFileWriteReceipt,
} from './projectFiles.ts';
import {
  localFileRecoverability,
  SECC_LIMITS,
  sanitizeHeldDeletionBatch,
  sanitizeHeldDeletionDecision,
  sanitizeProtectedProposalDetail,
  sanitizeSourceWriteChanges,
} from './recoverability.ts';
import {
  DIFF_TEXT_CHARS,
  sanitizeFileChange,
  sanitizeFileDiff,
  sanitizeRevertResult,
  sanitizeRunChanges,
  sanitizeUnsandboxedRequest,
} from './runChanges.ts';

const hex = '0a'.repeat(16);
const digest = 'ab'.repeat(32);
const rootId = 'local_root_1';

test('a listing holds one level of the folder asked for, folders first', () => {
  const file = (path: string, type = 'file') => ({ path, type, size: '7' });
  const entries = [
    file('src/b.ts'),
    file('src/a', 'directory'),
    file('src/a/deep.ts'),
    file('src/b.ts', 'socket'),
    file('src/A.ts', 'fifo'),
  ];
  const listing = sanitizeFileListing({ path: 'src/', entries }, 'src');
  assert.deepEqual(
    listing?.entries.map(({ name, type, size }) => [name, type, size]),
    [
      ['a', 'directory', 7],
      ['A.ts', 'other', 7],
      ['b.ts', 'file', 7],
    ],
  );
  assert.equal(sanitizeFileListing({ path: 'other', entries }, 'src'), null);
  const many = Array.from({ length: LOCAL_FILES_LIMITS.listEntries + 1 }, (_, at) => file(`f${at}`));
  const cut = sanitizeFileListing({ entries: many }, '');
  assert.deepEqual([cut?.entries.length, cut?.truncated], [LOCAL_FILES_LIMITS.listEntries, true]);
});

test('an answer about another file is refused', () => {
  const file = { path: 'a.txt', revision: digest, content: 'YQ==', encoding: 'base64' };
  assert.deepEqual(sanitizeFileContent(file, 'a.txt'), {
    ...file,
    size: 0,
    truncated: false,
    mediaType: 'application/octet-stream',
  });
  assert.equal(sanitizeFileContent(file, 'b.txt'), null);
  assert.equal(sanitizeFileContent({ ...file, content: 'Y Q=' }, 'a.txt'), null);
  assert.equal(sanitizeFileContent({ ...file, revision: '1' }, 'a.txt'), null);
  assert.deepEqual(sanitizeFileWriteReceipt({ revision: digest, bytes: -1 }, 'a.txt'), {
    path: 'a.txt',
    revision: digest,
    bytes: 0,
    changeId: null,
  });
  assert.equal(sanitizeFileWriteReceipt({ path: 'b.txt', revision: digest }, 'a.txt'), null);
  assert.equal(sanitizeFileDeleteReceipt({ runId: `local_ui_${'a'.repeat(65)}` }, 'a.txt')?.runId, null);
  const matches = [
    { path: 'a', line: 0 },
    { path: 'a', line: '2', preview: 'x\r\ty' },
    { path: '/a', line: 1 },
  ];
  assert.deepEqual(sanitizeFileSearchResult({ matches }), {
    matches: [{ path: 'a', line: 2, preview: 'x \ty' }],
    truncated: false,
  });
});

test("changes read from the Runner's rows and from Core's", () => {
  const cases: [object, string | null, string?][] = [
    [{ action: 'renamed' }, 'modified', 'unknown'],
    [{ action: 'reverted' }, 'modified', 'reverted'],
    [{ action: 'created', state: 'edited_after_run' }, 'added', 'edited_after_run'],
    [{ kind: 'added' }, 'added', 'unknown'],
    [{ kind: 'touched' }, null],
    [{ change: 'deleted', path: '../a' }, null],
  ];
  for (const [row, change, state] of cases) {
    const read = sanitizeFileChange({ path: 'a', ...row });
    assert.deepEqual([read?.change ?? null, read?.state], [change, state], JSON.stringify(row));
  }
  const both = { path: 'a', kind: 'modified', beforeRevision: null, previousRevision: digest };
  assert.equal(sanitizeFileChange(both)?.beforeRevision, null);
  const files = Array.from({ length: 5_100 }, (_, at) => (at < 50 ? {} : { path: `f${at}`, kind: 'added' }));
  assert.equal(sanitizeRunChanges({ runId: 'r1', files })?.files.length, 5_000);
});

test('an undo that met later work brings its three texts', () => {
  const diff = sanitizeFileDiff({ path: '/etc/a', before: 'x'.repeat(DIFF_TEXT_CHARS + 1), after: '' }, 'a');
  assert.deepEqual([diff?.path, diff?.before?.length, diff?.after, diff?.truncated], ['a', DIFF_TEXT_CHARS, '', true]);
  const answer = {
    reverted: ['a', { path: 'b' }, '../c'],
    conflicts: [{ path: 'd', current: 'mine' }, { path: 'e' }],
    files: [
      { path: 'd', reason: 'changed_after_run', threeWay: { beforeRun: { text: 'old' }, current: { text: 'other' } } },
    ],
  };
  const nothing = { currentRevision: null, runOutputRevision: null, runOutput: null };
  assert.deepEqual(sanitizeRevertResult(answer), {
    reverted: ['a', 'b'],
    conflicts: [
      { path: 'd', ...nothing, base: 'old', current: 'mine', reason: 'changed_after_run' },
      { path: 'e', ...nothing, base: null, current: null },
    ],
  });
  assert.deepEqual(sanitizeRevertResult(null), { reverted: [], conflicts: [] });
});

test('an older request to leave the sandbox names all that it would do', () => {
  const request = {
    approvalId: `runner_approval_${hex}`,
    rootId,
    runId: 'r1',
    commandId: 'c1',
    command: 'make',
    cwd: '~/site',
    operationDigest: digest,
  };
  assert.equal(sanitizeUnsandboxedRequest({ ...request, argv: ['make', 1] })?.argv, null);
  assert.equal(sanitizeUnsandboxedRequest({ ...request, cwdRelative: '' })?.cwdRelative, '');
  assert.equal(sanitizeUnsandboxedRequest({ ...request, operationDigest: undefined }), null);
});

test('only the Runner says what can be undone', () => {
  assert.equal(sanitizeSourceWriteChanges({ changes: [] }), null);
  const facts = (value: object) => sanitizeSourceWriteChanges({ coverage: {}, ...value }) ?? assert.fail('unreadable');
  const changes = [{ path: 'a', kind: 'modified' }];
  const unsaid = facts({ changes, total: 12 });
  assert.deepEqual([unsaid.recoverable, unsaid.truncated], [null, true]);
  const kept = facts({ coverage: { recoverable: true }, changes });
  const uncovered = facts({ coverage: { recoverable: true, uncovered: [{ path: 'a' }] } });
  const output = facts({ changes: [{ ...changes[0], protection: 'unprotected_registered_output' }] });
  const cases: [Parameters<typeof localFileRecoverability>[0], string][] = [
    [[], 'unknown'],
    [[kept], 'recoverable'],
    [[kept, unsaid], 'unknown'],
    [[uncovered, kept], 'not_recoverable'],
    [[kept, output], 'unprotected'],
    [[facts({})], 'unknown'],
  ];
  for (const [commands, expected] of cases) assert.equal(localFileRecoverability(commands, 'a'), expected);

  const copy = facts({
    copy: { notApplied: [{ path: '.', reason: 'too_many_changes' }] },
    deletionRefused: { count: 3, paths: ['a', 'b', 'c', 'd', 'e', '/f'] },
    outputs: [{ path: 'dist', changed: 'maybe' }],
    held: { batchId: 'x' },
  });
  assert.deepEqual(copy.copy?.notApplied, [{ path: '.', reason: 'too_many_changes' }]);
  assert.equal(copy.deletionRefusedCount, 5);
  assert.deepEqual([copy.outputs[0]?.existsAfter, copy.outputs[0]?.changed, copy.held], [true, 'unknown', null]);
  assert.ok(!('deletionRefused' in facts({ deletionRefused: { count: 0, paths: ['a'] } })));
});

test('held deletions and proposals', () => {
  const batch = { batchId: `held_deletions_${hex}`, rootId, listDigest: digest, paths: ['a', '../b'] };
  assert.deepEqual(sanitizeHeldDeletionBatch(batch, { runId: 'r1' }), {
    ...batch,
    runId: 'r1',
    count: 1,
    paths: ['a'],
    createdAt: null,
  });
  assert.equal(sanitizeHeldDeletionBatch({ ...batch, listDigest: null }), null);
  assert.equal(sanitizeHeldDeletionDecision({ decision: 'approved' }, batch.batchId), null);
  assert.equal(sanitizeHeldDeletionDecision({ decision: 'kept' }, batch.batchId)?.batchId, batch.batchId);
  const proposal = { proposalId: `protected_proposal_${hex}`, rootId, path: 'package.json', bytes: 65 * 1024 * 1024 };
  const detail = sanitizeProtectedProposalDetail({ ...proposal, diff: `\u0007${'x\n'.repeat(SECC_LIMITS.diffChars)}` });
  assert.deepEqual(
    [detail?.bytes, detail?.diff.length, detail?.diffTruncated, detail?.creates],
    [null, SECC_LIMITS.diffChars, true, true],
  );
});

test('what Core asks of a photographed page is taken exactly', () => {
  const viewport = { width: 800, height: 600, deviceScaleFactor: 4 };
  assert.deepEqual(readHostPreviewViewport(viewport), viewport);
  for (const bad of [{ deviceScaleFactor: 4.5 }, { width: 1 }, { mobile: true }]) {
    assert.equal(readHostPreviewViewport({ ...viewport, ...bad }), null, JSON.stringify(bad));
  }
  assert.deepEqual(readHostPreviewProbeRequest({ selectors: ['main > h1'] }), { selectors: ['main > h1'] });
  for (const bad of [{ selectors: [] }, { selectors: ['h1'], properties: [] }, { selectors: ['h1'], script: '' }]) {
    assert.equal(readHostPreviewProbeRequest(bad), null, JSON.stringify(bad));
  }
});
