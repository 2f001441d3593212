/** Tokens and keys in the settings store, only ever in the form that the system's secure storage encrypted. */
import { randomBytes } from 'node:crypto';
import type { Log } from '../../../shared/log.ts';
import { deleteRetiredStoreKeys } from '../platform/retiredSettings.ts';
import type { KeyValueStore } from './keyValueStore.ts';
import { LocalFolderImportError } from './localFolderImportError.ts';

/** A stored value without it is a plain one, written by an earlier build. */
export const ENCRYPTED_STORE_SECRET_PREFIX = 'os-encrypted:v1:';
const PLAIN_KEY_PREFIX = 'plain:v1:';

/** This computer's own key outlives every account and clearing: without it Core would know a new device. */
export const DEVICE_PRIVATE_KEY_SECRET = 'devicePrivateKeyPem';
const FOLDER_KEY = 'localFolderRootKey';

/** The string encryption of the system's secure storage. */
export interface StringEncryption {
  /** False also where the system would only scramble the text with a key that everybody knows. */
  available(): boolean;
  encrypt(text: string): Uint8Array;
  decrypt(bytes: Uint8Array): string;
}

export interface SecretsOptions {
  store: KeyValueStore;
  encryption: StringEncryption;
  /** The isolated test of the interface: no credential is read from the disk or written to it. */
  memoryOnly: boolean;
  log: Log;
}

/**
 * What the store itself holds, whatever is kept in memory. A `locked` secret may read again another day and must not be
 * replaced; a `damaged` one never will, since the encryption works and cannot read it.
 */
export type StoredSecret = { state: 'missing' | 'locked' | 'damaged' } | { state: 'found'; secret: string };

export type Secrets = ReturnType<typeof createSecrets>;

export function createSecrets({ store, encryption, memoryOnly, log }: SecretsOptions) {
  const volatileSecrets = new Map<string, string>();

  // Secrets are read with each request: the same trouble is told once.
  const told = new Set<string>();
  function warnOnce(message: string) {
    if (told.has(message)) return;
    told.add(message);
    log.warn(message);
  }

  function isSecretEncryptionAvailable(): boolean {
    if (memoryOnly) return false;
    try {
      return encryption.available();
    } catch {
      return false;
    }
  }

  function encryptSecretForStore(value: unknown): string | null {
    const secret = trimmed(value);
    if (secret === '' || !isSecretEncryptionAvailable()) return null;
    try {
      return ENCRYPTED_STORE_SECRET_PREFIX + Buffer.from(encryption.encrypt(secret)).toString('base64');
    } catch (error) {
      warnOnce(`Secure storage failed to encrypt: ${messageOf(error)}`);
      return null;
    }
  }

  function decryptSecretFromStore(key: string, value: unknown): string {
    if (typeof value !== 'string' || value === '') return '';
    if (!isEncryptedForm(value)) return adoptPlainSecret(key, value.trim());
    if (!isSecretEncryptionAvailable()) {
      warnOnce(`Secure storage is unavailable; ${key} cannot be decrypted in this desktop session.`);
      return '';
    }
    try {
      return encryption.decrypt(Buffer.from(value.slice(ENCRYPTED_STORE_SECRET_PREFIX.length), 'base64')).trim();
    } catch (error) {
      warnOnce(`Secure storage failed to decrypt ${key}: ${messageOf(error)}`);
      return '';
    }
  }

  function adoptPlainSecret(key: string, secret: string): string {
    if (secret === '') return '';
    if (isSecretEncryptionAvailable()) {
      setStoredSecret(key, secret);
    } else {
      volatileSecrets.set(key, secret);
      store.delete(key);
      log.warn(`Secure storage is unavailable; migrated legacy plaintext ${key} to memory-only storage.`);
    }
    return secret;
  }

  function getStoredSecret(key: string): string {
    const stored = memoryOnly ? '' : decryptSecretFromStore(key, store.get(key, ''));
    return stored || (volatileSecrets.get(key) ?? '');
  }

  function setStoredSecret(key: string, value: unknown): void {
    const secret = trimmed(value);
    if (secret === '') {
      clearStoredSecret(key);
      return;
    }
    volatileSecrets.set(key, secret);
    const encrypted = encryptSecretForStore(secret);
    if (encrypted === null) {
      store.delete(key);
      log.warn(`Secure storage is unavailable; keeping ${key} in memory only for this desktop session.`);
    } else {
      store.set(key, encrypted);
    }
  }

  function clearStoredSecret(key: string): void {
    store.delete(key);
    volatileSecrets.delete(key);
  }

  function inspectStoredSecret(key: string): StoredSecret {
    if (store.unread) return { state: 'locked' };
    const stored = store.get(key, '');
    if (typeof stored !== 'string' || stored.trim() === '' || store.unsaved().includes(key))
      return { state: 'missing' };
    if (memoryOnly) return { state: 'locked' };
    const secret = decryptSecretFromStore(key, stored);
    if (secret !== '') return { state: 'found', secret };
    return { state: encryptionWorks() ? 'damaged' : 'locked' };
  }

  /** A person can refuse the application its keychain: the encryption is there then, and fails. */
  function encryptionWorks(): boolean {
    try {
      return isSecretEncryptionAvailable() && encryption.decrypt(encryption.encrypt('probe')) === 'probe';
    } catch {
      return false;
    }
  }

  /** A plain token of an earlier build moves to the encrypted form at start, other secrets when they are first read. */
  function migrateStoredSecrets(): void {
    const retired = deleteRetiredStoreKeys(store);
    if (retired > 0) log.info(`Removed ${retired} retired cloud-link setting(s); this desktop uses one Core.`);
    const userToken = getStoredSecret('userToken');
    if (userToken !== '') setStoredSecret('userToken', userToken);
  }

  const folderKey = createFolderKey({
    store,
    encryptSecretForStore,
    inspectStoredSecret,
    isSecretEncryptionAvailable,
    log,
  });

  /** Clears the settings and every secret, in memory too, but for this computer's own key. Throws when the file keeps them. */
  function clearSettings(): void {
    for (const key of volatileSecrets.keys()) if (key !== DEVICE_PRIVATE_KEY_SECRET) volatileSecrets.delete(key);
    folderKey.forget();
    store.clear([DEVICE_PRIVATE_KEY_SECRET]);
  }

  return {
    isSecretEncryptionAvailable,
    encryptSecretForStore,
    decryptSecretFromStore,
    getStoredSecret,
    setStoredSecret,
    clearStoredSecret,
    inspectStoredSecret,
    migrateStoredSecrets,
    localFolderRootKey: folderKey.get,
    clearSettings,
  };
}

