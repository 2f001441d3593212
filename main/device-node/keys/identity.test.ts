import assert from 'node:assert/strict';
import { createPublicKey, generateKeyPairSync, verify } from 'node:crypto';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { recordingLog, silentLog } from '../../../shared/log.ts';
import { privateFiles } from '../../shared/files/privateFiles.ts';
import { openKeyValueStore } from '../../shared/stores/keyValueStore.ts';
import { createSecrets, DEVICE_PRIVATE_KEY_SECRET } from '../../shared/stores/secrets.ts';
import { createTestEncryption } from '../../shared/stores/testing/testEncryption.ts';
import {
  base64UrlDecode,
  generateIdentity,
  publicKeyRawBase64UrlFromPem,
  signDevicePayload,
} from './deviceIdentityCore.ts';
import { exportIdentity, type IdentityStorage, importIdentity, loadOrCreateDeviceIdentity } from './identity.ts';
import { createIdentityRequests } from './identityRequests.ts';

const root = fs.mkdtempSync(join(tmpdir(), 'identity-'));
after(() => fs.rmSync(root, { recursive: true, force: true }));
let computers = 0;

class PowerCut extends Error {}

/** A computer; `start` is a start of the application on it. With `writes`, the power goes when one more is begun. */
function computer() {
  const folder = join(root, String(++computers));
  const path = join(folder, 'device-identity.json');
  const { storage: keychain, encryption } = createTestEncryption();
  function start({ writes = Number.POSITIVE_INFINITY, memoryOnly = false } = {}) {
    const spend = () => {
      if (writes-- <= 0) throw new PowerCut();
    };
    const store = openKeyValueStore({ path: join(folder, 'settings.json'), log: silentLog });
    const { setStoredSecret, ...secrets } = createSecrets({ store, encryption, memoryOnly, log: silentLog });
    const log = recordingLog();
    const storage: IdentityStorage = {
      path,
      memoryOnly,
      log,
      secrets: {
        ...secrets,
        setStoredSecret(key, value) {
          spend();
          setStoredSecret(key, value);
        },
      },
      files: {
        readJson: privateFiles.readJson,
        writeJson(file, value) {
          spend();
          privateFiles.writeJson(file, value);
        },
      },
    };
    return { storage, log, store, load: () => loadOrCreateDeviceIdentity(storage) };
  }
  return {
    folder,
    path,
    keychain,
    start,
    read: () => JSON.parse(fs.readFileSync(path, 'utf8')),
    write(value: unknown) {
      fs.mkdirSync(folder, { recursive: true });
      fs.writeFileSync(path, typeof value === 'string' ? value : JSON.stringify(value));
    },
  };
}

const fieldsOf = ({ deviceId, publicKeyPem, privateKeyPem } = generateIdentity()) => ({
  version: 1,
  deviceId,
  publicKeyPem,
  privateKeyPem,
  createdAtMs: 5,
});

test('a key has a steady name, a short wire form, and signs for its own public key only', () => {
  const identity = generateIdentity();
  assert.match(identity.deviceId, /^[0-9a-f]{64}$/);
  assert.equal(publicKeyRawBase64UrlFromPem(identity.publicKeyPem).length, 43);
  const signature = signDevicePayload(identity.privateKeyPem, 'déjà|vu');
  assert.match(signature, /^[\w-]{86}$/);
  const holds = (text: string) =>
    verify(null, Buffer.from(text), createPublicKey(identity.publicKeyPem), base64UrlDecode(signature));
  assert.deepEqual([holds('déjà|vu'), holds('deja|vu')], [true, false]);
});

test('the key rests encrypted, beside a private file of public fields, and the device stays the same', () => {
  const { start, read, path } = computer();
  const first = start();
  const identity = first.load();
  assert.deepEqual(Object.keys(read()), ['version', 'deviceId', 'publicKeyPem', 'createdAtMs']);
  assert.equal(fs.statSync(path).mode & 0o777, 0o600);
  assert.deepEqual(first.log.lines, [`info: Generated new device identity: ${identity.deviceId.slice(0, 16)}...`]);
  const second = start();
  assert.deepEqual(second.load(), identity);
  assert.deepEqual(second.log.lines, [`info: Loaded existing device identity: ${identity.deviceId.slice(0, 16)}...`]);
});

