/** The proof that a request comes from this registered desktop. Sending is the caller's. */
import { randomBytes } from 'node:crypto';
import { DEVICE_ROUTES_BASE, signedDeviceRoutes } from '../../../core-contracts/device-node/routes.ts';
import { buildDesktopDeviceRequestProofPayload } from '../../../core-contracts/device-node/signedTexts.ts';
import { DEVICE_SIGNATURE_HEADERS } from '../../../core-contracts/headers.ts';
import { leadsWhereItReads } from '../../../core-contracts/routes.ts';
import { sha256Hex } from './coreDeviceSignatures.ts';
import { base64UrlEncode, type DeviceIdentity, signDevicePayload } from './deviceIdentityCore.ts';
import { NativeArtifactError } from './nativeArtifactError.ts';

export interface RequestToSign {
  identity: DeviceIdentity;
  deviceToken: string;
  method: string;
  /** With its query, exactly as it follows the base address. */
  path: string;
  /** The very text that is sent; empty when there is no body. */
  bodyText: string;
  signedAtMs: number;
}

const { importFolder, importFolderAgain } = signedDeviceRoutes;

export const isDeviceRoute = (path: string): boolean => path.startsWith(DEVICE_ROUTES_BASE) && leadsWhereItReads(path);
export const isFolderImportRoute = (path: string): boolean =>
  importFolder.accepts(path) || importFolderAgain.accepts(path);

/** The five headers. Throws for a path that this device has no business to sign, and without a device token. */
export function signDeviceRequest(request: RequestToSign): Record<string, string> {
  const { identity, deviceToken, method, path, bodyText, signedAtMs } = request;
  if (!isDeviceRoute(path) && !isFolderImportRoute(path)) throw notADeviceRoute();
  if (deviceToken === '') {
    throw new NativeArtifactError('desktop_device_not_registered', 'This desktop is not registered.');
  }
  const { deviceId, privateKeyPem } = identity;
  const nonce = base64UrlEncode(randomBytes(18));
  const bodyDigest = sha256Hex(bodyText);
  const payload = buildDesktopDeviceRequestProofPayload({ deviceId, method, path, bodyDigest, signedAtMs, nonce });
  return {
    [DEVICE_SIGNATURE_HEADERS.deviceId]: deviceId,
    [DEVICE_SIGNATURE_HEADERS.deviceToken]: deviceToken,
    [DEVICE_SIGNATURE_HEADERS.signedAt]: String(signedAtMs),
    [DEVICE_SIGNATURE_HEADERS.nonce]: nonce,
    [DEVICE_SIGNATURE_HEADERS.signature]: signDevicePayload(privateKeyPem, payload),
  };
}

export const notADeviceRoute = (message = 'Only Desktop device routes can be signed.'): NativeArtifactError =>
  new NativeArtifactError('desktop_device_path_invalid', message);
