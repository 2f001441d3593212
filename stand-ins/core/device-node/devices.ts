import { createHash, createPublicKey, type KeyObject, randomBytes, verify } from 'node:crypto';
import {
  buildDesktopDeviceRequestProofPayload,
  buildDeviceRegistrationProofPayload,
} from '../../../core-contracts/device-node/signedTexts.ts';
import {
  DESKTOP_DEVICE_OWNER_CONFLICT_CODE,
  DEVICE_TOKEN_PREFIX,
  SIGNATURE_NONCE,
} from '../../../core-contracts/device-node/values.ts';
import { DEVICE_SIGNATURE_HEADERS } from '../../../core-contracts/headers.ts';
import type { Clock } from '../../../shared/clock.ts';
import type { Log } from '../../../shared/log.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { type Accounts, type AskedByUser, header, iso, secret } from '../server/accounts.ts';
import { type Gate, Reply, refuse } from '../server/handlers.ts';
import type { Records } from '../server/records.ts';

/** How Core names the node of a device. */
export const nodeIdOf = ({ deviceId }: Pick<Device, 'deviceId'>) => `device_node_${sha256(deviceId).slice(0, 32)}`;

export interface Device {
  deviceId: string;
  /** SPKI, as PEM. */
  publicKey: string;
  /** Null for a device that was unlinked. */
  userId: string | null;
  sessionId: string | null;
  tokenDigest: string | null;
  /** What it told of itself last. */
  told: JsonRecord;
  registeredAt: string;
  lastSeenAt: string;
}

/** A request that a registered device of the signed-in user has signed. */
export interface AskedByDevice extends AskedByUser {
  device: Device;
}

export type Devices = ReturnType<typeof openDevices>;

const sha256 = (text: string | Buffer) => createHash('sha256').update(text).digest('hex');

export function openDevices(of: { records: Records; accounts: Accounts; clock: Clock; log: Log }) {
  const { records, accounts, clock, log } = of;
  const devices = records.listed<Device>('devices');
  const challenges = new Map<string, string>();
  const usedNonces = new Set<string>();

  /**
   * Whether the device's key signed this text. `what` names the signature in the refusal, and the log shows the text
   * that would have been right.
   */
  function checkSignature(
    what: string,
    of: { publicKey: string; text: string | null; signature: unknown; nonce: unknown },
  ): Reply | null {
    const refused = (why: string) => {
      log.warn(`Refused the ${what}: ${why}`);
      return refuse(401, 'device_signature_invalid', `The ${what} was refused: ${why}`);
    };
    if (typeof of.nonce !== 'string' || !SIGNATURE_NONCE.test(of.nonce)) return refused('its nonce is malformed.');
    if (usedNonces.has(of.nonce)) return refused('its nonce was used before.');
    const signature = typeof of.signature === 'string' ? Buffer.from(of.signature, 'base64url') : Buffer.alloc(0);
    if (of.text === null || !verify(null, Buffer.from(of.text), of.publicKey, signature)) {
      return refused(`the device key did not sign "${of.text}".`);
    }
    usedNonces.add(of.nonce);
    return null;
  }

  const signed: Gate<AskedByDevice> = request => {
    const asked = accounts.signedIn(request);
    if (asked instanceof Reply) return asked;
    const given = Object.fromEntries(
      Object.entries(DEVICE_SIGNATURE_HEADERS).map(([key, name]) => [key, header(request, name) ?? '']),
    ) as Record<keyof typeof DEVICE_SIGNATURE_HEADERS, string>;
    const device = devices.get(given.deviceId);
    if (!device?.tokenDigest || device.userId !== asked.account.userId) {
      return refuse(401, 'device_not_registered', 'This device is not registered for the account.');
    }
    if (sha256(given.deviceToken) !== device.tokenDigest) {
      return refuse(401, 'device_token_invalid', 'The device token is not the one that this device was given.');
    }
    const text = buildDesktopDeviceRequestProofPayload({
      deviceId: device.deviceId,
      method: request.method,
      path: request.path,
      bodyDigest: sha256(request.bytes),
      signedAtMs: Number(given.signedAt),
      nonce: given.nonce,
    });
    const { publicKey } = device;
    const refused = checkSignature('request signature', { ...given, publicKey, text });
    return refused ?? { ...asked, device };
  };

  const put = (device: Device) => devices.put(device.deviceId, device);
  const unlink = (device: Device) => put({ ...device, userId: null, sessionId: null, tokenDigest: null });

  return {
    signed,
    checkSignature,
    get: devices.get,
    of: (userId: string) => devices.all().filter(one => one.userId === userId),
    /** The device of the account that Core knows by this name of a node. */
    ofNode: (nodeId: unknown, userId: string) =>
      devices.all().find(one => {
        return one.userId === userId && nodeId === nodeIdOf(one);
      }),
    unlink,
    /** An offline sign-out never unlinks the device itself: its account would keep the next one out. */
    unlinkSession(sessionId: string) {
      for (const device of devices.all()) if (device.sessionId === sessionId) unlink(device);
    },
    seen: (device: Device, told: JsonRecord) => put({ ...device, told, lastSeenAt: iso(clock.now()) }),

    register(request: AskedByUser): Reply {
      const { device_id: deviceId, public_key: publicKey, registration_proof: proof, ...told } = request.body;
      const key = readKey(publicKey);
      if (typeof deviceId !== 'string' || !key || sha256(key.raw) !== deviceId) {
        return refuse(400, 'device_identity_invalid', 'The device id is not the digest of the public key.');
      }
      const found = devices.get(deviceId);
      if (found?.userId && found.userId !== request.account.userId) {
        return refuse(409, DESKTOP_DEVICE_OWNER_CONFLICT_CODE, 'This desktop is linked to another account.');
      }
      const { nonce, signature, signedAt } = (proof ?? {}) as JsonRecord;
      const challenge = challenges.get(deviceId);
      challenges.delete(deviceId);
      if (!proof || !challenge || nonce !== challenge) {
        const next = randomBytes(24).toString('base64url');
        challenges.set(deviceId, next);
        return refuse(428, 'device_registration_proof_required', 'Prove that the device holds its key.', {
          challenge: { nonce: next },
        });
      }
      const text = buildDeviceRegistrationProofPayload({ deviceId, nonce: challenge, signedAtMs: Number(signedAt) });
      const refused = checkSignature('registration proof', { publicKey: key.pem, text, signature, nonce });
      if (refused) return refused;
      const deviceToken = secret(DEVICE_TOKEN_PREFIX);
      const now = iso(clock.now());
      put({
        deviceId,
        publicKey: key.pem,
        userId: request.account.userId,
        sessionId: request.session.sessionId,
        tokenDigest: sha256(deviceToken),
        told,
        registeredAt: found?.registeredAt ?? now,
        lastSeenAt: now,
      });
      return new Reply(200, { ok: true, deviceToken });
    },
  };
}

function readKey(pem: unknown): { pem: string; raw: Buffer } | null {
  try {
    const key: KeyObject = createPublicKey(String(pem));
    if (key.asymmetricKeyType !== 'ed25519') return null;
    return {
      pem: String(key.export({ type: 'spki', format: 'pem' })),
      raw: Buffer.from(key.export({ format: 'jwk' }).x!, 'base64url'),
    };
  } catch {
    return null;
  }
}
