/** Signs for the Runner, which never holds the device's key. What is signed is put together here, never taken as it comes. */
import { DEVICE_ROUTES_BASE } from '../../../core-contracts/device-node/routes.ts';
import { buildDesktopDeviceRequestProofPayload } from '../../../core-contracts/device-node/signedTexts.ts';
import { DEVICE_SIGNATURE_HEADERS } from '../../../core-contracts/headers.ts';
import { isOpaqueRunnerId } from '../../../core-contracts/runner/forms.ts';
import {
  IDENTITY_SIGN_RATE_PER_MINUTE,
  IDENTITY_SIGN_SKEW_MS,
  RUNNER_ATTESTATION_LABEL,
} from '../../../core-contracts/runner/relay.ts';
import type { LocalRunnerTransport } from '../../../core-contracts/runner/settings.ts';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { RateLimiter } from '../../../shared/rateLimiter.ts';
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import { digest } from '../../../shared/reading/values.ts';
import { sha256Hex } from '../../device-node/keys/coreDeviceSignatures.ts';
import { type DeviceIdentity, signDevicePayload } from '../../device-node/keys/deviceIdentityCore.ts';
import { hostError } from '../connection/hostError.ts';

export interface RunnerSigningOptions {
  device(): DeviceIdentity;
  credentials(): { userToken: string | null; deviceToken: string | null };
  transport: LocalRunnerTransport;
  clock?: Clock;
}

const NONCE = /^[A-Za-z0-9_-]{16,128}$/;
const TAIL = /^[A-Za-z0-9/_.:-]{1,300}$/;
const text = (value: unknown) => (typeof value === 'string' ? value : '');
const lowerCase = (headers: Readonly<Record<string, string>>) =>
  Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]));
const isDevicePath = (path: string) =>
  path.startsWith(DEVICE_ROUTES_BASE) && TAIL.test(path.slice(DEVICE_ROUTES_BASE.length)) && !path.includes('..');

export function createRunnerSigning({ device, credentials, transport, clock = systemClock }: RunnerSigningOptions) {
  const limiter = new RateLimiter(IDENTITY_SIGN_RATE_PER_MINUTE);

  function payloadOf(asked: JsonRecord, purpose: unknown, nonce: string, signedAtMs: number): string {
    const { deviceId } = device();
    if (purpose === 'device_request_proof') {
      const method = text(asked['method']).toUpperCase();
      const [path, bodyDigest] = [text(asked['path']), digest(asked['bodyDigest'])];
      if (method !== 'GET' && method !== 'POST') throw hostError('sign_method_invalid');
      if (!isDevicePath(path)) throw hostError('sign_path_invalid');
      if (bodyDigest === undefined) throw hostError('sign_digest_invalid');
      return buildDesktopDeviceRequestProofPayload({ deviceId, method, path, bodyDigest, signedAtMs, nonce });
    }
    if (purpose !== 'runner_attestation') throw hostError('sign_purpose_unsupported');
    const { runnerInstanceId } = asked;
    if (!isOpaqueRunnerId(runnerInstanceId)) throw hostError('sign_runner_instance_invalid');
    return [RUNNER_ATTESTATION_LABEL, deviceId, runnerInstanceId, nonce, signedAtMs].join('|');
  }

  function signForRunner(params: unknown, purpose = isRecord(params) ? params['purpose'] : undefined) {
    if (!isRecord(params)) throw hostError('sign_request_invalid');
    if (!limiter.take()) throw hostError('sign_rate_limited');
    const sent = params['signedAtMs'];
    const signedAtMs = typeof sent === 'number' || text(sent) !== '' ? Number(sent) : Number.NaN;
    if (!Number.isSafeInteger(signedAtMs) || Math.abs(clock.now() - signedAtMs) > IDENTITY_SIGN_SKEW_MS) {
      throw hostError('sign_timestamp_out_of_window');
    }
    const nonce = text(params['nonce']);
    if (!NONCE.test(nonce)) throw hostError('sign_nonce_invalid');
    const payload = payloadOf(params, purpose, nonce, signedAtMs);
    const { deviceId, privateKeyPem } = device();
    const signature = signDevicePayload(privateKeyPem, payload);
    return { signed: { deviceId, signature, payloadDigest: sha256Hex(payload) }, signedAtMs, nonce };
  }

  return {
    'identity.sign': (params: unknown) => signForRunner(params).signed,

    /** All headers of a request, tokens too: for a Runner that was switched to speak with Core itself. */
    'signer.signRequest'(params: unknown) {
      if (transport !== 'runner_direct') throw hostError('signer_host_relay_only');
      if (!isRecord(params)) throw hostError('sign_request_invalid');
      const { userToken, deviceToken } = credentials();
      if (!userToken || !deviceToken) throw hostError('signer_not_signed_in');
      const { signed, signedAtMs, nonce } = signForRunner(params, 'device_request_proof');
      const { deviceId, signature } = signed;
      return {
        headers: {
          authorization: `Bearer ${userToken}`,
          ...lowerCase({
            [DEVICE_SIGNATURE_HEADERS.deviceId]: deviceId,
            [DEVICE_SIGNATURE_HEADERS.deviceToken]: deviceToken,
            [DEVICE_SIGNATURE_HEADERS.signedAt]: String(signedAtMs),
            [DEVICE_SIGNATURE_HEADERS.nonce]: nonce,
            [DEVICE_SIGNATURE_HEADERS.signature]: signature,
          }),
        },
      };
    },
  };
}
