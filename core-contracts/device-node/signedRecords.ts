import { exact, type Read, type Reader } from '../../shared/reading/read.ts';
import { digest, int, is, like } from '../../shared/reading/values.ts';
import { CHAT_ORIGIN_ATTESTATION_V1_VERSION, NATIVE_APPROVAL_SIGNATURE_V1_VERSION } from './signedTexts.ts';
import { SIGNATURE_NONCE } from './values.ts';

const proof = {
  deviceId: digest,
  signedAt: int(1),
  nonce: like(SIGNATURE_NONCE),
  signature: like(/^[A-Za-z0-9_-]{80,90}={0,2}$/),
};

const nativeApproval = exact({ version: is(NATIVE_APPROVAL_SIGNATURE_V1_VERSION), ...proof, reviewDigest: digest });
/** This device says that its user approved a review in a native box. */
export type NativeApprovalSignatureV1 = Read<typeof nativeApproval>;

const chatOrigin = exact({ version: is(CHAT_ORIGIN_ATTESTATION_V1_VERSION), ...proof, attachmentsDigest: digest });
/** This device says that it sent a chat message with just these attachments. */
export type ChatOriginAttestationV1 = Read<typeof chatOrigin>;

const test =
  <T>(read: Reader<T>) =>
  (value: unknown): value is T =>
    read(value) !== undefined;

export const isNativeApprovalSignature = test(nativeApproval);
export const isChatOriginAttestation = test(chatOrigin);
