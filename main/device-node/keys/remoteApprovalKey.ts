/** Core's remote-approval key: how it is written, and how one key hands over to the next. */
import { createHash, verify } from 'node:crypto';
import {
  REMOTE_APPROVAL_KEY_ROTATION_PREFIX,
  remoteApprovalKeyRotationPayload,
} from '../../../core-contracts/device-node/signedTexts.ts';
import { REMOTE_APPROVAL_MAX_ROTATIONS } from '../../../core-contracts/device-node/values.ts';
import { exact, list, type Read, type Reader, where } from '../../../shared/reading/read.ts';
import { is, like, text } from '../../../shared/reading/values.ts';
import { base64UrlDecode, publicKeyFromRaw } from './deviceIdentityCore.ts';

export {
  /** @public */
  REMOTE_APPROVAL_KEY_ROTATION_PREFIX,
  /** @public */
  remoteApprovalKeyRotationPayload,
} from '../../../core-contracts/device-node/signedTexts.ts';
/** @public */
export { REMOTE_APPROVAL_MAX_ROTATIONS } from '../../../core-contracts/device-node/values.ts';

const RAW_KEY = /^[A-Za-z0-9_-]{43}$/;

/** Null for anything but the 32 bytes of a key. */
export function remoteApprovalKeyIdOf(publicKey: unknown): string | null {
  if (typeof publicKey !== 'string' || !RAW_KEY.test(publicKey)) return null;
  const digest = createHash('sha256').update(base64UrlDecode(publicKey)).digest('hex');
  return `rak_${digest.slice(0, 32)}`;
}

const keyId = like(/^rak_[a-f0-9]{32}$/);
const publicKey = like(RAW_KEY);

const readKey = where(
  exact({ algorithm: is('ed25519'), keyId, publicKey }),
  key => remoteApprovalKeyIdOf(key.publicKey) === key.keyId,
);
export type RemoteApprovalPublicKeyV1 = Read<typeof readKey>;

const readRotation = where(
  exact({
    version: is(REMOTE_APPROVAL_KEY_ROTATION_PREFIX),
    fromKeyId: keyId,
    toKeyId: keyId,
    toPublicKey: publicKey,
    issuedAt: where(text(), value => !value.includes('|') && !Number.isNaN(Date.parse(value))),
    signature: like(/^[A-Za-z0-9_-]{86}$/),
  }),
  ({ fromKeyId, toKeyId, toPublicKey }) => fromKeyId !== toKeyId && remoteApprovalKeyIdOf(toPublicKey) === toKeyId,
);
/** The old key says that the new one takes its place. */
export type RemoteApprovalKeyRotationV1 = Read<typeof readRotation>;

const readResponse = exact({
  ok: is(true),
  key: readKey,
  rotations: list(readRotation, REMOTE_APPROVAL_MAX_ROTATIONS),
});
export type RemoteApprovalKeyResponseV1 = Read<typeof readResponse>;

const orNull =
  <T>(read: Reader<T>) =>
  (value: unknown): T | null =>
    read(value) ?? null;

/** @public */
export const parseRemoteApprovalPublicKey = orNull(readKey);
/** @public */
export const parseRemoteApprovalKeyRotation = orNull(readRotation);
export function parseRemoteApprovalKeyResponse(
  value: unknown,
): Pick<RemoteApprovalKeyResponseV1, 'key' | 'rotations'> | null {
  const answer = readResponse(value);
  return answer ? { key: answer.key, rotations: answer.rotations } : null;
}

export function verifyRemoteApprovalKeyRotation(rotation: RemoteApprovalKeyRotationV1, fromPublicKey: string): boolean {
  const payload = remoteApprovalKeyRotationPayload(rotation);
  if (payload === null || remoteApprovalKeyIdOf(fromPublicKey) !== rotation.fromKeyId) return false;
  try {
    const key = publicKeyFromRaw(base64UrlDecode(fromPublicKey));
    return verify(null, Buffer.from(payload, 'utf8'), key, base64UrlDecode(rotation.signature));
  } catch {
    return false;
  }
}

/**
 * The rotations that lead from one key to another, in order; null when they do not. Without the first public key the
 * first of them is left for its receiver to verify.
 */
export function remoteApprovalRotationPath(
  rotations: readonly RemoteApprovalKeyRotationV1[],
  fromKeyId: string,
  toKeyId: string,
  fromPublicKey?: string,
): RemoteApprovalKeyRotationV1[] | null {
  const path: RemoteApprovalKeyRotationV1[] = [];
  const seen = new Set([fromKeyId]);
  let current = { keyId: fromKeyId, publicKey: fromPublicKey };
  while (current.keyId !== toKeyId) {
    const next = rotations.find(rotation => rotation.fromKeyId === current.keyId);
    if (!next || seen.has(next.toKeyId) || path.length === REMOTE_APPROVAL_MAX_ROTATIONS) return null;
    if (current.publicKey !== undefined && !verifyRemoteApprovalKeyRotation(next, current.publicKey)) return null;
    path.push(next);
    seen.add(next.toKeyId);
    current = { keyId: next.toKeyId, publicKey: next.toPublicKey };
  }
  return path;
}
