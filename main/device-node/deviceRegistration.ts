/** Makes this computer a device of the signed-in user, by proof of its key, and tells Core that it is there. */
import { deviceRoutes } from '../../core-contracts/device-node/routes.ts';
import { DEVICE_TOKEN, SIGNATURE_NONCE } from '../../core-contracts/device-node/values.ts';
import { systemClock } from '../../shared/clock.ts';
import { deadlineIn, timeLeft } from '../../shared/deadline.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';
import { like } from '../../shared/reading/values.ts';
import type { CoreRequest } from './coreRequest.ts';
import type { DeviceNodeOptions, DeviceNodeState } from './deviceNode.ts';
import { buildDeviceRegistrationProofPayload, type DeviceIdentity, signDevicePayload } from './keys/identity.ts';
import { NativeArtifactError } from './keys/nativeArtifactError.ts';

export const DEVICE_HEARTBEAT_INTERVAL_MS = 60_000;
const BACKOFF_MS = { first: 10_000, max: 600_000 };

/** What a registration and every heartbeat tell Core of this computer. */
export type DeviceRecord = Readonly<Record<string, unknown>>;

export interface RegistrationResult {
  ok: boolean;
  /** Why not, as a code. */
  reason: string | null;
}

export const registrationBackoffMs = (failures: number): number =>
  Math.min(BACKOFF_MS.first * 2 ** Math.min(failures - 1, 10), BACKOFF_MS.max);

const readNonce = like(SIGNATURE_NONCE);
const readToken = like(DEVICE_TOKEN);

export function createDeviceRegistration(node: DeviceNodeOptions, state: DeviceNodeState, request: CoreRequest) {
  const { clock = systemClock, log } = node;
  let running: { userToken: string; deviceId: string; result: Promise<RegistrationResult> } | null = null;

  /** Never throws. Whoever asks while the same attempt is under way gets its result: two would spoil each other's challenge. */
  async function register(device: DeviceRecord): Promise<RegistrationResult> {
    const userToken = node.getUserToken();
    if (userToken === '') return { ok: false, reason: 'not_signed_in' };
    const identity = node.getIdentity();
    const { deviceId } = identity;
    if (running?.userToken === userToken && running.deviceId === deviceId) return running.result;
    if (timeLeft(clock, state.nextRegistrationAt) > 0) {
      return { ok: false, reason: state.registrationError ?? 'desktop_device_registration_backoff' };
    }
    const attempt = { userToken, deviceId, result: attemptFor(userToken, identity, device) };
    running = attempt;
    const result = await attempt.result;
    if (running === attempt) running = null;
    return result;
  }

  async function attemptFor(userToken: string, identity: DeviceIdentity, device: DeviceRecord) {
    const stillMatters = () => node.getUserToken() === userToken && node.getIdentity().deviceId === identity.deviceId;
    try {
      const answer = await proveKey(identity, device, stillMatters);
      // A token of the account before would be presented in the name of the next.
      if (!stillMatters()) throw superseded();
      registered(tokenOf(answer));
      return { ok: true, reason: null };
    } catch (error) {
      const reason = error instanceof NativeArtifactError ? error.code : 'desktop_device_registration_failed';
      if (stillMatters()) failed(reason);
      return { ok: false, reason };
    }
  }

  async function proveKey(identity: DeviceIdentity, device: DeviceRecord, stillMatters: () => boolean) {
    const { deviceId, publicKeyPem, privateKeyPem } = identity;
    const body = { ...device, device_id: deviceId, public_key: publicKeyPem };
    const send = (body: JsonRecord) => request('POST', deviceRoutes.register.path(), { body });
    try {
      return (await send(body)).data;
    } catch (error) {
      const nonce = challengeOf(error);
      if (nonce === undefined) throw error;
      if (!stillMatters()) throw superseded();
      const signedAtMs = clock.now();
      const payload = buildDeviceRegistrationProofPayload({ deviceId, nonce, signedAtMs });
      const proof = { nonce, signature: signDevicePayload(privateKeyPem, payload), signedAt: signedAtMs };
      return (await send({ ...body, registration_proof: proof })).data;
    }
  }

  function registered(deviceToken: string) {
    node.setDeviceToken(deviceToken);
    const again = state.credentialInvalidatedCode !== null;
    state.registrationError = null;
    state.credentialInvalidatedCode = null;
    resetRegistrationBackoff();
    state.lastHeartbeatAt = clock.now();
    log.info(
      again
        ? 'Desktop device registered again with Core after its credential was rejected (key proof verified).'
        : 'Desktop device registered with Core (key proof verified).',
    );
  }

  function failed(code: string) {
    state.registrationError = code;
    const wait = registrationBackoffMs(++state.registrationFailures);
    state.nextRegistrationAt = deadlineIn(clock, wait);
    log.warn(`Desktop device registration failed: ${code}; next attempt in ${Math.round(wait / 1000)}s.`);
  }

  /** Another identity may register at once. */
  function resetRegistrationBackoff(): void {
    state.registrationFailures = 0;
    state.nextRegistrationAt = null;
  }

  /** At most one in each interval, the hub's own included. Never throws. */
  async function heartbeat(device: DeviceRecord): Promise<void> {
    const last = Math.max(state.lastHeartbeatAt, node.lastDeviceHeartbeatAt());
    if (Math.abs(clock.now() - last) < DEVICE_HEARTBEAT_INTERVAL_MS) return;
    // Before it is sent, so that a failed one waits too.
    state.lastHeartbeatAt = clock.now();
    const userToken = node.getUserToken();
    const path = deviceRoutes.heartbeat.path({ deviceId: node.getIdentity().deviceId });
    try {
      await request('POST', path, { body: { ...device, gateway_connected: true } });
      state.lastHeartbeatError = null;
      if (node.getUserToken() === userToken) node.noteDeviceHeartbeat();
    } catch (error) {
      const message = messageOf(error);
      if (message !== state.lastHeartbeatError) log.warn(`Desktop device heartbeat failed: ${message}`);
      state.lastHeartbeatError = message;
    }
  }

  return { register, heartbeat, resetRegistrationBackoff };
}

function challengeOf(error: unknown): string | undefined {
  if (!(error instanceof NativeArtifactError) || error.status !== 428 || !error.detail) return undefined;
  const challenge = own(error.detail, 'challenge');
  return isRecord(challenge) ? readNonce(own(challenge, 'nonce')) : undefined;
}

function tokenOf(answer: unknown): string {
  const fields = isRecord(answer) ? answer : {};
  const token = readToken(own(fields, 'deviceToken') ?? own(fields, 'device_token'));
  if (token !== undefined) return token;
  throw new NativeArtifactError('desktop_device_token_missing', 'VeskBrell did not issue a device token.');
}

const superseded = () =>
  new NativeArtifactError('desktop_device_registration_superseded', 'Another account or identity is in use by now.');
