import assert from 'node:assert/strict';
import { verify } from 'node:crypto';
import { test } from 'node:test';
import { TestClock } from '../../../shared/testClock.ts';
import {
  buildChatOriginAttestationPayloadV1,
  buildNativeApprovalPayloadV1,
  buildRemoteControlThreadPayloadV1,
  createCoreDeviceSigner,
  deviceNodeIdForDeviceId,
  isChatOriginAttestation,
  isNativeApprovalSignature,
  sha256Hex,
} from './coreDeviceSignatures.ts';
import { type DeviceIdentity, generateIdentity } from './deviceIdentityCore.ts';

const clock = new TestClock();
const identity = generateIdentity();
const { deviceId } = identity;
const signerOf = (device: DeviceIdentity | null = identity, userId: string | null = 'user-1') =>
  createCoreDeviceSigner({ identity: () => device, userId: () => userId, clock });

const review = { kind: 'command_plan', id: 'plan-1', binding: { bindingDigest: 'd'.repeat(64) } };
const message = {
  conversationId: 'c1',
  runId: 'r1',
  clientMessageId: 'm1',
  idempotencyKey: 'k1',
  attachments: [
    { attachmentId: 'b', contentHash: '2' },
    { attachmentId: 'a', contentHash: '1' },
  ],
};

test('Core can verify each record by what it knows itself', () => {
  const signer = signerOf();
  const known = { deviceId, userId: 'user-1', signedAtMs: clock.now() };
  const holds = (record: { signature: string } | null, text: string | null) =>
    verify(null, Buffer.from(text!), identity.publicKeyPem, Buffer.from(record!.signature, 'base64url'));

  const approval = signer.nativeApproval(review);
  assert.ok(isNativeApprovalSignature(approval));
  const reviewed = { reviewKind: 'command_plan', reviewId: 'plan-1', reviewDigest: 'd'.repeat(64) };
  assert.ok(holds(approval, buildNativeApprovalPayloadV1({ ...known, ...reviewed, nonce: approval.nonce })));

  const thread = signer.remoteControlThread({ conversationId: 'c1', enabled: 'true' as never });
  const off = { ...known, conversationId: 'c1', enabled: false, nonce: thread!.nonce };
  assert.ok(holds(thread, buildRemoteControlThreadPayloadV1(off)));

  const origin = signer.chatOrigin(message);
  assert.ok(isChatOriginAttestation(origin));
  assert.equal(origin.attachmentsDigest, sha256Hex('b:2\na:1'));
  assert.ok(holds(origin, buildChatOriginAttestationPayloadV1({ ...message, ...known, ...origin })));
  assert.notEqual(signer.chatOrigin(message)?.nonce, origin.nonce);
  assert.equal(isChatOriginAttestation({ ...origin, more: 1 }), false);
  assert.equal(isChatOriginAttestation({ ...origin, signedAt: 0 }), false);
});

test('what cannot be signed gives null, never an error', () => {
  const thread = { conversationId: 'c1', enabled: true };
  for (const signer of [signerOf(null), signerOf(identity, null), signerOf({ ...identity, privateKeyPem: 'none' })]) {
    assert.deepEqual(
      [signer.nativeApproval(review), signer.remoteControlThread(thread), signer.chatOrigin(message)],
      [null, null, null],
      JSON.stringify(signer),
    );
  }
  const signer = signerOf();
  assert.equal(signer.remoteControlThread({ ...thread, conversationId: 'a|b' }), null);
  assert.equal(signer.chatOrigin({ ...message, conversationId: 'a|b' }), null);
  assert.equal(signer.nativeApproval({} as never), null);
});

test('a device has one node', () => {
  assert.equal(deviceNodeIdForDeviceId('a'), 'device_node_ca978112ca1bbdcafac231b39a23dc4d');
});
