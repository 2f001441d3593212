/** Where this computer's key rests, and how it moves to another computer. */
import { readFileSync, statSync } from 'node:fs';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { sameJson } from '../../../shared/json.ts';
import type { Log } from '../../../shared/log.ts';
import { isRecord, type JsonRecord, own, record } from '../../../shared/reading/read.ts';
import { is, text } from '../../../shared/reading/values.ts';
import { privateFiles } from '../../shared/files/privateFiles.ts';
import { DEVICE_PRIVATE_KEY_SECRET, type Secrets } from '../../shared/stores/secrets.ts';
import {
  type DeviceIdentity,
  fingerprintPublicKey,
  generateIdentity,
  identityOfPrivateKey,
} from './deviceIdentityCore.ts';

export {
  /** @public */
  buildDesktopDeviceRequestProofPayload,
  buildDeviceRegistrationProofPayload,
} from '../../../core-contracts/device-node/signedTexts.ts';
export {
  /** @public */
  base64UrlDecode,
  /** @public */
  buildDeviceAuthPayload,
  type DeviceIdentity,
  /** @public */
  publicKeyRawBase64UrlFromPem,
  signDevicePayload,
} from './deviceIdentityCore.ts';

export interface IdentityStorage {
  /** Holds the public fields, and the private key only while the system can encrypt nothing. */
  path: string;
  secrets: Pick<Secrets, 'encryptSecretForStore' | 'inspectStoredSecret' | 'setStoredSecret' | 'clearStoredSecret'>;
  /** The isolated test of the interface: the key lives as long as the process. */
  memoryOnly: boolean;
  log: Log;
  clock?: Clock;
  files?: Pick<typeof privateFiles, 'readJson' | 'writeJson'>;
}

/**
 * Always gives an identity to work with. The stored key decides: the public fields around it are written anew when they
 * are missing, damaged or another key's. Only where no key is left does this computer become a new device.
 */
export function loadOrCreateDeviceIdentity(storage: IdentityStorage): DeviceIdentity {
  const { path, secrets, log, files = privateFiles } = storage;
  if (storage.memoryOnly) return generateIdentity();

  const file = files.readJson(path);
  const fields = file.state === 'found' && isRecord(file.value) ? file.value : {};
  const version = own(fields, 'version');
  const isOtherVersion = version !== undefined && version !== 1;
  const inFile = isOtherVersion ? null : readableIdentity(own(fields, 'privateKeyPem'));
  const stored = secrets.inspectStoredSecret(DEVICE_PRIVATE_KEY_SECRET);
  if (!inFile && stored.state === 'locked') {
    // The key is still there. A new one in its place would cost the registration and all that hangs on it.
    log.warn('The device key cannot be read now; this computer uses a temporary identity until the next start.');
    return generateIdentity();
  }
  const inStore = stored.state === 'found' && !isOtherVersion ? readableIdentity(stored.secret) : null;
  const identity = inFile ?? inStore;
  if (!identity) {
    if (file.state === 'unreadable') log.error('Failed to load identity, generating new one', file.code);
    return create(storage);
  }

  const { deviceId } = identity;
  const told = own(fields, 'deviceId');
  if (typeof told === 'string' && told !== deviceId) {
    log.warn('deviceId mismatch, updating', { stored: told, derived: deviceId });
  } else {
    log.info(`Loaded existing device identity: ${shortId(identity)}`);
  }
  const created = own(fields, 'createdAtMs');
  keep(storage, identity, fields, typeof created === 'number' ? created : undefined);
  return identity;
}

function create(storage: IdentityStorage): DeviceIdentity {
  const identity = generateIdentity();
  if (keep(storage, identity)) storage.log.info(`Generated new device identity: ${shortId(identity)}`);
  return identity;
}

/** False when the file cannot be written. An encrypted key gives the same device at the next start all the same. */
function keep(storage: IdentityStorage, identity: DeviceIdentity, present: JsonRecord = {}, createdAtMs?: number) {
  const wanted = fileOf(storage, identity, encryptKey(storage, identity), createdAtMs);
  if (sameJson(present, wanted)) return true;
  try {
    (storage.files ?? privateFiles).writeJson(storage.path, wanted);
    return true;
  } catch (error) {
    storage.log.error('The device identity cannot be written', error);
    return false;
  }
}

