/** What this computer says to Core under its own key: an approval given here, a chat opened to remote control, a message sent here. */
import { createHash, randomBytes } from 'node:crypto';
import type {
  ChatOriginAttestationV1,
  NativeApprovalSignatureV1,
} from '../../../core-contracts/device-node/signedRecords.ts';
import {
  buildChatOriginAttestationPayloadV1,
  buildNativeApprovalPayloadV1,
  buildRemoteControlThreadPayloadV1,
  CHAT_ORIGIN_ATTESTATION_V1_VERSION,
  chatOriginAttachmentsMaterialV1,
  NATIVE_APPROVAL_SIGNATURE_V1_VERSION,
  REMOTE_CONTROL_THREAD_V1_VERSION,
} from '../../../core-contracts/device-node/signedTexts.ts';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { base64UrlEncode, type DeviceIdentity, signDevicePayload } from './deviceIdentityCore.ts';

export * from '../../../core-contracts/device-node/signedRecords.ts';
export * from '../../../core-contracts/device-node/signedTexts.ts';

export const sha256Hex = (of: string | Uint8Array): string => createHash('sha256').update(of).digest('hex');
/** The node that Core makes of a registered desktop. */
export const deviceNodeIdForDeviceId = (deviceId: string): string => `device_node_${sha256Hex(deviceId).slice(0, 32)}`;
export const randomSignatureNonce = (): string => base64UrlEncode(randomBytes(24));

export interface AttachmentReference {
  attachmentId: string;
  contentHash: string;
}

export interface SignedThreadSwitch {
  version: typeof REMOTE_CONTROL_THREAD_V1_VERSION;
  deviceId: string;
  signedAt: number;
  nonce: string;
  signature: string;
}

/** Every answer is null when nothing can be signed; it never throws, and its caller then sends without the signature. */
export interface CoreDeviceSigner {
  /** Only for a review that its user has just approved in a native box. */
  nativeApproval(review: {
    kind: string;
    id: string;
    binding: { bindingDigest: string };
  }): NativeApprovalSignatureV1 | null;
  remoteControlThread(of: { conversationId: string; enabled: boolean }): SignedThreadSwitch | null;
  /** The attachments in the order of the request. */
  chatOrigin(of: {
    conversationId: string;
    runId: string;
    clientMessageId: string;
    idempotencyKey: string;
    attachments: readonly AttachmentReference[];
  }): ChatOriginAttestationV1 | null;
}

export interface CoreDeviceSignerOptions {
  identity(): DeviceIdentity | null;
  /** The signed-in user. Core takes it from the session instead, so a wrong one only spoils the signature. */
  userId(): string | null;
  clock?: Clock;
}

export function createCoreDeviceSigner({ identity, userId, clock = systemClock }: CoreDeviceSignerOptions) {
  function sign<Version extends string, Digest extends object>(
    version: Version,
    digest: () => Digest,
    payload: (of: { deviceId: string; userId: string; signedAtMs: number; nonce: string } & Digest) => string | null,
  ) {
    try {
      const [device, user] = [identity(), userId()];
      if (!device || !user) return null;
      const { deviceId, privateKeyPem } = device;
      const [signedAt, nonce, named] = [clock.now(), randomSignatureNonce(), digest()];
      const text = payload({ deviceId, userId: user, signedAtMs: signedAt, nonce, ...named });
      if (text === null) return null;
      return { version, deviceId, signedAt, nonce, ...named, signature: signDevicePayload(privateKeyPem, text) };
    } catch {
      return null;
    }
  }

  const signer: CoreDeviceSigner = {
    nativeApproval: review =>
      sign(
        NATIVE_APPROVAL_SIGNATURE_V1_VERSION,
        () => ({ reviewDigest: review.binding.bindingDigest }),
        of => buildNativeApprovalPayloadV1({ ...of, reviewKind: review.kind, reviewId: review.id }),
      ),
    remoteControlThread: thread =>
      sign(
        REMOTE_CONTROL_THREAD_V1_VERSION,
        () => ({}),
        of => buildRemoteControlThreadPayloadV1({ ...thread, ...of }),
      ),
    chatOrigin: ({ attachments, ...message }) =>
      sign(
        CHAT_ORIGIN_ATTESTATION_V1_VERSION,
        () => ({ attachmentsDigest: sha256Hex(chatOriginAttachmentsMaterialV1(attachments)) }),
        of => buildChatOriginAttestationPayloadV1({ ...message, ...of }),
      ),
  };
  return signer;
}
