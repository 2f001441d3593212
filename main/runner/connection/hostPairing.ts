/**
 * The secret from which every Runner's host key is made. It has to outlive this process, so that a Runner which goes on
 * alone can be taken up again, and no other program may read it: the system's secure storage encrypts it.
 */
import { createHmac, randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { localRunnerHostKeyLabel } from '../../../core-contracts/runner/protocol.ts';
import type { Log } from '../../../shared/log.ts';
import { privateFiles } from '../../shared/files/privateFiles.ts';
import { hostError } from './hostError.ts';

export const LOCAL_RUNNER_PAIRING_FILE = 'local-runner-host-pairing.bin';
const PREFIX = 'vesk-runner-pairing:v1:';
const SECRET = /^[0-9a-f]{64}$/;
const INSTANCE_ID = /^[0-9a-f]{32}$/;

export type SessionPairingReason =
  | 'development_ephemeral'
  | 'secure_storage_unavailable'
  | 'secure_storage_plaintext_backend'
  | 'pairing_file_invalid'
  | 'secure_storage_read_failed'
  | 'secure_storage_write_failed';

export interface LocalRunnerPairing {
  /** `session_memory`: a Runner that outlives this process can't be taken up again. */
  mode: 'secure_storage' | 'session_memory';
  reason: SessionPairingReason | null;
  newInstanceId(): string;
  deriveHostKey(instanceId: string): string;
}

/** The system's secure storage. */
export interface PairingStorage {
  isEncryptionAvailable(): boolean;
  /** Whether the system would only scramble with a key that everybody knows. */
  isPlainText(): boolean;
  encryptString(text: string): Uint8Array;
  decryptString(bytes: Uint8Array): string;
}

export interface PairingInput {
  userData: string;
  isPackaged: boolean;
  env: NodeJS.ProcessEnv;
  secureStorage: PairingStorage | null;
  log: Pick<Log, 'warn'>;
}

export function deriveLocalRunnerHostKey(secret: Uint8Array, instanceId: string): string {
  if (!INSTANCE_ID.test(instanceId)) {
    throw hostError('runner_instance_invalid', { message: 'invalid Runner instance id' });
  }
  return createHmac('sha256', secret).update(localRunnerHostKeyLabel(instanceId)).digest('hex');
}

const pairing = (secret: Uint8Array, reason: SessionPairingReason | null): LocalRunnerPairing => ({
  mode: reason === null ? 'secure_storage' : 'session_memory',
  reason,
  newInstanceId: () => randomBytes(16).toString('hex'),
  deriveHostKey: instanceId => deriveLocalRunnerHostKey(secret, instanceId),
});

/** Whatever goes wrong with the storage, there is a pairing, at worst for this session alone. */
export function createLocalRunnerPairing(input: PairingInput): LocalRunnerPairing {
  const stored = storedSecret(input);
  return 'secret' in stored
    ? pairing(Buffer.from(stored.secret, 'hex'), null)
    : pairing(randomBytes(32), stored.reason);
}

type Stored = { secret: string } | { reason: SessionPairingReason };

function storedSecret(input: PairingInput): Stored {
  const { userData, isPackaged, env, secureStorage, log } = input;
  if (!isPackaged && env['VESKBRELL_DEV_EPHEMERAL_PAIRING'] === '1') return { reason: 'development_ephemeral' };
  try {
    if (!secureStorage?.isEncryptionAvailable()) return { reason: 'secure_storage_unavailable' };
    if (secureStorage.isPlainText()) return { reason: 'secure_storage_plaintext_backend' };
  } catch {
    return { reason: 'secure_storage_unavailable' };
  }

  const path = join(userData, LOCAL_RUNNER_PAIRING_FILE);
  const held = privateFiles.readText(path, 'own');
  // A file that is there is never replaced: a Runner that goes on alone may need it another day.
  if (held.state === 'found') {
    const line = held.text.trim();
    if (!line.startsWith(PREFIX)) return { reason: 'pairing_file_invalid' };
    try {
      const secret = secureStorage.decryptString(Buffer.from(line.slice(PREFIX.length), 'base64')).trim();
      return SECRET.test(secret) ? { secret } : { reason: 'pairing_file_invalid' };
    } catch {
      return unread();
    }
  }
  if (held.state === 'unreadable') {
    if (held.code !== 'not_a_file' && held.code !== 'foreign_owner') return unread();
    log.warn('Local Runner pairing file is not a regular file of this user; pairing for this session only.');
    return { reason: 'pairing_file_invalid' };
  }

  const secret = randomBytes(32).toString('hex');
  try {
    privateFiles.writeText(path, `${PREFIX}${Buffer.from(secureStorage.encryptString(secret)).toString('base64')}\n`);
    return { secret };
  } catch {
    log.warn('Local Runner pairing secret could not be stored; pairing for this session only.');
    return { reason: 'secure_storage_write_failed' };
  }

  function unread(): Stored {
    log.warn('Local Runner pairing secret could not be read from secure storage; pairing for this session only.');
    return { reason: 'secure_storage_read_failed' };
  }
}