/** Whether the secret store now holds the key in a form that reads again. Only then may it leave the file. */
function encryptKey({ secrets }: IdentityStorage, { privateKeyPem }: DeviceIdentity): boolean {
  const holdsIt = () => {
    const stored = secrets.inspectStoredSecret(DEVICE_PRIVATE_KEY_SECRET);
    return stored.state === 'found' && stored.secret === privateKeyPem.trim();
  };
  if (holdsIt()) return true;
  // Without a working encryption, storing would only delete what is there.
  if (secrets.inspectStoredSecret(DEVICE_PRIVATE_KEY_SECRET).state === 'locked') return false;
  if (secrets.encryptSecretForStore(privateKeyPem) === null) return false;
  secrets.setStoredSecret(DEVICE_PRIVATE_KEY_SECRET, privateKeyPem);
  return holdsIt();
}

function fileOf(
  { clock = systemClock }: IdentityStorage,
  identity: DeviceIdentity,
  encrypted: boolean,
  createdAtMs = clock.now(),
) {
  const { deviceId, publicKeyPem, privateKeyPem } = identity;
  return { version: 1, deviceId, publicKeyPem, ...(!encrypted && { privateKeyPem }), createdAtMs };
}

/** The whole identity, private key included, in a file of the user's choice. Throws when it cannot be written. */
export function exportIdentity(storage: IdentityStorage, identity: DeviceIdentity, path: string): void {
  (storage.files ?? privateFiles).writeJson(path, fileOf(storage, identity, false));
  storage.log.info(`Identity exported to: ${path}`);
}

const EXPORTED_MAX_BYTES = 65_536;

/** Takes over an exported identity. When it throws, the one before still stands. */
export function importIdentity(storage: IdentityStorage, path: string): DeviceIdentity {
  const file = statSync(path);
  // Another file, chosen by mistake, may be as large as a disk, and a pipe without end.
  if (!file.isFile() || file.size > EXPORTED_MAX_BYTES) throw new Error('Invalid identity file format');
  const identity = readExported(JSON.parse(readFileSync(path, 'utf8')));
  if (!storage.memoryOnly) replaceStored(storage, identity);
  storage.log.info(`Identity imported: ${shortId(identity)}`);
  return identity;
}

const exportedFields = record({ version: is(1), publicKeyPem: text(), privateKeyPem: text() });

function readExported(value: unknown): DeviceIdentity {
  const fields = exportedFields(value);
  const deviceId = fields && fingerprintPublicKey(fields.publicKeyPem);
  const identity = fields && identityOfPrivateKey(fields.privateKeyPem);
  // Core would refuse every signature of a key that does not belong to the public one.
  if (identity?.deviceId !== deviceId || !identity) throw new Error('Invalid identity file format');
  return identity;
}

function replaceStored(storage: IdentityStorage, identity: DeviceIdentity) {
  const { path, secrets, files = privateFiles } = storage;
  const before = secrets.inspectStoredSecret(DEVICE_PRIVATE_KEY_SECRET);
  const encrypted = encryptKey(storage, identity);
  try {
    files.writeJson(path, fileOf(storage, identity, encrypted));
  } catch (error) {
    if (before.state === 'found') secrets.setStoredSecret(DEVICE_PRIVATE_KEY_SECRET, before.secret);
    else if (before.state !== 'locked') secrets.clearStoredSecret(DEVICE_PRIVATE_KEY_SECRET);
    throw error;
  }
}

function readableIdentity(privateKeyPem: unknown): DeviceIdentity | null {
  try {
    return typeof privateKeyPem === 'string' ? identityOfPrivateKey(privateKeyPem) : null;
  } catch {
    return null;
  }
}

const shortId = ({ deviceId }: DeviceIdentity) => `${deviceId.slice(0, 16)}...`;