test('without encryption the key stays in the file, and moves to the store once it can', () => {
  const { start, read, keychain } = computer();
  keychain.available = false;
  const identity = start().load();
  assert.equal(read().privateKeyPem, identity.privateKeyPem);
  const before = read();
  assert.deepEqual(start().load(), identity);
  assert.deepEqual(read(), before);

  keychain.available = true;
  keychain.refuses = true;
  assert.deepEqual(start().load(), identity);
  assert.deepEqual(read(), before);

  keychain.refuses = false;
  assert.deepEqual(start().load(), identity);
  const { privateKeyPem: _, ...rest } = before;
  assert.deepEqual(read(), rest);
  assert.deepEqual(start().load(), identity);
});

test('a locked keychain costs nothing: a temporary identity leaves no trace', () => {
  for (const [trouble, value] of [
    ['available', false],
    ['refuses', true],
  ] as const) {
    const { start, read, keychain, path } = computer();
    const identity = start().load();
    const before = read();
    keychain[trouble] = value;
    const locked = start();
    const temporary = locked.load();
    assert.notEqual(temporary.deviceId, identity.deviceId);
    assert.equal(signDevicePayload(temporary.privateKeyPem, 'works').length, 86);
    assert.match(locked.log.lines.join(), /^warn: The device key cannot be read now/);
    assert.deepEqual(read(), before);
    fs.rmSync(path);
    start().load();
    assert.equal(fs.existsSync(path), false);
    keychain[trouble] = !value;
    assert.deepEqual(start().load(), identity);
  }
});

test('damaged or foreign public fields are written anew from the key', () => {
  const { start, read, write, path } = computer();
  const identity = start().load();
  const good = read();
  const other = fieldsOf();
  const damaged: unknown[] = [
    '{"version":1,"dev',
    [],
    { ...good, publicKeyPem: undefined },
    { ...good, publicKeyPem: other.publicKeyPem },
    { ...good, deviceId: other.deviceId },
    { ...good, privateKeyPem: 'no key' },
  ];
  for (const value of damaged) {
    write(value);
    assert.deepEqual(start().load(), identity);
    assert.deepEqual({ ...read(), createdAtMs: 0 }, { ...good, createdAtMs: 0 });
  }
  fs.rmSync(path);
  start().store.clear([DEVICE_PRIVATE_KEY_SECRET]);
  assert.deepEqual(start().load(), identity);

  write({ ...good, deviceId: other.deviceId });
  const { log, load } = start();
  load();
  assert.deepEqual(log.lines, ['warn: deviceId mismatch, updating']);
});

test('this computer becomes a new device only where no key is left, or for a file of another version', () => {
  const { start, read, write } = computer();
  const old = fieldsOf();
  for (const value of [{ ...old, version: 2 }, { ...old, privateKeyPem: undefined }, 'nothing']) {
    write(value);
    const { store, load } = start();
    store.clear();
    const { deviceId } = load();
    assert.notEqual(deviceId, old.deviceId);
    assert.equal(read().deviceId, deviceId);
  }
});

test('a power cut between any two writes leaves a device that is whole', () => {
  const exported = computer();
  const incoming = exported.start().load();
  const file = join(exported.folder, 'export.json');
  exportIdentity(exported.start().storage, incoming, file);
  const cut = (work: () => void) => {
    try {
      work();
      return false;
    } catch (error) {
      if (error instanceof PowerCut) return true;
      throw error;
    }
  };
  for (const writes of [0, 1]) {
    const fresh = computer();
    cut(() => fresh.start({ writes }).load());
    const made = fresh.start().load();
    assert.deepEqual(fresh.start().load(), made);

    // The key of an earlier layout on its way into the store.
    const earlier = computer();
    const old = generateIdentity();
    earlier.write(fieldsOf(old));
    cut(() => earlier.start({ writes }).load());
    assert.deepEqual(earlier.start().load(), old);
    assert.deepEqual(earlier.start().load(), old);
    assert.equal(earlier.read().privateKeyPem, undefined);

    const importing = computer();
    const before = importing.start().load();
    assert.ok(
      cut(() => importIdentity(importing.start({ writes }).storage, file)),
      JSON.stringify(writes),
    );
    const now = importing.start().load();
    assert.ok([before.deviceId, incoming.deviceId].includes(now.deviceId));
    assert.deepEqual(importing.start().load(), now);
  }
});

