import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { LocalRunnerRpcClient, type LocalRunnerRpcError } from '../../main/runner/connection/rpcClient.ts';
import { startTestRunner } from '../../main/runner/testing/testRunner.ts';

test('one Runner holds a data folder, and leaves nothing when it ends', async t => {
  const { dataFolder, connection, child, ended } = await startTestRunner(t);
  const args = [join(import.meta.dirname, 'main.ts'), '--data-dir', dataFolder, '--socket', join(dataFolder, 's')];
  const second = spawn(process.execPath, args, { stdio: 'ignore' });
  assert.deepEqual(await once(second, 'exit'), [3, null]);
  assert.ok(await connection.rpc.request('runner.health'));
  child.kill('SIGTERM');
  assert.deepEqual(await ended, [0, null]);
  assert.ok(!existsSync(join(dataFolder, 's')) && !existsSync(join(dataFolder, 'run')));
});

test('a proof that does not hold is refused, and the refusal says what of it', async t => {
  const { dataFolder } = await startTestRunner(t);
  const rpc = await LocalRunnerRpcClient.connect({ socketPath: join(dataFolder, 's') });
  t.after(() => rpc.close());
  const refused = async (hostProof: unknown) => {
    const hello = rpc.request('runner.hello', { hostProof, protocolVersions: [1] });
    const { data } = await hello.then(
      () => assert.fail('It was accepted.'),
      (error: LocalRunnerRpcError) => error,
    );
    return (data as { details: { reason: string } }).details.reason;
  };
  assert.equal(await refused({}), 'challenge_missing');
  const { runnerNonce } = (await rpc.request('runner.challenge')) as { runnerNonce: string };
  const proof = { scheme: 'host_key.v1', runnerNonce, clientNonce: 'c'.repeat(32), mac: 'd'.repeat(64) };
  assert.equal(await refused({ ...proof, runnerNonce: 'e'.repeat(32) }), 'runner_nonce_differs');
  assert.equal(await refused(proof), 'mac_differs');
  await assert.rejects(rpc.request('binding.list'), { code: 'runner_unauthorized' });
});

test('rows are kept, sent to who follows, and sent again from the cursor', async t => {
  const { connection, intake, set } = await startTestRunner(t);
  const seen: unknown[] = [];
  const arrived = new Promise<void>(resolve => {
    intake.on({
      'session.ended'({ payload }) {
        if (seen.push(payload['reason']) === 2) resolve();
      },
    });
  });
  await connection.rpc.request('identity.sessionEnded', { reason: 'logout' });
  await connection.rpc.request('identity.sessionEnded', { reason: 'account_switch' });
  await arrived;
  assert.deepEqual(seen, ['logout', 'account_switch']);
  const { rows } = (await connection.rpc.request('events.list', { afterSeq: 1 })) as { rows: unknown[] };
  assert.equal(rows.length, 1);
  set({ refuse: { 'runner.health': 'not_now', 'sandbox.probe': 'method_not_found' } });
  await assert.rejects(connection.rpc.request('runner.health'), { code: 'not_now' });
  await assert.rejects(connection.rpc.request('sandbox.probe'), { code: 'runner_method_unsupported' });
});

test('what was asked for is done although its answer is lost', async t => {
  const { connection, set } = await startTestRunner(t);
  const { rpc } = connection;
  const ends = async () => ((await rpc.request('events.list', { afterSeq: 0 })) as { rows: unknown[] }).rows.length;
  set({ lose: { 'identity.sessionEnded': 'late' } });
  const late = rpc.request('identity.sessionEnded', { reason: 'logout' }, { timeoutMs: 300 });
  await assert.rejects(late, { code: 'runner_request_timeout' });
  assert.equal(await ends(), 1);
  set({ lose: { 'identity.sessionEnded': 'cut' } });
  const cut = rpc.request('identity.sessionEnded', { reason: 'logout' });
  await assert.rejects(cut, { code: 'runner_disconnected' });
});
