/** Decides which remote-approval key of Core may be pinned into the Local Runner, and remembers the one that was. */
import { dirname } from 'node:path';
import { deviceBffRoutes } from '../../../core-contracts/device-node/routes.ts';
import { REMOTE_APPROVAL_KEY_UNAVAILABLE_CODE } from '../../../core-contracts/device-node/values.ts';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { type Log, silentLog } from '../../../shared/log.ts';
import { isRecord, type JsonRecord, or, own, record } from '../../../shared/reading/read.ts';
import { number, text } from '../../../shared/reading/values.ts';
import { privateFiles } from '../../shared/files/privateFiles.ts';
import {
  parseRemoteApprovalKeyResponse,
  type RemoteApprovalKeyRotationV1,
  type RemoteApprovalPublicKeyV1,
  remoteApprovalKeyIdOf,
  remoteApprovalRotationPath,
} from './remoteApprovalKey.ts';

export const REMOTE_APPROVAL_KEY_BFF_PATH = deviceBffRoutes.remoteApprovalKey.path();

export interface RemoteApprovalPin {
  keyId: string;
  publicKey: string;
  pinnedAt: number;
}

/** What is remembered for each Core. */
export interface RemoteApprovalKeyStore {
  get(origin: string): RemoteApprovalPin | null;
  /** Throws when it cannot be written. */
  set(origin: string, pin: RemoteApprovalPin): void;
}

export type RemoteApprovalKeyPlan =
  | {
      state: 'pin';
      key: RemoteApprovalPublicKeyV1;
      rotations: RemoteApprovalKeyRotationV1[];
      trust: 'first_use' | 'same' | 'rotated';
    }
  | {
      state: 'none';
      reason:
        | 'request_failed'
        | 'signed_out'
        | 'route_missing'
        | 'key_unavailable'
        | 'response_invalid'
        | 'key_discontinuous';
    };

export interface RemoteApprovalKeySourceOptions {
  /** Core's answer to the user's own session; null when nobody is signed in. */
  fetchKey(): Promise<{ status: number; body: unknown } | null>;
  /** The Core that the key belongs to. */
  origin(): string;
  store: RemoteApprovalKeyStore;
  log?: Pick<Log, 'info' | 'warn'>;
  clock?: Clock;
}

type Refused = Extract<RemoteApprovalKeyPlan, { state: 'none' }>['reason'];
const none = (reason: Refused): RemoteApprovalKeyPlan => ({ state: 'none', reason });

export function createRemoteApprovalKeySource(options: RemoteApprovalKeySourceOptions) {
  const { fetchKey, origin, store, log = silentLog, clock = systemClock } = options;

  /** Only a pin that cannot be read or written throws. */
  async function resolve(): Promise<RemoteApprovalKeyPlan> {
    let answer: Awaited<ReturnType<typeof fetchKey>>;
    try {
      answer = await fetchKey();
    } catch {
      return none('request_failed');
    }
    const refused = refusalOf(answer);
    if (refused) return none(refused);
    const read = parseRemoteApprovalKeyResponse(answer?.body);
    if (!read) return none('response_invalid');
    const { key, rotations } = read;
    const pin = (trust: 'first_use' | 'same' | 'rotated'): RemoteApprovalKeyPlan => {
      const { keyId, publicKey } = key;
      if (trust !== 'same') store.set(origin(), { keyId, publicKey, pinnedAt: clock.now() });
      return { state: 'pin', key, rotations, trust };
    };

    const known = store.get(origin());
    if (!known || remoteApprovalKeyIdOf(known.publicKey) !== known.keyId) {
      const plan = pin('first_use');
      log.info(`Remote approval: trusting Core key ${key.keyId} on first use.`);
      return plan;
    }
    if (known.keyId === key.keyId) return pin('same');
    const steps = remoteApprovalRotationPath(rotations, known.keyId, key.keyId, known.publicKey);
    if (!steps) {
      log.warn(
        `Remote approval: Core key ${key.keyId} is not reachable from the pinned ${known.keyId} through signed rotations; not pinned (remote_approval_key_discontinuous).`,
      );
      return none('key_discontinuous');
    }
    const plan = pin('rotated');
    log.info(`Remote approval: Core key rotated ${known.keyId} → ${key.keyId} (${steps.length} step(s)).`);
    return plan;
  }

  return { resolve };
}

function refusalOf(answer: { status: number; body: unknown } | null): Refused | null {
  if (!answer || answer.status === 401) return 'signed_out';
  const { status, body } = answer;
  const code = isRecord(body) ? own(body, 'code') : undefined;
  if ([404, 405, 501].includes(status) && (code ?? '') === '') return 'route_missing';
  if (status === 503 && code === REMOTE_APPROVAL_KEY_UNAVAILABLE_CODE) return 'key_unavailable';
  return status === 200 ? null : 'request_failed';
}

const readPin = record({ keyId: text(), publicKey: text(), pinnedAt: or(number(), 0) });

/**
 * A private file in a private folder: an object by Core origin. One that is no such object counts as empty. While it can't be
 * read at all, both throw: else the next key would be trusted as the first.
 */
export function createJsonFileRemoteApprovalKeyStore(
  path: string,
  files: Pick<typeof privateFiles, 'readToChange' | 'writeJson' | 'makeFolder'> = privateFiles,
): RemoteApprovalKeyStore {
  const all = (): JsonRecord => {
    const value = files.readToChange(path);
    return isRecord(value) ? value : {};
  };
  return {
    get: origin => readPin(own(all(), origin)) ?? null,
    set(origin, { keyId, publicKey, pinnedAt }) {
      files.makeFolder(dirname(path));
      files.writeJson(path, { ...all(), [origin]: { keyId, publicKey, pinnedAt } });
    },
  };
}
