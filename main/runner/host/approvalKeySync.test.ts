import assert from 'node:assert/strict';
import { generateKeyPairSync, type KeyObject, sign } from 'node:crypto';
import { resolve } from 'node:path';
import { type TestContext, test } from 'node:test';
import { remoteApprovalKeyRotationPayload } from '../../../core-contracts/device-node/signedTexts.ts';
import { recordingLog } from '../../../shared/log.ts';
import { remoteApprovalKeyIdOf } from '../../device-node/keys/remoteApprovalKey.ts';
import type { RemoteApprovalKeyPlan } from '../../device-node/keys/remoteApprovalKeySource.ts';
import { startTestRunner } from '../testing/testRunner.ts';
import { createApprovalKeySync } from './approvalKeySync.ts';

type Plan = Extract<RemoteApprovalKeyPlan, { state: 'pin' }>;

function newKey() {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519');
  const raw = publicKey.export({ type: 'spki', format: 'der' }).subarray(-32).toString('base64url');
  return {
    privateKey,
    key: { algorithm: 'ed25519', keyId: remoteApprovalKeyIdOf(raw)!, publicKey: raw } as Plan['key'],
  };
}
function rotation(
  from: { key: Plan['key']; privateKey: KeyObject },
  to: { key: Plan['key'] },
): Plan['rotations'][number] {
  const facts = {
    fromKeyId: from.key.keyId,
    toKeyId: to.key.keyId,
    toPublicKey: to.key.publicKey,
    issuedAt: '2026-01-01',
  };
  const signature = sign(null, Buffer.from(remoteApprovalKeyRotationPayload(facts)!), from.privateKey).toString(
    'base64url',
  );
  return { version: 'vesk-remote-approval-key-rotation-v1', ...facts, signature } as Plan['rotations'][number];
}

async function setUp(t: TestContext) {
  const runner = await startTestRunner(t, { switches: { journal: true } });
  const held = {
    allowed: true as boolean | undefined,
    plan: { state: 'none', reason: 'signed_out' } as RemoteApprovalKeyPlan,
  };
  const sync = createApprovalKeySync({
    link: runner.link,
    timeoutMs: 5_000,
    log: recordingLog(),
    source: { resolve: async () => held.plan },
    remoteSettings: async () => ({ ok: true, value: { allowRemoteControl: held.allowed } }),
  });
  const asked = () =>
    runner
      .asked()
      .map(([method]) => method)
      .filter(method => method.startsWith('remoteApproval.'))
      .map(method => method.slice('remoteApproval.'.length));
  const pinned = (key: Plan['key'], ...rotations: Plan['rotations']) => {
    held.plan = { state: 'pin', key, rotations, trust: 'same' };
  };
  return { ...runner, held, sync, asked, pinned };
}

test('the Runner holds the current key of Core for as long as remote control is on', async t => {
  const { sync, held, asked, pinned, set, connection } = await setUp(t);
  const [first, second, third, foreign] = [newKey(), newKey(), newKey(), newKey()];
  pinned(first.key);
  assert.partialDeepStrictEqual(await sync.syncRemoteApprovalKey('connected'), {
    state: 'pinned',
    keyId: first.key.keyId,
  });
  await sync.syncRemoteApprovalKey('recheck');
  assert.deepEqual(asked(), ['status', 'pinKey', 'status']);

  pinned(third.key, rotation(first, second), rotation(second, third));
  await sync.syncRemoteApprovalKey('recheck');
  assert.deepEqual(asked().slice(3), ['status', 'rotateKey', 'rotateKey']);
  pinned(foreign.key);
  await sync.syncRemoteApprovalKey('recheck');
  assert.deepEqual(asked().slice(6), ['status', 'unpinKey', 'pinKey'], 'no chain leads there');

  held.plan = { state: 'none', reason: 'key_discontinuous' };
  assert.partialDeepStrictEqual(await sync.syncRemoteApprovalKey('recheck'), {
    state: 'pinned',
    keyId: foreign.key.keyId,
    diagnostic: 'key_discontinuous',
  });
  // One after the other, each with its own word.
  pinned(foreign.key);
  const runs = await Promise.all([
    sync.syncRemoteApprovalKey('device_switch', false),
    sync.syncRemoteApprovalKey('device_switch', true),
    sync.syncRemoteApprovalKey('device_switch', false),
  ]);
  assert.deepEqual(
    runs.map(({ state }) => state),
    ['unpinned', 'pinned', 'unpinned'],
  );
  held.allowed = undefined;
  assert.equal((await sync.syncRemoteApprovalKey('connected')).diagnostic, 'device_switch_off');
  set({ refuse: { 'remoteApproval.status': 'method_not_found' } });
  assert.partialDeepStrictEqual(await sync.syncRemoteApprovalKey('device_switch', true), {
    state: 'unsupported',
    diagnostic: 'runner_without_remote_approval',
  });
  set({ refuse: { 'remoteApproval.pinKey': 'method_not_found' } });
  assert.equal((await sync.syncRemoteApprovalKey('device_switch', true)).state, 'unsupported');

  const runnerDir = resolve(import.meta.dirname, '../../../stand-ins/runner');
  assert.equal(sync.handoffKeyFor({ runnerDir })?.keyId, foreign.key.keyId);
  connection.rpc.close();
  await sync.syncRemoteApprovalKey('device_switch', false);
  assert.equal(sync.handoffKeyFor({ runnerDir }), null, 'switched off while none runs, none is started with it');
});
