/**
 * The texts that the device key signs. This device writes them, Core writes them again from what it knows, and both
 * must agree byte for byte. Each kind opens with a label of its own, so no signature passes for another.
 * All values here are assumed.
 */

const DEVICE_AUTH_LABEL = 'v2';
const DEVICE_REGISTRATION_PROOF_LABEL = 'vesk-device-register-v1';
const DEVICE_REQUEST_PROOF_LABEL = 'vesk-desktop-device-request-v1';
export const NATIVE_APPROVAL_SIGNATURE_V1_VERSION = 'vesk-native-approval-v1';
export const REMOTE_CONTROL_THREAD_V1_VERSION = 'vesk-remote-control-thread-v1';
export const CHAT_ORIGIN_ATTESTATION_V1_VERSION = 'vesk-chat-origin-v1';
/** Signed by Core's old approval key, not by a device. */
export const REMOTE_APPROVAL_KEY_ROTATION_PREFIX = 'vesk-remote-approval-key-rotation-v1';
/** Opens the text whose digest proves why a device task failed; it is digested, not signed. */
const DEVICE_TASK_FAILURE_LABEL = 'vesk-device-node-failure-evidence-v2';

/** Null when a field is empty, no text, or would read as two. */
function joinFields(fields: readonly unknown[]): string | null {
  return fields.every(field => typeof field === 'string' && field !== '' && !field.includes('|'))
    ? fields.join('|')
    : null;
}

export function buildDeviceAuthPayload(of: {
  deviceId: string;
  clientId: string;
  clientMode: string;
  role: string;
  scopes: readonly string[];
  signedAtMs: number;
  token?: string | null;
  nonce: string;
}): string {
  const { deviceId, clientId, clientMode, role, scopes, signedAtMs, token, nonce } = of;
  return [
    DEVICE_AUTH_LABEL,
    deviceId,
    clientId,
    clientMode,
    role,
    scopes.join(','),
    signedAtMs,
    token ?? '',
    nonce,
  ].join('|');
}

/** Here alone the nonce, which is Core's challenge, stands before the time. */
export function buildDeviceRegistrationProofPayload(of: {
  deviceId: string;
  nonce: string;
  signedAtMs: number;
}): string {
  return [DEVICE_REGISTRATION_PROOF_LABEL, of.deviceId, of.nonce, of.signedAtMs].join('|');
}

/** `path` with its query, exactly as sent after the base address; `bodyDigest` of the exact text sent, or of the empty one. */
export function buildDesktopDeviceRequestProofPayload(of: {
  deviceId: string;
  method: string;
  path: string;
  bodyDigest: string;
  signedAtMs: number;
  nonce: string;
}): string {
  const { deviceId, method, path, bodyDigest, signedAtMs, nonce } = of;
  return [DEVICE_REQUEST_PROOF_LABEL, deviceId, method.toUpperCase(), path, bodyDigest, signedAtMs, nonce].join('|');
}

export function buildNativeApprovalPayloadV1(of: {
  deviceId: string;
  userId: string;
  reviewKind: string;
  reviewId: string;
  reviewDigest: string;
  signedAtMs: number;
  nonce: string;
}): string | null {
  return joinFields([
    NATIVE_APPROVAL_SIGNATURE_V1_VERSION,
    'approve',
    of.deviceId,
    of.userId,
    of.reviewKind,
    of.reviewId,
    of.reviewDigest,
    String(of.signedAtMs),
    of.nonce,
  ]);
}

export function buildRemoteControlThreadPayloadV1(of: {
  deviceId: string;
  userId: string;
  conversationId: string;
  enabled: unknown;
  signedAtMs: number;
  nonce: string;
}): string | null {
  return joinFields([
    REMOTE_CONTROL_THREAD_V1_VERSION,
    of.deviceId,
    of.userId,
    of.conversationId,
    of.enabled === true ? 'on' : 'off',
    String(of.signedAtMs),
    of.nonce,
  ]);
}

/** Its SHA-256 is the `attachmentsDigest` of a chat's origin. The order is that of the request. */
export function chatOriginAttachmentsMaterialV1(
  attachments: readonly { attachmentId: string; contentHash: string }[],
): string {
  return attachments.map(it => `${it.attachmentId}:${it.contentHash}`).join('\n');
}

export function buildChatOriginAttestationPayloadV1(of: {
  deviceId: string;
  userId: string;
  conversationId: string;
  runId: string;
  clientMessageId: string;
  idempotencyKey: string;
  attachmentsDigest: string;
  signedAtMs: number;
  nonce: string;
}): string | null {
  return joinFields([
    CHAT_ORIGIN_ATTESTATION_V1_VERSION,
    of.deviceId,
    of.userId,
    of.conversationId,
    of.runId,
    of.clientMessageId,
    of.idempotencyKey,
    of.attachmentsDigest,
    String(of.signedAtMs),
    of.nonce,
  ]);
}

export function remoteApprovalKeyRotationPayload(of: {
  fromKeyId: string;
  toKeyId: string;
  toPublicKey: string;
  issuedAt: string;
}): string | null {
  return joinFields([REMOTE_APPROVAL_KEY_ROTATION_PREFIX, of.fromKeyId, of.toKeyId, of.toPublicKey, of.issuedAt]);
}

/** Its SHA-256 is the `evidenceDigest` of a device task's fail receipt. */
export function deviceTaskFailureMaterial(of: {
  taskId: string;
  argumentsDigest: string;
  failureCode: string;
}): string {
  return [DEVICE_TASK_FAILURE_LABEL, of.taskId, of.argumentsDigest, of.failureCode].join(':');
}
