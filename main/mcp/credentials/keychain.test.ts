import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { makeKeychainTool } from '../../../stand-ins/keychain/keychainTool.ts';
import { createSecurityCliKeychain } from './keychain.ts';
import { createJsonFileMcpOAuthNameIndex, createMcpOAuthKeychain, createNamesFile } from './oauthKeychain.ts';

function setUp() {
  const folder = mkdtempSync(join(tmpdir(), 'keychain-'));
  const tool = makeKeychainTool(folder);
  const keychain = createSecurityCliKeychain({ platform: 'darwin', tool: tool.path });
  const indexPath = join(folder, 'names', 'index.json');
  const open = (maxValueLength?: number) =>
    createMcpOAuthKeychain({
      keychain,
      index: createJsonFileMcpOAuthNameIndex(createNamesFile(indexPath)),
      ...(maxValueLength && { maxValueLength }),
    });
  return { tool, keychain, indexPath, open, [Symbol.dispose]: () => rmSync(folder, { recursive: true, force: true }) };
}

test('a credential is kept under its reference, and never stands in the arguments of a program', async () => {
  using desk = setUp();
  const { keychain, tool } = desk;
  const ref = 'cred:keychain:notes.key';
  assert.equal(await keychain.read(ref), null);
  await keychain.write(ref, 'first secret ');
  await keychain.write(ref, 'a -s b $(x) `y`');
  assert.equal(await keychain.read(ref), 'a -s b $(x) `y`');
  const longest = `cred:keychain:${'r'.repeat(200)}`;
  const ofSomebody = createSecurityCliKeychain({ platform: 'darwin', tool: tool.path, account: 'a'.repeat(64) });
  await ofSomebody.write(longest, 'v'.repeat(3_800));
  assert.equal(await keychain.read(longest), null);
  assert.doesNotMatch(tool.calls(), /secret|vvv|\$\(x\)/);
  await keychain.remove(ref);
  await keychain.remove(ref);
  assert.deepEqual(tool.items(), [longest]);

  const calls = tool.calls();
  for (const value of ['', 'a"b', 'a\\b', 'a\nb', 'é', 'v'.repeat(3_801)]) {
    await assert.rejects(keychain.write(ref, value), { code: 'keychain_value_unsupported' }, value);
  }
  for (const bad of [`cred:keychain:${'r'.repeat(201)}`, 'cred:keychain:a b', '-s']) {
    await assert.rejects(keychain.read(bad), { code: 'keychain_reference_invalid' }, bad);
  }
  assert.equal(tool.calls(), calls);

  tool.lock(true);
  await assert.rejects(keychain.read(ref), { code: 'keychain_read_failed', message: 'keychain_read_failed' });
  await assert.rejects(keychain.remove(ref), { code: 'keychain_delete_failed' });
  await assert.rejects(keychain.write(ref, 'secret'), { code: 'keychain_write_failed' });
  const elsewhere = createSecurityCliKeychain({ platform: 'linux' });
  assert.equal(elsewhere.available(), false);
  await assert.rejects(elsewhere.read('no reference'), { code: 'keychain_unavailable' });
});

test('what a sign-in left is found again, however long it is', async () => {
  using desk = setUp();
  const entries = desk.open(20_000);
  const name = 'cred:keychain:mcp.a.oauth.b.oauth.0123abcd.1';
  const client = 'cred:keychain:mcp.oauth-client.0123abcd';
  const long = JSON.stringify({ token: 'ü'.repeat(4_000) });
  await entries.set(client, '{}');
  for (const text of [long, `${long} `, '{"short":1}', long]) {
    await entries.set(name, text);
    assert.equal(await entries.get(name), text);
  }
  assert.deepEqual(desk.open().list(), [client, name]);
  await assert.rejects(desk.open().set(name, long), { code: 'keychain_value_too_large' });
  assert.equal(await entries.get(name), long);
  await entries.delete(name);
  assert.deepEqual([desk.tool.items(), desk.open().list()], [[client], [client]]);

  await desk.keychain.write(name, 'veskbrell-mcp-oauth.v1.a=');
  assert.equal(await entries.get(name), null);
  assert.equal(await entries.get('cred:keychain:mcp.a.oauth.0123abcd.0'), null);
  await assert.rejects(entries.set('cred:keychain:a', ''), { code: 'keychain_reference_invalid' });
  desk.tool.lock(true);
  await assert.rejects(entries.get(name), { code: 'keychain_read_failed' });
  writeFileSync(desk.indexPath, '{"v":1}');
  assert.deepEqual(desk.open().list(), []);
});
