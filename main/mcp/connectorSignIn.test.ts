import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { SecretGrantRequest } from '../../core-contracts/mcp/grants.ts';
import { recordingLog } from '../../shared/log.ts';
import { makeKeychainTool } from '../../stand-ins/keychain/keychainTool.ts';
import { whileUnreadable } from '../shared/files/testing/whileUnreadable.ts';
import { openConnectorSignIn } from './connectorSignIn.ts';
import { createAccountKeychains } from './credentials/accountKeychains.ts';
import { createServersFile } from './credentials/credentialRegistrar.ts';
import { createSecurityCliKeychain } from './credentials/keychain.ts';
import { createNamesFile } from './credentials/oauthKeychain.ts';

const connector = (serverId: string, ref: string) => ({
  config: { serverId, executionSite: { kind: 'runner' }, headerRefs: { 'X-Key': ref } },
});
const KEY = 'cred:keychain:notes.key';
const NOTES = connector('notes', KEY).config;

function setUp() {
  const folder = mkdtempSync(join(tmpdir(), 'accounts-'));
  const tool = makeKeychainTool(folder);
  const keychainOf = (account: string) => createSecurityCliKeychain({ account, platform: 'darwin', tool: tool.path });
  const here = { account: 'mia' as string | null, rows: [] as unknown[], oauthForgotten: false };
  const granted: SecretGrantRequest[] = [];
  /** Whose connectors got a key at Core. The next person is there as soon as the first one is stored. */
  const stored: unknown[] = [];
  writeFileSync(
    join(folder, 'servers.json'),
    JSON.stringify({ v: 1, servers: { notes: { deviceId: null, credentials: [] } } }),
  );
  /** As after a restart. */
  const open = () =>
    openConnectorSignIn({
      keychains: createAccountKeychains({
        account: () => here.account,
        keychainOf,
        keys: createNamesFile(join(folder, 'keys.json')),
        signIns: createNamesFile(join(folder, 'sign-ins.json')),
      }),
      servers: createServersFile(join(folder, 'servers.json')),
      registrar: { deviceId: () => null, log: recordingLog(), grant: async request => granted.push(request) },
      oauth: { forgetAll: async () => void (here.oauthForgotten = true) } as never,
      coreConfigs: async () => here.rows,
      isStopping: () => false,
      importFrom: {
        env: () => 'key of mia',
        homeDir: folder,
        rootPath: () => null,
        async coreWrite(_endpointId, ref) {
          stored.push([here.account, ref]);
          here.account = 'ada';
          return { ok: true, code: null };
        },
      },
    });
  const signIn = open();
  const enable = async (config: unknown) => {
    const answer = await signIn.handlers['localRunner:enableDeviceMcpCredentials'](null, config);
    return answer.ok ? answer.results.map(({ outcome, code }) => code ?? outcome) : answer.code;
  };
  return {
    ...signIn,
    open,
    folder,
    tool,
    keychainOf,
    here,
    granted,
    stored,
    enable,
    [Symbol.dispose]: () => rmSync(folder, { recursive: true, force: true }),
  };
}

test('two people have connectors of the same name, and neither gets the other’s key', async () => {
  using desk = setUp();
  const { here, granted, enable } = desk;
  const ofMia = desk.keychain()!;
  await ofMia.write(KEY, 'key of mia');
  assert.deepEqual(await enable(NOTES), ['granted']);

  here.account = 'ada';
  assert.deepEqual(await enable(NOTES), ['keychain_item_missing']);
  // Mia had begun this before she left.
  await ofMia.write(KEY, 'new key of mia');
  await desk.keychain()!.write(KEY, 'key of ada');
  assert.deepEqual(await enable(NOTES), ['granted']);
  assert.deepEqual([...new Set(granted.map(({ value }) => value))], ['key of mia', 'key of ada']);
  await desk.keychain()!.remove(KEY);

  here.account = null;
  assert.deepEqual([desk.keychain(), await enable(NOTES)], [null, 'not_signed_in']);
  here.account = 'mia';
  const report = { serverId: 'notes', status: 'needs_auth', reason: 'keychain_credential_missing' };
  granted.length = 0;
  await enable(NOTES);
  assert.equal(granted[0]?.value, 'new key of mia');
  assert.equal(await desk.noteServerState({ ...report, serverId: 'other' }), null);
});

test('keys that one person imports go to nobody else’s connectors, whoever signs in meanwhile', async () => {
  using desk = setUp();
  const task = (ref: string) => ({
    endpointId: `mcp_runtime_${'d'.repeat(32)}`,
    ref,
    store: ref.split(':')[1],
    target: { kind: 'env', name: 'KEY' },
    source: 'var_ref',
    template: `$\{KEY}`,
  });
  const tasks = ['cred:core:a', 'cred:core:b', KEY].map(task);
  const answer = await desk.handlers['localRunner:storeMcpImportCredentials'](null, tasks);
  assert(answer.ok);
  assert.deepEqual(
    answer.value.results.map(({ outcome, code }) => code ?? outcome),
    ['stored', 'account_changed', 'stored'],
  );
  assert.deepEqual(desk.stored, [['mia', 'cred:core:a']]);
  assert.deepEqual([desk.here.account, await desk.enable(NOTES)], ['ada', ['keychain_item_missing']]);
});

test('what each person has here is kept while it can’t be read, and nothing is stored that nobody would find', async () => {
  using desk = setUp();
  await desk.keychain()!.write(KEY, 'key of mia');
  await desk.enable(NOTES);
  const before = desk.tool.items();
  const again = desk.open();
  const other = 'cred:keychain:other';
  for (const file of ['keys.json', 'servers.json']) {
    await whileUnreadable(join(desk.folder, file), async () => {
      await assert.rejects(again.allDataClearing(), file);
      if (file === 'keys.json')
        await assert.rejects(again.keychain()!.write(other, 'x'), { code: 'keychain_read_failed' });
      else await again.handlers['localRunner:enableDeviceMcpCredentials'](null, connector('more', KEY).config);
    });
  }
  assert.deepEqual(desk.tool.items(), before);
  const report = { serverId: 'notes', status: 'needs_auth', reason: 'keychain_credential_missing' };
  assert.ok(await again.noteServerState(report));
  await again.allDataClearing();
  assert.deepEqual(desk.tool.items(), []);
});

test('clearing this computer takes everybody’s keys, also those of connectors that are off', async () => {
  using desk = setUp();
  const { here, tool } = desk;
  await desk.keychainOf('').write('cred:keychain:of-before', 'secret');
  await desk.keychain()!.write(KEY, 'key of mia');
  here.account = 'ada';
  await desk.keychain()!.write(KEY, 'key of ada');
  await assert.rejects(desk.keychain()!.write('cred:keychain:mcp.notes.oauth.0123abcd.1', 'x'));
  here.rows = [
    connector('off', 'cred:keychain:of-before'),
    connector('on', 'cred:keychain:mcp.on.oauth.0123abcd.1'),
    null,
  ];
  tool.lock(true);
  await assert.rejects(desk.allDataClearing(), { code: 'keychain_delete_failed' });
  tool.lock(false);
  await desk.allDataClearing();
  assert.deepEqual([tool.items(), here.oauthForgotten], [[], true]);
});
