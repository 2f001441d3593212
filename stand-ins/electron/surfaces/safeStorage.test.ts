import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, test } from 'node:test';
import { connectSurfaces } from './host.ts';
import { safeStorage } from './safeStorage.ts';
import { changeSettings, resetSettings } from './settings.ts';

afterEach(() => {
  resetSettings();
  connectSurfaces({ isReady: () => true, userDataFolder: () => null });
});

test('what was encrypted comes back, never twice in the same form', () => {
  const secret = 'secret 秘密 \u0000';
  const encrypted = safeStorage.encryptString(secret);
  assert.equal(safeStorage.decryptString(encrypted), secret);
  assert.equal(encrypted.includes('secret'), false);
  assert.notDeepEqual(safeStorage.encryptString(secret), encrypted);
});

test('a changed byte anywhere is refused', () => {
  const encrypted = safeStorage.encryptString('secret');
  for (let at = 0; at < encrypted.length; at++) {
    const changed = Buffer.from(encrypted);
    changed[at]! ^= 1;
    assert.throws(() => safeStorage.decryptString(changed), `byte ${at}`);
  }
  assert.throws(() => safeStorage.decryptString(encrypted.subarray(0, 20)));
});

test('it can be unavailable or fail', () => {
  const encrypted = safeStorage.encryptString('secret');
  changeSettings({ encryptionAvailable: false });
  assert.equal(safeStorage.isEncryptionAvailable(), false);
  assert.throws(() => safeStorage.encryptString('secret'));
  assert.throws(() => safeStorage.decryptString(encrypted));
  changeSettings({ encryptionAvailable: true, decryptionFails: true, storageBackend: 'basic_text' });
  assert.throws(() => safeStorage.decryptString(encrypted));
  assert.equal(safeStorage.getSelectedStorageBackend(), 'basic_text');
  connectSurfaces({ isReady: () => false });
  assert.equal(safeStorage.isEncryptionAvailable(), false);
  assert.equal(safeStorage.getSelectedStorageBackend(), 'unknown');
});

test('the key of a user-data folder is private to its owner; a damaged one is reported, not replaced', t => {
  const folder = mkdtempSync(join(tmpdir(), 'secure-storage-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const first = join(folder, 'first');
  connectSurfaces({ userDataFolder: () => first });
  const encrypted = safeStorage.encryptString('secret');
  const [file, ...others] = readdirSync(first);
  assert.deepEqual(others, []);
  assert.equal(statSync(join(first, file!)).mode & 0o777, 0o600);

  connectSurfaces({ userDataFolder: () => join(folder, 'second') });
  assert.throws(() => safeStorage.decryptString(encrypted));

  const third = mkdtempSync(join(folder, 'third-'));
  writeFileSync(join(third, file!), 'short');
  connectSurfaces({ userDataFolder: () => third });
  assert.equal(safeStorage.isEncryptionAvailable(), false);
  assert.equal(statSync(join(third, file!)).size, 5);
});
