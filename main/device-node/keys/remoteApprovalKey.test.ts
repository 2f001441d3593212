import assert from 'node:assert/strict';
import { createPrivateKey, sign } from 'node:crypto';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { deviceBffRoutes } from '../../../core-contracts/device-node/routes.ts';
import { recordingLog } from '../../../shared/log.ts';
import { createLocalCore } from '../../../stand-ins/core/localCore.ts';
import { createTestDesktop } from '../../../stand-ins/core/testDesktop.ts';
import { whileUnreadable } from '../../shared/files/testing/whileUnreadable.ts';
import { generateIdentity, publicKeyRawBase64UrlFromPem } from './deviceIdentityCore.ts';
import {
  parseRemoteApprovalKeyResponse,
  parseRemoteApprovalKeyRotation,
  REMOTE_APPROVAL_KEY_ROTATION_PREFIX,
  remoteApprovalKeyIdOf,
  remoteApprovalKeyRotationPayload,
  remoteApprovalRotationPath,
  verifyRemoteApprovalKeyRotation,
} from './remoteApprovalKey.ts';
import { createJsonFileRemoteApprovalKeyStore, createRemoteApprovalKeySource } from './remoteApprovalKeySource.ts';

const root = fs.mkdtempSync(join(tmpdir(), 'approval-key-'));
after(() => fs.rmSync(root, { recursive: true, force: true }));

const keys = Array.from({ length: 10 }, () => {
  const { publicKeyPem, privateKeyPem } = generateIdentity();
  const publicKey = publicKeyRawBase64UrlFromPem(publicKeyPem);
  return { publicKey, privateKeyPem, keyId: remoteApprovalKeyIdOf(publicKey)! };
});
const answer = (at: number, rotations: unknown[] = []) => {
  const { keyId, publicKey } = keys[at]!;
  return { ok: true, key: { algorithm: 'ed25519', keyId, publicKey }, rotations };
};
function rotation(from: number, to: number, signer = from) {
  const { keyId: toKeyId, publicKey: toPublicKey } = keys[to]!;
  const fields = { fromKeyId: keys[from]!.keyId, toKeyId, toPublicKey, issuedAt: '2026-01-01T00:00:00Z' };
  const text = Buffer.from(remoteApprovalKeyRotationPayload(fields)!);
  const signature = sign(null, text, createPrivateKey(keys[signer]!.privateKeyPem)).toString('base64url');
  return parseRemoteApprovalKeyRotation({ version: REMOTE_APPROVAL_KEY_ROTATION_PREFIX, ...fields, signature })!;
}
const chain = (length: number) => Array.from({ length }, (_, at) => rotation(at, at + 1));

test('rotations lead from key to key, each verified by the one before', () => {
  const path = (rotations: ReturnType<typeof rotation>[], to: number, known = true) =>
    remoteApprovalRotationPath(rotations, keys[0]!.keyId, keys[to]!.keyId, known ? keys[0]!.publicKey : undefined);
  const steps = chain(9);
  assert.deepEqual(path(steps, 0), []);
  assert.deepEqual(path(steps.toReversed(), 8), steps.slice(0, 8));
  assert.equal(path(steps, 9), null);
  assert.equal(path([rotation(0, 1), rotation(1, 0)], 2), null);
  assert.equal(path([rotation(0, 2), rotation(0, 1)], 1), null);
  assert.equal(path([rotation(0, 1), rotation(1, 2, 0)], 2), null);
  const foreign = rotation(0, 1, 5);
  assert.equal(path([foreign], 1), null);
  assert.deepEqual(path([foreign], 1, false), [foreign]);
  assert.equal(path([foreign, rotation(1, 2, 5)], 2, false), null);
  assert.equal(verifyRemoteApprovalKeyRotation(rotation(0, 1), keys[1]!.publicKey), false);
});

