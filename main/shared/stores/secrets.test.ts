import assert from 'node:assert/strict';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { recordingLog, silentLog } from '../../../shared/log.ts';
import { openKeyValueStore } from './keyValueStore.ts';
import { createSecrets, DEVICE_PRIVATE_KEY_SECRET, ENCRYPTED_STORE_SECRET_PREFIX } from './secrets.ts';
import { createTestEncryption } from './testing/testEncryption.ts';

const root = fs.mkdtempSync(join(tmpdir(), 'secrets-'));
after(() => fs.rmSync(root, { recursive: true, force: true }));
let computers = 0;

/** A computer with its settings file and secure storage; `start` is a start of the application on it. */
function computer() {
  const path = join(root, `${++computers}.json`);
  const { storage, encryption } = createTestEncryption();
  const start = (memoryOnly = false) => {
    const store = openKeyValueStore({ path, log: silentLog });
    const log = recordingLog();
    return { store, log, ...createSecrets({ store, encryption, memoryOnly, log }) };
  };
  return { storage, start, file: () => fs.readFileSync(path, 'utf8') };
}

test('a secret rests encrypted and comes back after a restart', () => {
  const { start, file } = computer();
  const app = start();
  app.setStoredSecret('userToken', ' tok-1 ');
  assert.equal(app.getStoredSecret('userToken'), 'tok-1');
  assert.ok(file().includes(ENCRYPTED_STORE_SECRET_PREFIX) && !file().includes('tok-1'));
  const again = start();
  assert.equal(again.getStoredSecret('userToken'), 'tok-1');
  again.setStoredSecret('userToken', ' \n');
  assert.equal(again.getStoredSecret('userToken'), '');
  assert.equal(start().store.has('userToken'), false);
});

test('without encryption a secret lives in memory only', () => {
  const { storage, start, file } = computer();
  start().setStoredSecret('userToken', 'old');
  storage.available = false;
  const app = start();
  app.setStoredSecret('userToken', 'tok-1');
  assert.equal(app.getStoredSecret('userToken'), 'tok-1');
  assert.equal(file(), '{}\n');
  assert.deepEqual(app.log.lines, [
    'warn: Secure storage is unavailable; keeping userToken in memory only for this desktop session.',
  ]);
  assert.equal(start().getStoredSecret('userToken'), '');
});

test('a secret that cannot be read now is kept for a better day', () => {
  const { storage, start, file } = computer();
  start().setStoredSecret('userToken', 'tok-1');
  const before = file();
  for (const trouble of ['available', 'refuses'] as const) {
    storage[trouble] = !storage[trouble];
    const app = start();
    app.migrateStoredSecrets();
    assert.equal(app.getStoredSecret('userToken'), '');
    assert.deepEqual(app.inspectStoredSecret('userToken'), { state: 'locked' });
    assert.equal(app.log.lines.length, 1);
    assert.equal(file(), before);
    storage[trouble] = !storage[trouble];
  }
  assert.deepEqual(start().inspectStoredSecret('userToken'), { state: 'found', secret: 'tok-1' });
});

test('a damaged secret reads as none, stays, and is told from a locked one', () => {
  const { start } = computer();
  const app = start();
  const damaged = `${ENCRYPTED_STORE_SECRET_PREFIX}AAAA`;
  app.store.set('userToken', damaged);
  assert.equal(app.getStoredSecret('userToken'), '');
  assert.deepEqual(app.log.lines, ['warn: Secure storage failed to decrypt userToken: refused']);
  assert.deepEqual(app.inspectStoredSecret('userToken'), { state: 'damaged' });
  assert.deepEqual(app.inspectStoredSecret('absent'), { state: 'missing' });
  assert.equal(app.store.get('userToken'), damaged);
});

test('a plain token of an earlier build leaves the disk at start', () => {
  const { storage, start, file } = computer();
  start().store.set('userToken', ' plain-1 ');
  start().store.set('cloudUserToken', 'retired');
  const first = start();
  first.migrateStoredSecrets();
  assert.equal(first.store.has('cloudUserToken'), false);
  assert.deepEqual(first.log.lines, ['info: Removed 1 retired cloud-link setting(s); this desktop uses one Core.']);
  assert.ok(!file().includes('plain-1'));
  assert.equal(start().getStoredSecret('userToken'), 'plain-1');

  storage.available = false;
  start().store.set('userToken', 'plain-2');
  const app = start();
  app.migrateStoredSecrets();
  assert.equal(app.getStoredSecret('userToken'), 'plain-2');
  assert.equal(file(), '{}\n');
});

test('the isolated test of the interface neither reads nor writes credentials', () => {
  const { start, file } = computer();
  start().setStoredSecret('userToken', 'real');
  const before = file();
  const app = start(true);
  assert.equal(app.getStoredSecret('userToken'), '');
  assert.deepEqual(app.inspectStoredSecret('userToken'), { state: 'locked' });
  assert.equal(file(), before);
  app.setStoredSecret('userToken', 'test');
  assert.equal(app.getStoredSecret('userToken'), 'test');
  assert.equal(start().getStoredSecret('userToken'), '');
});

const folderKeyRefused = { name: 'LocalFolderImportError', code: 'local_folder_key_unavailable' };

test('the folder key is made once and never replaced', () => {
  const { storage, start, file } = computer();
  const key = start().localFolderRootKey();
  assert.equal(key.length, 32);
  assert.ok(!file().includes(key.toString('hex')));
  assert.deepEqual(start().localFolderRootKey(), key);
  const before = file();
  for (const trouble of ['available', 'refuses'] as const) {
    storage[trouble] = !storage[trouble];
    assert.throws(() => start().localFolderRootKey(), folderKeyRefused);
    assert.equal(file(), before);
    storage[trouble] = !storage[trouble];
  }
  for (const stored of [`plain:v1:${'a'.repeat(63)}`, `plain:v1:${'A'.repeat(64)}`, 'other', 7]) {
    const app = start();
    app.store.set('localFolderRootKey', stored);
    assert.throws(() => app.localFolderRootKey(), folderKeyRefused);
    assert.equal(app.store.get('localFolderRootKey'), stored);
  }
});

test('without encryption the folder key is stored plain, since losing it costs every project', () => {
  const { storage, start, file } = computer();
  storage.available = false;
  const app = start();
  const key = app.localFolderRootKey();
  assert.ok(file().includes(`plain:v1:${key.toString('hex')}`));
  assert.deepEqual(app.log.lines, [
    'warn: Secure storage is unavailable; the local folder key is stored unencrypted on this Mac.',
  ]);
  storage.available = true;
  assert.deepEqual(start().localFolderRootKey(), key);
});

test('clearing forgets every secret in store and memory, but not who this computer is', () => {
  const { start } = computer();
  const app = start();
  app.setStoredSecret('userToken', 'tok-1');
  app.setStoredSecret(DEVICE_PRIVATE_KEY_SECRET, 'PEM');
  const folderKey = app.localFolderRootKey();
  app.clearSettings();
  for (const now of [app, start()]) {
    assert.equal(now.getStoredSecret('userToken'), '', JSON.stringify(now));
    assert.equal(now.getStoredSecret(DEVICE_PRIVATE_KEY_SECRET), 'PEM', JSON.stringify(now));
  }
  const newKey = app.localFolderRootKey();
  assert.notDeepEqual(newKey, folderKey);
  assert.deepEqual(start().localFolderRootKey(), newKey);
});
