import assert from 'node:assert/strict';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type {
  HeldDeletionBatch,
  HeldDeletionDecision,
  ProtectedProposal,
} from '../../core-contracts/runner/files/recoverability.ts';
import type { LocalRevertResult, LocalRunChanges } from '../../core-contracts/runner/files/runChanges.ts';
import { startTestRunner } from '../../main/runner/testing/testRunner.ts';

async function boundFolder(t: TestContext) {
  const path = mkdtempSync(join(tmpdir(), 'bound-'));
  t.after(() => rmSync(path, { recursive: true, force: true }));
  const runner = await startTestRunner(t);
  const ask = <Answer = unknown>(method: string, params: object = {}) =>
    runner.connection.rpc.request(method, params) as Promise<Answer>;
  const { binding } = await ask<{ binding: { rootId: string } }>('binding.create', { path });
  const sh = (script: string) =>
    ask<{ runId: string }>('process.run', {
      argv: ['sh', '-c', script],
      purpose: 'user_run',
      rootId: binding.rootId,
      writable: true,
    });
  return { ...runner, path, rootId: binding.rootId, ask, sh };
}

test('what a command changed is told, shown and undone', async t => {
  const { path, rootId, ask, sh } = await boundFolder(t);
  writeFileSync(join(path, 'a.txt'), 'old\n');
  const { runId } = await sh('echo new > a.txt; echo more > b.txt');
  const { runs } = await ask<{ runs: LocalRunChanges[] }>('changes.list', { rootId });
  assert.deepEqual(
    runs[0]?.files.map(file => [file.path, file.change, file.state]),
    [
      ['a.txt', 'modified', 'unchanged_since_run'],
      ['b.txt', 'added', 'unchanged_since_run'],
    ],
  );
  assert.deepEqual(await ask('changes.diff', { rootId, runId, path: 'a.txt' }), {
    path: 'a.txt',
    before: 'old\n',
    after: 'new\n',
    current: 'new\n',
  });
  writeFileSync(join(path, 'b.txt'), 'mine');
  const { reverted, conflicts } = await ask<LocalRevertResult>('revert.execute', {
    rootId,
    targetRunId: runId,
    scope: { kind: 'run' },
  });
  assert.deepEqual([reverted, conflicts.length, readFileSync(join(path, 'a.txt'), 'utf8')], [['a.txt'], 1, 'old\n']);
});

test('a file is replaced in one step, and stays a program', async t => {
  const { path, rootId, ask } = await boundFolder(t);
  const file = join(path, 'run.sh');
  writeFileSync(file, 'old');
  chmodSync(file, 0o751);
  const { revision: expectedRevision } = await ask<{ revision: string }>('files.read', { rootId, path: 'run.sh' });
  const before = openSync(file, 'r');
  await ask('files.write', { rootId, path: 'run.sh', content: 'new', encoding: 'utf8', expectedRevision });
  assert.deepEqual([readFileSync(before, 'utf8'), readFileSync(file, 'utf8')], ['old', 'new']);
  assert.deepEqual([statSync(file).mode & 0o777, readdirSync(path)], [0o751, ['run.sh']]);
});

test('many deletions, protected files and work in a copy wait for the person', async t => {
  const { path, rootId, ask, sh } = await boundFolder(t);
  mkdirSync(join(path, 'd'));
  for (let at = 0; at < 6; at++) writeFileSync(join(path, 'd', `${at}`), 'x');
  await sh('rm d/*; echo registry=x > .npmrc');
  assert.equal(readdirSync(join(path, 'd')).length, 6);
  assert.ok(!existsSync(join(path, '.npmrc')));
  const { batches } = await ask<{ batches: [HeldDeletionBatch] }>('sourceWrite.heldDeletions', { rootId });
  const { batchId, listDigest } = batches[0];
  assert.equal(
    (await ask<HeldDeletionDecision>('sourceWrite.confirmDeletions', { batchId, listDigest })).deleted.length,
    6,
  );
  const { proposals } = await ask<{ proposals: [ProtectedProposal] }>('proposals.list', { rootId });
  await ask('proposals.apply', { proposalId: proposals[0].proposalId });
  assert.equal(readFileSync(join(path, '.npmrc'), 'utf8'), 'registry=x\n');

  await assert.rejects(ask('policy.setPreset', { rootId, preset: 'strong_isolation' }), {
    code: 'approval_native_confirmation_required',
  });
  symlinkSync('/etc', join(path, 'link'));
  for (const bad of ['../x', 'link/passwd', 'link']) {
    await assert.rejects(ask('files.read', { rootId, path: bad, encoding: 'utf8' }), { code: 'path_denied' }, bad);
  }
});