test('an answer reads whole or not at all', () => {
  const good = rotation(0, 1);
  const read = parseRemoteApprovalKeyResponse;
  assert.deepEqual(read(answer(1, [good])), { key: answer(1).key, rotations: [good] });
  const { key } = answer(1);
  for (const value of [
    { ...answer(1), ok: 1 },
    { ...answer(1), more: 1 },
    { ...answer(1), key: { ...key, keyId: keys[0]!.keyId } },
    { ...answer(1), key: { ...key, more: 1 } },
    answer(1, Array(9).fill(good)),
    answer(1, [{ ...good, fromKeyId: good.toKeyId }]),
    answer(1, [{ ...good, issuedAt: '2026-01-01T00:00:00Z|' }]),
    answer(1, [{ ...good, issuedAt: 'soon' }]),
    answer(1, [{ ...good, signature: `${good.signature}=` }]),
    answer(1, [{ ...good, version: 'other' }]),
  ]) {
    assert.equal(read(value), null, JSON.stringify(value));
  }
  assert.equal(remoteApprovalKeyIdOf('a'.repeat(42)), null);
});

test("Core's key is trusted at first, then only along its own rotations", async t => {
  const core = await createLocalCore();
  t.after(core.close);
  const desktop = createTestDesktop(core);
  await desktop.login();
  const { remoteApprovalKey } = deviceBffRoutes;
  const log = recordingLog();
  const file = join(root, 'pins', 'keys.json');
  const { resolve } = createRemoteApprovalKeySource({
    fetchKey: () => desktop.ask(remoteApprovalKey, remoteApprovalKey.path()),
    origin: () => core.gatewayUrl,
    store: createJsonFileRemoteApprovalKeyStore(file),
    log,
  });
  const trust = async () => {
    const plan = await resolve();
    return plan.state === 'pin' ? plan.trust : plan.reason;
  };
  const pinned = () => JSON.parse(fs.readFileSync(file, 'utf8'))[core.gatewayUrl].keyId;
  assert.deepEqual([await trust(), await trust()], ['first_use', 'same']);
  assert.deepEqual([fs.statSync(file).mode & 0o777, fs.statSync(join(root, 'pins')).mode & 0o777], [0o600, 0o700]);
  const first = pinned();
  core.approvalKeys.rotate();
  core.approvalKeys.rotate();
  assert.equal(await trust(), 'rotated');
  const second = pinned();
  assert.notEqual(second, first);

  core.steer(remoteApprovalKey, { body: answer(2, [rotation(1, 2)]), times: 1 });
  assert.equal(await trust(), 'key_discontinuous');
  assert.equal(pinned(), second);
  assert.deepEqual(log.lines.slice(0, 2), [
    `info: Remote approval: trusting Core key ${first} on first use.`,
    `info: Remote approval: Core key rotated ${first} → ${second} (2 step(s)).`,
  ]);
  assert.match(log.lines[2]!, /^warn: .* not pinned \(remote_approval_key_discontinuous\)\.$/);

  for (const [status, body, expected] of [
    [401, {}, 'signed_out'],
    [404, {}, 'route_missing'],
    [501, '', 'route_missing'],
    [404, { code: 'x' }, 'request_failed'],
    [503, { code: 'remote_approval_key_unavailable' }, 'key_unavailable'],
    [503, { code: 'x' }, 'request_failed'],
    [200, {}, 'response_invalid'],
  ] as const) {
    core.steer(remoteApprovalKey, { status, body, times: 1 });
    assert.equal(await trust(), expected, `${status}`);
  }
  await whileUnreadable(file, () => assert.rejects(resolve()));
  assert.equal(await trust(), 'same');
  for (const damaged of ['{', `{"${core.gatewayUrl}":{"keyId":"rak_1","publicKey":"x"}}`]) {
    fs.writeFileSync(file, damaged);
    assert.deepEqual([await trust(), pinned()], ['first_use', second]);
  }
});

test('without an answer there is no key, and a pin that cannot be kept is no pin', async () => {
  const source = (fetchKey: () => Promise<{ status: number; body: unknown } | null>) =>
    createRemoteApprovalKeySource({
      fetchKey,
      origin: () => 'https://core.example',
      store: createJsonFileRemoteApprovalKeyStore(join(root, 'pins')),
    }).resolve();
  assert.deepEqual(await source(async () => null), { state: 'none', reason: 'signed_out' });
  assert.deepEqual(await source(() => Promise.reject(new Error('offline'))), {
    state: 'none',
    reason: 'request_failed',
  });
  await assert.rejects(source(async () => ({ status: 200, body: answer(0) })));
});