type FolderKeyOptions = Pick<
  Secrets,
  'encryptSecretForStore' | 'inspectStoredSecret' | 'isSecretEncryptionAvailable'
> & { store: KeyValueStore; log: Log };

/** The key of the digests of local folders. A new one would turn each folder into a new project, so none is ever replaced. */
function createFolderKey({ store, log, ...secrets }: FolderKeyOptions) {
  let key: Buffer | null = null;

  function stored(): string {
    if (store.unread) throw unavailable('The local folder key could not be read.');
    const value = store.get(FOLDER_KEY, '');
    if (value === '') return create();
    if (typeof value !== 'string') throw unavailable();
    if (value.startsWith(PLAIN_KEY_PREFIX)) return value.slice(PLAIN_KEY_PREFIX.length);
    if (!isEncryptedForm(value)) throw unavailable();
    if (!secrets.isSecretEncryptionAvailable()) throw unavailable('Secure storage is unavailable.');
    const found = secrets.inspectStoredSecret(FOLDER_KEY);
    if (found.state !== 'found') throw unavailable('The local folder key could not be read.');
    return found.secret;
  }

  function create(): string {
    const digits = randomBytes(32).toString('hex');
    const encrypted = secrets.encryptSecretForStore(digits);
    store.set(FOLDER_KEY, encrypted ?? PLAIN_KEY_PREFIX + digits);
    if (store.unsaved().includes(FOLDER_KEY)) {
      store.delete(FOLDER_KEY);
      throw unavailable('The local folder key could not be stored.');
    }
    if (encrypted === null) {
      log.warn('Secure storage is unavailable; the local folder key is stored unencrypted on this Mac.');
    }
    return digits;
  }

  return {
    get(): Buffer {
      if (key) return key;
      const digits = stored();
      if (!/^[0-9a-f]{64}$/.test(digits)) throw unavailable();
      key = Buffer.from(digits, 'hex');
      return key;
    },
    forget() {
      key = null;
    },
  };
}

const unavailable = (message = 'The local folder key is unavailable.') =>
  new LocalFolderImportError('local_folder_key_unavailable', message);
const isEncryptedForm = (value: string) => value.startsWith(ENCRYPTED_STORE_SECRET_PREFIX);
const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));
