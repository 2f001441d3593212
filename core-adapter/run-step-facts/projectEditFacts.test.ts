import assert from 'node:assert/strict';
import { test } from 'node:test';
import { stepEvent } from '../run-stream/testing/stepEvent.ts';
import {
  isAssistantProjectEditPath,
  parseAssistantRunProjectEditEvent,
  readAssistantProjectEditStage,
} from './projectEditFacts.ts';
import { assistantProjectEditLineTotals, summarizeAssistantRunProjectEdit } from './projectEditRun.ts';

const hex = '0123456789abcdef0123456789abcdef';
const stage = (name: string, more: object = {}) => {
  const view = readAssistantProjectEditStage({ stepId: `project.edit.${name}`, ...more });
  assert.ok(view);
  return view;
};
const file = (path: string, more: object = {}) => ({
  path,
  change: null,
  addedLines: null,
  removedLines: null,
  byteLength: null,
  ...more,
});

test('a project path is relative and names every folder', () => {
  for (const path of ['a', 'src/a b.ts', '...', '中/文.md']) assert.ok(isAssistantProjectEditPath(path), path);
  const refused = [
    '',
    '/a',
    'a//b',
    './a',
    'a/..',
    'a\\b',
    'C:a',
    ' a',
    'a ',
    'a/',
    'a\u007fb',
    'x'.repeat(1025),
    null,
  ];
  for (const path of refused) assert.ok(!isAssistantProjectEditPath(path), String(path));
});

test('a list of files loses what does not read', () => {
  const cases: [unknown, object[] | null][] = [
    [[], []],
    [undefined, null],
    [[{ path: '/absolute' }], null],
    [[{ path: 'a', effect: 'update' }, { path: 'a', effect: 'delete' }, null], [file('a', { change: 'updated' })]],
    [[{ path: 'a', change: 'unheard_of', effect: 'update' }], [file('a')]],
    [[{ path: 'a', change: 'constructor' }], [file('a')]],
    [[{ path: '../a', relativePath: 'b', addedLines: 3, byteLength: -1 }], [file('b', { addedLines: 3 })]],
  ];
  for (const [changes, files] of cases)
    assert.deepEqual(stage('plan', { changes }).files, files, JSON.stringify(changes));
  assert.deepEqual(stage('plan', { files: [{ path: 'older' }] }).files, [file('older')]);
});

test('a confirmation needs what the decision sends back', () => {
  const block = {
    commandId: `command_${hex}`,
    planId: `command_plan_${hex}`,
    authorizationVersion: 1,
    confirmationChallenge: hex + hex,
  };
  assert.deepEqual(stage('awaiting_confirmation', { confirmation: block }).confirmation, {
    ...block,
    confirmationId: block.planId,
    changes: [],
    localSync: null,
    expiresAt: null,
  });
  const without = { ...block, authorizationVersion: undefined };
  assert.equal(stage('awaiting_confirmation', { confirmation: without }).confirmation, null);
});

test('the saving on a device shows once something is known of it', () => {
  assert.equal(stage('local_sync', { fileCount: 3 }).localSync, null);
  const gaps = { verificationGaps: ['not run'], summary: 'Saved', conflicts: ['a', 'a', '/b'] };
  const saved = stage('local_sync', { localSync: { skipped: 1 }, ...gaps }).localSync;
  assert.deepEqual(
    [saved?.skipped, saved?.summary, saved?.verificationGaps, saved?.conflicts],
    [1, 'Saved', ['not run'], ['a']],
  );
  const elsewhere = stage('commit', { outcome: 'saved', ...gaps }).localSync;
  assert.deepEqual([elsewhere?.outcome, elsewhere?.summary, elsewhere?.verificationGaps], ['saved', null, []]);
});

test('the verification takes its exit code from either place', () => {
  assert.equal(stage('verify', { command: { exitCode: 256 }, exitCode: 1 }).verifyCommand?.exitCode, 1);
  assert.equal(stage('verify', { verify: { command: 'npm test' } }).verifyCommand?.command, 'npm test');
  assert.equal(stage('verify', { command: { timedOut: 'yes' } }).verifyCommand, null);
});

test('a stage is refused for its identity only', () => {
  const odd = stepEvent({ stepId: 'project.edit.plan', status: 7, changes: 'none', deviceProgress: [] });
  assert.equal(parseAssistantRunProjectEditEvent(odd), odd);
  assert.equal(parseAssistantRunProjectEditEvent(stepEvent({ stepId: 'project.edit.other' })), null);
  assert.equal(parseAssistantRunProjectEditEvent({ ...odd, ninth: 1 }), null);
});

test('the summary keeps the latest fact of each stage', () => {
  const type = 'run_progress_step';
  const deviceProgress = {
    notice: 'stalled',
    elapsedMs: 1,
    plannedSteps: null,
    completedSteps: 2,
    remainingSteps: 9_999,
    spentMicroUsd: 5,
    limitMicroUsd: null,
    inactiveForMs: null,
  };
  const run = (...steps: [string, object?][]) =>
    summarizeAssistantRunProjectEdit(
      steps.map(([name, more], at) => ({ type, seq: at + 1, payload: { stepId: `project.edit.${name}`, ...more } })),
    );
  assert.deepEqual(run(['plan', { deviceProgress }])?.deviceProgress, deviceProgress);
  assert.equal(run(['plan', { deviceProgress }], ['plan'])?.deviceProgress, null);
  for (const more of [{ ninth: 1 }, { plannedSteps: 10_000 }]) {
    assert.equal(
      run(['plan', { deviceProgress: { ...deviceProgress, ...more } }])?.deviceProgress,
      null,
      JSON.stringify(more),
    );
  }

  const previews: [object, string][] = [
    [{ status: 'completed' }, 'starting'],
    [{ status: 'completed', runtimeBindingId: 'b' }, 'ready'],
    [{ status: 'completed', runtimeBindingId: 'b', runtimeLifecycle: 'failed' }, 'failed'],
    [{ status: 'failed' }, 'failed'],
  ];
  for (const [fact, state] of previews)
    assert.equal(run(['preview', fact])?.preview?.state, state, JSON.stringify(fact));
  assert.equal(run(['plan'])?.preview, null);

  const rejections: [string, object, boolean][] = [
    ['awaiting_confirmation', { status: 'cancelled' }, true],
    ['preview', { status: 'cancelled' }, false],
    ['stage', { decision: 'rejected' }, true],
    ['commit', { safeCode: 'project_edit_rejected' }, true],
  ];
  for (const [name, fact, rejected] of rejections)
    assert.equal(run([name, fact])?.rejected, rejected, JSON.stringify(name));

  const counted = run(['plan', { changes: [{ path: 'a', addedLines: 3 }] }], ['commit', { status: 'completed' }]);
  assert.deepEqual(counted?.lineTotals, { added: 3, removed: 0 });
  assert.equal(assistantProjectEditLineTotals([]), null);
  assert.equal(run(), null);
});
