/** This computer as a device of the signed-in account: what it tells of itself, and when it comes and goes. */
import type {
  DeviceHeartbeatThrottle,
  HeartbeatAnswer,
} from '../../core-adapter/core-access/deviceHeartbeatThrottle.ts';
import { deviceBffRoutes } from '../../core-contracts/device-node/routes.ts';
import { DESKTOP_DEVICE_OWNER_CONFLICT_CODE } from '../../core-contracts/device-node/values.ts';
import { type Clock, pause, systemClock } from '../../shared/clock.ts';
import { createListeners } from '../../shared/listeners.ts';
import { describeAuthFailurePayload } from '../shared/core-requests/desktopAuthIdentity.ts';
import type { FetchJsonOptions, JsonAnswer } from '../shared/core-requests/fetchJson.ts';
import { retryAfterOf } from '../shared/core-requests/userRequests.ts';
import { DEVICE_MODEL_COARSE_FIELD } from '../shared/platform/coarseDeviceModel.ts';
import {
  type DeviceAbilities,
  getDesktopContinuitySupport,
  getDesktopDeviceCapabilities,
  getDesktopDeviceCapabilityStatus,
} from './deviceCapabilities.ts';
import type { DeviceRecord, RegistrationResult } from './deviceRegistration.ts';
import type { DeviceIdentity } from './keys/deviceIdentityCore.ts';

/** Why a registration was made, and so why the device-control grant is read anew. */
export type GrantReason = 'sign_in' | 'device_registered';

export interface DesktopDeviceOptions {
  system: { hostName(): string; platform: NodeJS.Platform; release(): string; appVersion: string };
  /** The desktop may be of another system than the processes. */
  abilities(): Omit<DeviceAbilities, 'platform'> & Partial<Pick<DeviceAbilities, 'platform'>>;
  /** Chip and product family, once known. */
  deviceModel(): string | null;
  getIdentity(): DeviceIdentity;
  getUserToken(): string;
  actions: { register(device: DeviceRecord): Promise<RegistrationResult> };
  throttle: Pick<DeviceHeartbeatThrottle, 'run'>;
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
  bffBaseUrl: string;
  /** A sign-in that Core had ended is over: its badge goes. */
  clearRevocationAlert(): void;
  /** Sends what earlier accounts still owe Core; resolves once it is through. */
  sendQueuedSignOuts(): Promise<unknown>;
  clock?: Clock;
}

/** Core refuses the next account while this desktop still belongs to the one before. */
const SIGN_OUTS_WAIT_MS = 4_000;
const TIMEOUT_MS = 10_000;
const OWNER_CONFLICT = /owner_conflict|another account/i;

export class DesktopDeviceOwnerConflict extends Error {
  readonly code = DESKTOP_DEVICE_OWNER_CONFLICT_CODE;
  constructor() {
    super(
      'This desktop is already linked to another VeskBrell account. Disconnect it there or unpair this device before signing in here.',
    );
  }
}

export function createDesktopDevice(options: DesktopDeviceOptions) {
  const { system, actions, throttle, fetchJson, bffBaseUrl, clock = systemClock } = options;
  const authReady = createListeners<[reason: GrantReason]>();
  let signOuts: Promise<unknown> = Promise.resolve();

  function desktopDeviceMetadata(): DeviceRecord {
    const platform = { darwin: 'macos', win32: 'windows' }[system.platform as string] ?? 'linux';
    const capabilities = getDesktopDeviceCapabilities({ platform: system.platform, ...options.abilities() });
    const deviceModel = options.deviceModel();
    return {
      device_name: `${system.hostName()} (${platform})`,
      platform,
      os_version: system.release(),
      app_version: system.appVersion,
      capabilities,
      capabilities_status: getDesktopDeviceCapabilityStatus(capabilities),
      executor_mode: 'native',
      ...getDesktopContinuitySupport(),
      client_mode: 'desktop',
      gateway_connected: true,
      gateway_session_id: options.getIdentity().deviceId,
      ...(deviceModel && { [DEVICE_MODEL_COARSE_FIELD]: deviceModel }),
    };
  }

  /** Resolves however the registration ends, or an unreachable Core would block the sign-in. Only an owner conflict throws. */
  async function registerDesktopDevice(token: string, reason: GrantReason = 'sign_in'): Promise<void> {
    if (token === '') return;
    if (reason === 'sign_in') {
      options.clearRevocationAlert();
      signOuts = options.sendQueuedSignOuts().catch(() => {});
    }
    await settledWithin(signOuts, SIGN_OUTS_WAIT_MS);
    if (options.getUserToken() !== token) return;
    const result = await actions.register(desktopDeviceMetadata());
    if (result.ok || reason === 'sign_in') authReady.tell(reason);
    if (!result.ok && OWNER_CONFLICT.test(result.reason ?? '')) throw new DesktopDeviceOwnerConflict();
  }

  async function settledWithin(work: Promise<unknown>, ms: number) {
    const settled = new AbortController();
    await Promise.race([work.finally(() => settled.abort()), pause(clock, ms, settled.signal)]);
  }

  const toBff = (method: string, path: string, token: string, body?: DeviceRecord) =>
    fetchJson(bffBaseUrl + path, {
      method,
      headers: { Authorization: `Bearer ${token}`, ...(body && { 'Content-Type': 'application/json' }) },
      ...(body && { body: JSON.stringify(body) }),
      timeoutMs: TIMEOUT_MS,
    });
  const deviceId = () => options.getIdentity().deviceId;

  async function sendDesktopDeviceHeartbeat(token: string): Promise<HeartbeatAnswer> {
    const path = deviceBffRoutes.heartbeat.path({ deviceId: deviceId() });
    const answer = await toBff('POST', path, token, desktopDeviceMetadata());
    const { ok, status, data } = answer;
    const told = { ok, status, retryAfter: retryAfterOf(answer) };
    return ok ? told : { ...told, error: describeAuthFailurePayload(status, data, 'Desktop device heartbeat failed') };
  }

  /** Throws when Core does not confirm. The device token is cleared with the session. */
  async function unregisterDesktopDevice(token: string): Promise<void> {
    const { ok, status, data } = await toBff('DELETE', deviceBffRoutes.unlink.path({ deviceId: deviceId() }), token);
    if (!ok) throw new Error(describeAuthFailurePayload(status, data, 'Desktop device unlink failed'));
  }

  return {
    desktopDeviceMetadata,
    registerDesktopDevice,
    sendDesktopDeviceHeartbeat,
    /** Before the window's reads: at most one a minute, and never a failure of theirs. */
    heartbeatDesktopDevice: (token: string) => throttle.run(token, () => sendDesktopDeviceHeartbeat(token)),
    unregisterDesktopDevice,
    /** A sign-in was made, whatever came of its registration, or the poll has registered this computer. */
    onAuthReady: authReady.add,
  };
}
