import { createHash } from 'node:crypto';
import {
  buildChatOriginAttestationPayloadV1,
  CHAT_ORIGIN_ATTESTATION_V1_VERSION,
  chatOriginAttachmentsMaterialV1,
} from '../../../core-contracts/device-node/signedTexts.ts';
import { ATTACHMENT_ID } from '../../../core-contracts/factValues.ts';
import { ID_FORMS } from '../../../core-contracts/ids.ts';
import { exact, isRecord, list, optional, own, type Read } from '../../../shared/reading/read.ts';
import { any, canonical, digest, int, is, like, text } from '../../../shared/reading/values.ts';
import type { Devices } from '../device-node/devices.ts';
import type { Account } from '../server/accounts.ts';
import { type Reply, refuse } from '../server/handlers.ts';

const id = like(ID_FORMS.runId);

/** What creates a run. Core refuses it whole for a key that it does not know. */
export const readCreateRequest = exact({
  conversationId: id,
  runId: id,
  clientMessageId: id,
  assistantMessageId: id,
  idempotencyKey: id,
  userText: canonical(),
  attachments: list(exact({ attachmentId: like(ATTACHMENT_ID), contentHash: digest }), 32),
  modelSelectionId: optional(any),
  videoModelSelectionId: optional(any),
  requestedImageModelId: optional(any),
  effortTier: optional(any),
  artifactReference: optional(any),
  surfaceSelection: optional(any),
  agentTaskReference: optional(any),
  desktopPermissionLevel: optional(any),
  permissionMode: optional(any),
  runTarget: optional(any),
  capabilityHint: optional(any),
  resumeRunId: optional(id),
  deviceLocalAttachments: optional(any),
  modelPolicy: optional(any),
  uiFollowup: optional(any),
  sourceRefs: optional(any),
  intent: optional(any),
  originAttestation: optional(
    exact({
      version: is(CHAT_ORIGIN_ATTESTATION_V1_VERSION),
      deviceId: text(),
      signedAt: int(1),
      nonce: text(),
      attachmentsDigest: digest,
      signature: text(),
    }),
  ),
});
export type CreateRequest = Read<typeof readCreateRequest>;

/** Of the folder that the message was written in, on a computer of the user. */
export const bindingIdOf = ({ runTarget }: CreateRequest): unknown =>
  isRecord(runTarget) ? own(runTarget, 'workspaceBindingId') : undefined;

/** Whether the device that says so has sent this message with these attachments. */
export function refuseOrigin(devices: Devices, account: Account, asked: CreateRequest): Reply | null {
  const { originAttestation: origin, attachments } = asked;
  if (!origin) return null;
  const device = devices.get(origin.deviceId);
  if (device?.userId !== account.userId) {
    return refuse(401, 'device_not_registered', 'The device of the chat origin is not registered for the account.');
  }
  const attachmentsDigest = createHash('sha256').update(chatOriginAttachmentsMaterialV1(attachments)).digest('hex');
  const { userId } = account;
  const signed = buildChatOriginAttestationPayloadV1({
    ...asked,
    ...origin,
    userId,
    attachmentsDigest,
    signedAtMs: origin.signedAt,
  });
  return devices.checkSignature('chat origin', { ...origin, publicKey: device.publicKey, text: signed });
}
