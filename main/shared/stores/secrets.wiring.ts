import { safeStorage } from 'electron';
import type { StringEncryption } from './secrets.ts';

/** Linux without a keyring answers "available" and scrambles with a fixed password. Only there is the backend named. */
const isScramblingOnly = () => safeStorage.getSelectedStorageBackend?.() === 'basic_text';

export const systemStringEncryption: StringEncryption = {
  available: () => safeStorage.isEncryptionAvailable() && !isScramblingOnly(),
  encrypt: text => safeStorage.encryptString(text),
  decrypt: bytes => safeStorage.decryptString(Buffer.from(bytes)),
};
