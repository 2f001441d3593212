import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { deleteRetiredStoreKeys, LOCAL_UI_TEST_MARKER, localUiTestNoKeychain } from './retiredSettings.ts';

test('retired keys go and others stay', () => {
  const store = new Map([
    ['cloudUserToken', 'x'],
    ['cloudDeviceLinkEnabled', ''],
    ['userToken', 'y'],
  ]);
  assert.equal(deleteRetiredStoreKeys(store), 2);
  assert.deepEqual([...store.keys()], ['userToken']);
  assert.equal(deleteRetiredStoreKeys(store), 0);
});

test('only the marked package with its switch works without a keychain', () => {
  const root = mkdtempSync(join(tmpdir(), 'package-'));
  const env = { VESKBRELL_LOCAL_UI_TEST_NO_KEYCHAIN: '1' };
  assert.equal(localUiTestNoKeychain(root, env), false);
  writeFileSync(join(root, LOCAL_UI_TEST_MARKER), '');
  assert.equal(localUiTestNoKeychain(root, env), true);
  assert.equal(localUiTestNoKeychain(root, { VESKBRELL_LOCAL_UI_TEST_NO_KEYCHAIN: 'true' }), false);
  rmSync(root, { recursive: true });
});
