import assert from 'node:assert/strict';
import { cpSync, existsSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { LocalRunnerChangesHint } from '../../../core-contracts/runner/runs/eventChannels.ts';
import { boundDesk } from '../testing/boundDesk.ts';

test('what a run changed is shown, and undone where nobody worked on it since', async t => {
  const desk = await boundDesk(t);
  const { rootId, path } = await desk.bind({ 'a.txt': 'one\n' });
  const { runId } = await desk.run(rootId, 'echo two > a.txt; echo new > b.txt; mkdir dist; echo 1 > dist/x');
  await desk.until<LocalRunnerChangesHint>('localRunner:changes', hint => hint.recoverability === 'command_facts');
  const listed = await desk.handlers['localRunner:listChanges'](null, rootId);
  assert.ok(listed.ok);
  const [run] = listed.value;
  assert.deepEqual([run?.runId, run?.files.length, run?.files[0]?.recoverability], [runId, 3, 'recoverable']);
  const diff = await desk.handlers['localRunner:fileDiff'](null, rootId, runId, 'a.txt');
  assert.deepEqual(diff.ok && [diff.value.before, diff.value.after], ['one\n', 'two\n']);

  writeFileSync(join(path, 'b.txt'), 'mine\n');
  const undo = (paths: unknown) => desk.asPage('localRunner:revert', rootId, runId, paths);
  for (const bad of [undefined, [], ['../a'], Array(501).fill('a')]) {
    assert.deepEqual(await undo(bad), { ok: false, code: 'revert_request_invalid' }, JSON.stringify(bad));
  }
  const reverted = await undo(null);
  assert.ok(reverted.ok);
  assert.deepEqual(reverted.value.reverted, ['a.txt', 'dist/x']);
  assert.deepEqual(
    reverted.value.conflicts.map(one => [one.path, one.runOutput, one.current]),
    [['b.txt', 'new\n', 'mine\n']],
  );
  assert.equal(readFileSync(join(path, 'a.txt'), 'utf8'), 'one\n');
  const counted = await desk.handlers['localRunner:countChanges'](null, rootId);
  // What was undone no longer counts for the run.
  assert.equal(counted.ok && counted.value.find(one => one.runId === runId)?.files, 1);

  const outputs = () => desk.handlers['localRunner:listOutputs'](null, rootId);
  const before = await outputs();
  assert.deepEqual(before.ok && before.value.offered, ['dist']);
  const register = (folder: string) => desk.handlers['localRunner:registerOutput'](null, rootId, folder);
  assert.deepEqual(await register('src'), { ok: false, code: 'outputs_register_not_offered' });
  assert.ok((await register('dist')).ok);
  const after = await outputs();
  assert.deepEqual(after.ok && [after.value.offered, after.value.outputs[0]?.path], [[], 'dist']);
  // The person may guard it, and open it again.
  assert.ok((await desk.handlers['localRunner:unregisterOutput'](null, rootId, 'dist')).ok);
  const guarded = await outputs();
  assert.deepEqual(guarded.ok && [guarded.value.outputs, guarded.value.originals?.[0]?.path], [[], 'dist']);
  assert.ok((await register('dist')).ok);
  const reopened = await outputs();
  assert.deepEqual(reopened.ok && [reopened.value.outputs[0]?.path, reopened.value.originals], ['dist', undefined]);
});

test('an older Runner: changes come from the newest rows of its ledger', async t => {
  const refuse = { 'changes.list': 'method_not_found', 'changes.diff': 'method_not_found' };
  const desk = await boundDesk(t, { switches: { refuse } });
  const { rootId } = await desk.bind({ 'a.txt': 'one\n' });
  await desk.run(rootId, 'echo two > a.txt');
  const second = await desk.run(rootId, 'echo new > b.txt; echo more >> b.txt');
  const listed = await desk.handlers['localRunner:listChanges'](null, rootId);
  assert.deepEqual(listed.ok && listed.value.map(run => run.files.map(file => [file.path, file.change])), [
    [['b.txt', 'added']],
    [['a.txt', 'modified']],
  ]);
  const diff = await desk.handlers['localRunner:fileDiff'](null, rootId, second.runId, 'b.txt');
  assert.equal(diff.ok, false);
});

test('many deletions wait, and only the person on this computer lets them happen', async t => {
  const desk = await boundDesk(t);
  const files = Object.fromEntries(Array.from({ length: 6 }, (_, at) => [`old/${at}`, `${at}`]));
  const { rootId, path } = await desk.bind(files);
  await desk.run(rootId, 'rm -r old');
  await desk.until<LocalRunnerChangesHint>('localRunner:changes', hint => hint.recoverability === 'held_deletions');
  const listed = await desk.handlers['localRunner:listHeldDeletions'](null, rootId);
  assert.ok(listed.ok && listed.value.length === 1);
  const confirm = () => desk.handlers['localRunner:confirmHeldDeletions'](null, listed.value[0]!.batchId);

  desk.person.outcome = 'cancelled';
  assert.deepEqual(await confirm(), { ok: false, code: 'held_deletions_dialog_cancelled' });
  desk.person.outcome = 'confirmed';
  desk.person.meanwhile = async () => void (desk.owner.key = 'owner-b');
  assert.deepEqual(await confirm(), { ok: false, code: 'held_deletions_not_found' });
  desk.owner.key = 'owner-a';
  // Another folder has come in its place: nobody has agreed to anything about that one.
  desk.person.meanwhile = async () => {
    renameSync(path, `${path}-away`);
    cpSync(`${path}-away`, path, { recursive: true });
  };
  assert.deepEqual(await confirm(), { ok: false, code: 'binding_root_unavailable' });
  assert.ok(existsSync(join(path, 'old', '1')));
  rmSync(path, { recursive: true });
  renameSync(`${path}-away`, path);
  desk.person.meanwhile = async () => {};
  writeFileSync(join(path, 'old', '3'), 'changed');
  const done = await confirm();
  assert.deepEqual(done.ok && [done.value.deleted.length, done.value.conflicts], [
    5,
    [{ path: 'old/3', reason: 'changed' }],
  ]);
  assert.ok(existsSync(join(path, 'old', '3')) && !existsSync(join(path, 'old', '1')));
});

test('a file that decides what runs is changed only when the person applies it', async t => {
  const desk = await boundDesk(t);
  const { rootId, path } = await desk.bind();
  await desk.run(rootId, 'echo registry=x > .npmrc');
  const listed = await desk.handlers['localRunner:listProposals'](null, rootId);
  assert.ok(listed.ok && listed.value.length === 1);
  const { proposalId } = listed.value[0]!;
  const detail = await desk.handlers['localRunner:getProposal'](null, proposalId);
  assert.ok(detail.ok && detail.value.creates && detail.value.diff.includes('+registry=x'));
  const applied = await desk.handlers['localRunner:applyProposal'](null, proposalId);
  assert.deepEqual(applied, { ok: true, value: { proposalId, decision: 'applied', path: '.npmrc' } });
  assert.ok(existsSync(join(path, '.npmrc')));
});
