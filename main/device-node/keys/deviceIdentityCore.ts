/** This computer's key pair: how it is made, named and used. */
import { createHash, createPrivateKey, createPublicKey, generateKeyPairSync, type KeyObject, sign } from 'node:crypto';

/** @public */
export { buildDeviceAuthPayload } from '../../../core-contracts/device-node/signedTexts.ts';

export interface DeviceIdentity {
  /** SHA-256 of the raw public key, as hexadecimal digits. */
  deviceId: string;
  /** SPKI. */
  publicKeyPem: string;
  /** PKCS #8. */
  privateKeyPem: string;
}

/** What stands before the 32 bytes of an Ed25519 key in its SPKI form. */
const SPKI_PREFIX = Buffer.from('302a300506032b6570032100', 'hex');

export const base64UrlEncode = (bytes: Uint8Array): string => Buffer.from(bytes).toString('base64url');
/** Padding may be there. */
export const base64UrlDecode = (text: string): Buffer => Buffer.from(text, 'base64url');

/** The 32 bytes of an Ed25519 key; of any other key its whole SPKI form. */
export function derivePublicKeyRaw(publicKeyPem: string): Buffer {
  const der = createPublicKey(publicKeyPem).export({ type: 'spki', format: 'der' });
  const isEd25519 = der.length === SPKI_PREFIX.length + 32 && der.subarray(0, SPKI_PREFIX.length).equals(SPKI_PREFIX);
  return isEd25519 ? der.subarray(SPKI_PREFIX.length) : der;
}

export const fingerprintPublicKey = (publicKeyPem: string): string =>
  createHash('sha256').update(derivePublicKeyRaw(publicKeyPem)).digest('hex');

/** @public */
export const publicKeyRawBase64UrlFromPem = (publicKeyPem: string): string =>
  base64UrlEncode(derivePublicKeyRaw(publicKeyPem));

/** Throws for a raw key of another length. */
export const publicKeyFromRaw = (raw: Uint8Array): KeyObject =>
  createPublicKey({ key: Buffer.concat([SPKI_PREFIX, raw]), format: 'der', type: 'spki' });

export const generateIdentity = (): DeviceIdentity => identityOf(generateKeyPairSync('ed25519').privateKey);

/** Everything follows from the private key. Null for a key that cannot sign for a device; throws for none at all. */
export function identityOfPrivateKey(privateKeyPem: string): DeviceIdentity | null {
  const key = createPrivateKey(privateKeyPem);
  return key.asymmetricKeyType === 'ed25519' ? identityOf(key) : null;
}

function identityOf(privateKey: KeyObject): DeviceIdentity {
  const publicKeyPem = String(createPublicKey(privateKey).export({ type: 'spki', format: 'pem' }));
  const privateKeyPem = String(privateKey.export({ type: 'pkcs8', format: 'pem' }));
  return { deviceId: fingerprintPublicKey(publicKeyPem), publicKeyPem, privateKeyPem };
}

/** 86 characters of base64url. */
export const signDevicePayload = (privateKeyPem: string, payload: string): string =>
  base64UrlEncode(sign(null, Buffer.from(payload, 'utf8'), createPrivateKey(privateKeyPem)));
