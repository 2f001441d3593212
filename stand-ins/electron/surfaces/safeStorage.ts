import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { existsSync, linkSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { host } from './host.ts';
import { settings } from './settings.ts';

// Stored secrets begin with the version of this form, then follow nonce, tag and the encrypted text.
const VERSION = Buffer.from('si1');
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
const KEY_BYTES = 32;
const KEY_FILE = 'stand-in-secure-storage.key';

const keys = new Map<string | null, Buffer>();

/** One key for each user-data folder, kept there in a file that only its owner can read. */
function storageKey(): Buffer {
  const folder = host.userDataFolder();
  const known = keys.get(folder);
  if (known) return known;
  const key = folder === null ? randomBytes(KEY_BYTES) : keyOfFolder(folder);
  keys.set(folder, key);
  return key;
}

function keyOfFolder(folder: string): Buffer {
  const file = join(folder, KEY_FILE);
  if (!existsSync(file)) writeKey(folder, file);
  const key = readFileSync(file);
  if (key.length !== KEY_BYTES) throw new Error(`The key of the secure storage is damaged: ${file}`);
  return key;
}

/** A key that exists is never replaced, and never seen half written: with it every stored secret would be lost. */
function writeKey(folder: string, file: string) {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const fresh = `${file}.${randomBytes(6).toString('hex')}`;
  writeFileSync(fresh, randomBytes(KEY_BYTES), { mode: 0o600, flag: 'wx' });
  try {
    linkSync(fresh, file);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
  } finally {
    rmSync(fresh, { force: true });
  }
}

function isEncryptionAvailable(): boolean {
  if (!host.isReady() || !settings.encryptionAvailable) return false;
  try {
    return storageKey().length > 0;
  } catch {
    return false;
  }
}

function encryptString(text: string): Buffer {
  if (typeof text !== 'string') throw new TypeError('Only a string can be encrypted.');
  if (!isEncryptionAvailable() || settings.encryptionFails) throw new Error('Error while encrypting the text.');
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = createCipheriv('aes-256-gcm', storageKey(), nonce);
  const encrypted = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
  return Buffer.concat([VERSION, nonce, cipher.getAuthTag(), encrypted]);
}

function decryptString(encrypted: Buffer): string {
  const bytes = Buffer.from(encrypted);
  const textAt = VERSION.length + NONCE_BYTES + TAG_BYTES;
  const known = bytes.length >= textAt && bytes.subarray(0, VERSION.length).equals(VERSION);
  if (!known || !isEncryptionAvailable() || settings.decryptionFails) {
    throw new Error('Error while decrypting the ciphertext.');
  }
  const nonce = bytes.subarray(VERSION.length, VERSION.length + NONCE_BYTES);
  const decipher = createDecipheriv('aes-256-gcm', storageKey(), nonce, { authTagLength: TAG_BYTES });
  decipher.setAuthTag(bytes.subarray(VERSION.length + NONCE_BYTES, textAt));
  return Buffer.concat([decipher.update(bytes.subarray(textAt)), decipher.final()]).toString('utf8');
}

/** For a person the key lies in a file, which is none of the known password stores. */
const getSelectedStorageBackend = () => (host.isReady() && !host.person ? settings.storageBackend : 'unknown');

export const safeStorage = { isEncryptionAvailable, encryptString, decryptString, getSelectedStorageBackend };
