import assert from 'node:assert/strict';
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { recordingLog } from '../../../shared/log.ts';
import { greetRunner } from './hello.ts';
import {
  createLocalRunnerPairing,
  LOCAL_RUNNER_PAIRING_FILE,
  type LocalRunnerPairing,
  type PairingStorage,
} from './hostPairing.ts';
import type { LocalRunnerRpcClient } from './rpcClient.ts';
import { verifySocketSecurity } from './socketSecurity.ts';

function emptyFolder(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'trust-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

const storage = (more: Partial<PairingStorage> = {}): PairingStorage => ({
  isEncryptionAvailable: () => true,
  isPlainText: () => false,
  encryptString: text => Buffer.from(text).map(byte => byte ^ 7),
  decryptString: bytes => Buffer.from(bytes.map(byte => byte ^ 7)).toString(),
  ...more,
});

test('only a socket that this user alone can reach is spoken into', async t => {
  const folder = emptyFolder(t);
  const [inner, path] = [join(folder, 'd'), join(folder, 'd', 's')];
  const reason = (at = path, uid?: number) => verifySocketSecurity(at, uid === undefined ? {} : { uid }).reason;
  assert.equal(reason('relative'), 'socket_path_not_absolute');
  assert.equal(reason(), 'socket_missing');
  mkdirSync(inner, { mode: 0o700 });
  const server = createServer();
  t.after(() => server.close());
  await new Promise<void>(listening => void server.listen(path, listening));
  chmodSync(path, 0o600);
  assert.equal(reason(), null);
  assert.equal(reason(path, 4_242), 'socket_dir_foreign_owner');
  chmodSync(path, 0o660);
  assert.equal(reason(), 'socket_permissions_open');
  chmodSync(inner, 0o750);
  assert.equal(reason(), 'socket_dir_permissions_open');
  chmodSync(inner, 0o700);
  symlinkSync(path, join(inner, 'link'));
  symlinkSync(inner, join(folder, 'dir'));
  assert.equal(reason(join(inner, 'link')), 'socket_not_a_socket');
  assert.equal(reason(join(folder, 'dir', 's')), 'socket_dir_not_directory');
});

test('the pairing outlives the application only where its secret is really kept', t => {
  const userData = emptyFolder(t);
  const file = join(userData, LOCAL_RUNNER_PAIRING_FILE);
  const log = recordingLog();
  const pair = (secureStorage: PairingStorage | null = storage(), env = {}, isPackaged = true) =>
    createLocalRunnerPairing({ userData, isPackaged, env, secureStorage, log });
  const id = 'a'.repeat(32);
  const first = pair();
  assert.equal(first.mode, 'secure_storage');
  assert.equal(statSync(file).mode & 0o777, 0o600);
  assert.equal(pair().deriveHostKey(id), first.deriveHostKey(id));
  assert.equal(pair(storage(), { VESKBRELL_DEV_EPHEMERAL_PAIRING: '1' }).mode, 'secure_storage');
  assert.throws(() => first.deriveHostKey('A'.repeat(32)), { code: 'runner_instance_invalid' });

  const fails = () => {
    throw new Error('locked');
  };
  const cases: [why: string, pairing: () => LocalRunnerPairing][] = [
    ['development_ephemeral', () => pair(storage(), { VESKBRELL_DEV_EPHEMERAL_PAIRING: '1' }, false)],
    ['secure_storage_unavailable', () => pair(null)],
    ['secure_storage_unavailable', () => pair(storage({ isEncryptionAvailable: fails }))],
    ['secure_storage_plaintext_backend', () => pair(storage({ isPlainText: () => true }))],
    ['secure_storage_read_failed', () => pair(storage({ decryptString: fails }))],
    ['pairing_file_invalid', () => pair(storage({ decryptString: () => 'other' }))],
  ];
  const before = readFileSync(file, 'utf8');
  for (const [why, pairing] of cases) {
    assert.equal(pairing().reason, why);
    assert.equal(readFileSync(file, 'utf8'), before, `${why} leaves the file as it was`);
    assert.notEqual(pairing().deriveHostKey(id), first.deriveHostKey(id), String(pairing));
  }
  rmSync(file);
  assert.equal(pair(storage({ encryptString: fails })).reason, 'secure_storage_write_failed');
  writeFileSync(join(userData, 'elsewhere'), before);
  symlinkSync(join(userData, 'elsewhere'), file);
  assert.equal(pair().reason, 'pairing_file_invalid');
  assert.ok(!log.lines.join().includes(before.slice(30, 50)));
});

test('a Runner that cannot show its key is no host’s Runner, and one from an earlier start is replaced', async t => {
  const log = recordingLog();
  const userData = emptyFolder(t);
  const pairing = createLocalRunnerPairing({ userData, isPackaged: true, env: {}, secureStorage: null, log });
  const hex = 'b'.repeat(32);
  const challenge = { instanceId: hex, runnerNonce: hex, connectionId: 'c1', schemes: ['host_key.v1'], pid: 77 };
  const refusing = (code: string) => () => {
    throw Object.assign(new Error(code), { code });
  };
  const greet = (answers: Record<string, () => unknown>, spawned: boolean, more = {}) => {
    const rpc = { request: async (method: string) => answers[method]?.() } as unknown as LocalRunnerRpcClient;
    return greetRunner(rpc, {
      spawned,
      installMode: 'packaged' as const,
      spawnedInstanceId: hex,
      pairing,
      appVersion: '1',
      readToken: () => 'token',
      timeoutMs: 1,
      ...more,
    });
  };
  const challenged = (change: object) => ({ 'runner.challenge': () => ({ ...challenge, ...change }) });
  const older = { 'runner.challenge': refusing('runner_unauthorized'), 'runner.hello': () => ({ pid: 78 }) };
  const foreign = { ...challenged({}), 'runner.hello': refusing('runner_host_proof_invalid') };
  const impostor = { ...challenged({}), 'runner.hello': () => ({ hostMac: 'd'.repeat(64) }) };
  const cases: [answers: Record<string, () => unknown>, spawned: boolean, expected: object, more?: object][] = [
    [older, true, { detail: 'runner_host_proof_unsupported', pid: null }],
    [older, false, { detail: 'runner_host_proof_unsupported', restart: 'host_proof_unsupported', pid: 78 }],
    [challenged({ runnerNonce: 'b'.repeat(31) }), true, { detail: 'runner_host_proof_invalid', pid: null }],
    [challenged({ schemes: ['other'] }), true, { detail: 'runner_host_unkeyed', pid: null }],
    [challenged({ instanceId: 1 }), false, { detail: 'runner_host_unkeyed', restart: 'runner_unkeyed', pid: 77 }],
    [challenged({ instanceId: 'e'.repeat(32) }), true, { detail: 'runner_host_instance_mismatch', pid: null }],
    [challenged({}), true, { detail: 'runner_pairing_unavailable', pid: null }, { pairing: null }],
    [foreign, false, { detail: 'runner_host_proof_invalid', restart: 'host_proof_invalid', pid: 77 }],
    [impostor, true, { detail: 'runner_host_proof_invalid', pid: 77 }],
  ];
  for (const [answers, spawned, expected, more] of cases) {
    assert.deepEqual(await greet(answers, spawned, more), { ok: false, ...expected });
  }
  const legacy = await greet(older, false, { installMode: 'dev' });
  assert.ok(legacy.ok && legacy.isLegacy);
});
