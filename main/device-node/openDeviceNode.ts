/** The device node as one piece of the hub: its identity, its way to Core, and what it signs. */
import { hostname, release } from 'node:os';
import { join } from 'node:path';
import { DeviceHeartbeatThrottle } from '../../core-adapter/core-access/deviceHeartbeatThrottle.ts';
import {
  createSessionPlacementHandler,
  SESSION_PLACEMENT_CHANNEL,
} from '../../core-adapter/device-node/sessionPlacement.ts';
import type { Log } from '../../shared/log.ts';
import { CORE_REQUEST_BASES } from '../shared/core-requests/coreAddresses.ts';
import { fetchJson as hubFetchJson } from '../shared/core-requests/fetchJson.ts';
import type { Secrets } from '../shared/stores/secrets.ts';
import { createDesktopDevice, type DesktopDeviceOptions } from './desktopDevice.ts';
import type { DeviceNodeOptions } from './deviceNode.ts';
import { createCoreDeviceSigner, sha256Hex } from './keys/coreDeviceSignatures.ts';
import { type IdentityStorage, loadOrCreateDeviceIdentity } from './keys/identity.ts';
import { createIdentityRequests, type IdentityRequestsOptions } from './keys/identityRequests.ts';
import {
  createJsonFileRemoteApprovalKeyStore,
  createRemoteApprovalKeySource,
  REMOTE_APPROVAL_KEY_BFF_PATH,
} from './keys/remoteApprovalKeySource.ts';
import { NativeArtifactActions } from './nativeArtifactActions.ts';

/** What it asks of the application around the hub. */
export interface DeviceNodePlatform extends Pick<IdentityRequestsOptions, 'boxes'> {
  /** The folder of the application's own files. */
  userData: string;
  appVersion: string;
  /** The isolated test of the interface: no key touches the disk. */
  memoryOnly: boolean;
  log: { identity: Log; device: Log };
}

/** What it asks of the hub's other services. */
export interface DeviceNodeHub
  extends Pick<DesktopDeviceOptions, 'abilities' | 'deviceModel' | 'clearRevocationAlert' | 'sendQueuedSignOuts'> {
  secrets: Secrets;
  /** Core's id of the signed-in user. */
  userId(): string | null;
  currentContextBinding: DeviceNodeOptions['currentContextBinding'];
  bases?: typeof CORE_REQUEST_BASES;
  fetchJson?: typeof hubFetchJson;
}

const DEVICE_TOKEN_SECRET = 'desktopDeviceToken';
const KEY_TIMEOUT_MS = 15_000;

export type OpenDeviceNode = ReturnType<typeof openDeviceNode>;

export function openDeviceNode(platform: DeviceNodePlatform, hub: DeviceNodeHub) {
  const { secrets, userId, bases = CORE_REQUEST_BASES, fetchJson = hubFetchJson } = hub;
  const log = platform.log.device;
  const storage: IdentityStorage = {
    path: join(platform.userData, 'device-identity.json'),
    secrets,
    memoryOnly: platform.memoryOnly,
    log: platform.log.identity,
  };
  const holder = { identity: loadOrCreateDeviceIdentity(storage) };
  const getIdentity = () => holder.identity;
  const getUserToken = () => secrets.getStoredSecret('userToken');
  const throttle = new DeviceHeartbeatThrottle({ sha256Hex, log });

  const actions = new NativeArtifactActions({
    coreBaseUrl: bases.gateway,
    getIdentity,
    getUserToken,
    getDeviceToken: () => secrets.getStoredSecret(DEVICE_TOKEN_SECRET),
    setDeviceToken: token => secrets.setStoredSecret(DEVICE_TOKEN_SECRET, token),
    currentContextBinding: hub.currentContextBinding,
    lastDeviceHeartbeatAt: () => throttle.lastSentAt(),
    noteDeviceHeartbeat: () => throttle.noteSentElsewhere(),
    log,
  });

  const desktop = createDesktopDevice({
    ...hub,
    system: { hostName: hostname, platform: process.platform, release, appVersion: platform.appVersion },
    getIdentity,
    getUserToken,
    actions,
    throttle,
    fetchJson,
    bffBaseUrl: bases.bff,
  });

  async function fetchKey() {
    const token = getUserToken();
    if (token === '') return null;
    const { status, data } = await fetchJson(bases.bff + REMOTE_APPROVAL_KEY_BFF_PATH, {
      headers: { Accept: 'application/json', Authorization: `Bearer ${token}` },
      allowNonJson: true,
      timeoutMs: KEY_TIMEOUT_MS,
    });
    return { status, body: data };
  }

  const identityRequests = createIdentityRequests({ ...platform, holder, storage });
  const placement = createSessionPlacementHandler({ token: getUserToken, baseUrl: bases.bff, fetchJson });

  return {
    /** Read for each request; empty texts where there is none. */
    credentials: () => ({ userToken: getUserToken(), deviceToken: secrets.getStoredSecret(DEVICE_TOKEN_SECRET) }),
    handlers: {
      'identity:get': identityRequests.handleGetIdentity,
      'identity:export': identityRequests.handleExportIdentity,
      'identity:import': identityRequests.handleImportIdentity,
      [SESSION_PLACEMENT_CHANNEL]: (_event: unknown, op: unknown, args: unknown) => placement(op, args),
    },
    /** What the session area asks of Core, for others in this process. */
    sessionPlacement: placement,
    /** Holds the identity in use, which an import replaces. */
    holder,
    actions,
    desktop,
    signer: createCoreDeviceSigner({ identity: getIdentity, userId }),
    remoteApprovalKey: createRemoteApprovalKeySource({
      fetchKey,
      origin: () => new URL(bases.bff).origin,
      store: createJsonFileRemoteApprovalKeyStore(join(platform.userData, 'remote-approval', 'keys.json')),
      log,
    }),
  };
}