test('an import replaces the identity, or changes nothing', () => {
  const { folder, start, read } = computer();
  const { storage, load } = start();
  const mine = load();
  const before = [read(), storage.secrets.inspectStoredSecret(DEVICE_PRIVATE_KEY_SECRET)];
  const file = join(folder, 'import.json');
  const rsa = generateKeyPairSync('rsa', { modulusLength: 2048 });
  const good = fieldsOf();
  const refused: [unknown, RegExp][] = [
    [{ ...good, version: 2 }, /^Invalid identity file format$/],
    [{ ...good, privateKeyPem: undefined }, /^Invalid identity file format$/],
    [null, /^Invalid identity file format$/],
    [{ ...good, privateKeyPem: fieldsOf().privateKeyPem }, /^Invalid identity file format$/],
    [
      {
        version: 1,
        publicKeyPem: rsa.publicKey.export({ type: 'spki', format: 'pem' }),
        privateKeyPem: rsa.privateKey.export({ type: 'pkcs8', format: 'pem' }),
      },
      /^Invalid identity file format$/,
    ],
    [{ ...good, publicKeyPem: 'no key' }, /./],
  ];
  for (const [value, message] of refused) {
    fs.writeFileSync(file, JSON.stringify(value));
    assert.throws(() => importIdentity(storage, file), { message });
  }
  assert.throws(() => importIdentity(storage, join(folder, 'none.json')), /ENOENT/);
  assert.throws(() => importIdentity(storage, '/dev/zero'), /^Error: Invalid identity file format$/);
  const unwritable: IdentityStorage = {
    ...storage,
    files: {
      readJson: privateFiles.readJson,
      writeJson() {
        throw new Error('disk full');
      },
    },
  };
  fs.writeFileSync(file, JSON.stringify({ ...good, deviceId: 'wrong' }));
  assert.throws(() => importIdentity(unwritable, file), /disk full/);
  assert.deepEqual([read(), storage.secrets.inspectStoredSecret(DEVICE_PRIVATE_KEY_SECRET)], before);
  assert.deepEqual(start().load(), mine);

  assert.equal(importIdentity(storage, file).deviceId, good.deviceId);
  assert.notEqual(read().createdAtMs, good.createdAtMs);
  assert.equal(start().load().deviceId, good.deviceId);
});

test('an import while the keychain is locked still counts once it opens', () => {
  const { folder, start, keychain } = computer();
  start().load();
  const file = join(folder, 'import.json');
  const wanted = fieldsOf();
  fs.writeFileSync(file, JSON.stringify(wanted));
  keychain.available = false;
  importIdentity(start().storage, file);
  assert.equal(start().load().deviceId, wanted.deviceId);
  keychain.available = true;
  assert.equal(start().load().deviceId, wanted.deviceId);
  assert.equal(start().load().deviceId, wanted.deviceId);
});

test('the isolated test of the interface keeps no key', () => {
  const { folder, start } = computer();
  start({ memoryOnly: true }).load();
  assert.equal(fs.existsSync(folder), false);
});

test('the window exports and imports by file boxes, and never sees the private key', async () => {
  const { folder, start } = computer();
  const { storage, load } = start();
  const holder = { identity: load() };
  const { deviceId } = holder.identity;
  const target = join(folder, 'chosen', 'mine.json');
  const shown: unknown[] = [];
  let chosen: string | undefined;
  const requests = createIdentityRequests({
    holder,
    storage,
    boxes: {
      async showSaveDialog(box) {
        shown.push(box.defaultPath, box.title);
        return { canceled: !chosen, filePath: chosen ?? '' };
      },
      async showOpenDialog(box) {
        shown.push(box.title);
        return { canceled: !chosen, filePaths: chosen ? [chosen] : [] };
      },
    },
  });
  assert.deepEqual(Object.keys(requests.handleGetIdentity()), ['deviceId', 'publicKey']);
  assert.deepEqual(await requests.handleExportIdentity(), { success: false });
  assert.deepEqual(await requests.handleImportIdentity(), { success: false });
  chosen = target;
  assert.deepEqual(await requests.handleExportIdentity(), { success: true, path: target });
  assert.equal(fs.statSync(target).mode & 0o777, 0o600);
  const name = `vesk-brell-identity-${deviceId.slice(0, 8)}.json`;
  assert.deepEqual(shown, [name, 'Export device identity', 'Import device identity', name, 'Export device identity']);

  const there = computer().start();
  const other = { identity: there.load() };
  const elsewhere = createIdentityRequests({
    holder: other,
    storage: there.storage,
    boxes: {
      showSaveDialog: async () => ({ canceled: false, filePath: folder }),
      showOpenDialog: async () => ({ canceled: false, filePaths: [target] }),
    },
  });
  assert.deepEqual(await elsewhere.handleImportIdentity(), { success: true, deviceId });
  assert.deepEqual(other.identity, holder.identity);
  const failed = await elsewhere.handleExportIdentity();
  assert.equal(failed.success, false);
  assert.ok(failed.error);
});
