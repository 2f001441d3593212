import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { headerEnvironmentName, type SecretGrantRequest } from '../../../core-contracts/mcp/grants.ts';
import { recordingLog } from '../../../shared/log.ts';
import { hostError } from '../../runner/connection/hostError.ts';
import {
  type CredentialRegistrarOptions,
  createJsonFileDeviceMcpCredentialStore,
  createServersFile,
  DeviceMcpCredentialRegistrar,
} from './credentialRegistrar.ts';
import {
  expandDeviceMcpTemplate,
  type ImportCredentialDeps,
  storeDeviceMcpImportCredentials,
} from './importCredentials.ts';

const deviceId = `device_node_${'a'.repeat(32)}`;
const config = {
  serverId: 'notes',
  executionSite: { kind: 'runner', deviceId },
  launch: {
    envRefs: {
      API_KEY: { kind: 'credential', ref: 'cred:keychain:key' },
      MODE: { kind: 'literal', value: 'x' },
      OTHER: { kind: 'credential', ref: 'cred:core:key' },
      TOKEN: { kind: 'credential', ref: 'cred:keychain:mcp.notes.oauth.0123abcd.1' },
      PART: { kind: 'credential', ref: 'cred:keychain:mcp.notes.oauth.0123abcd.1:a.0' },
    },
  },
  headerRefs: { 'X-Api-Key': 'cred:keychain:header' },
};

function setUp(changed: Partial<CredentialRegistrarOptions> = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'credentials-'));
  const items: Record<string, string> = { 'cred:keychain:key': 'secret-1', 'cred:keychain:header': 'secret-2' };
  const granted: SecretGrantRequest[] = [];
  const log = recordingLog();
  const time = { now: 1_000_000 };
  const open = () =>
    new DeviceMcpCredentialRegistrar({
      deviceId: () => deviceId,
      log,
      now: () => time.now,
      ttlMs: 0,
      maxUses: 0,
      keychain: { available: () => true, read: async ref => items[ref] ?? null },
      grant: async request => granted.push(request),
      store: createJsonFileDeviceMcpCredentialStore(createServersFile(join(folder, 'mcp', 'credentials.json'))),
      ...changed,
    });
  const report = { serverId: 'notes', status: 'needs_auth', reason: 'keychain_credential_missing' };
  return {
    folder,
    items,
    granted,
    log,
    time,
    open,
    report,
    [Symbol.dispose]: () => rmSync(folder, { recursive: true }),
  };
}

test('the Runner gets just the credentials that a connector names, and never what could renew a sign-in', async () => {
  using desk = setUp();
  const registrar = desk.open();
  const summary = await registrar.enableServer(config);
  const bounds = { ttlMs: 1_000, maxUses: 1 };
  assert.deepEqual(desk.granted, [
    { envName: 'API_KEY', value: 'secret-1', credentialRef: 'cred:keychain:key', ...bounds },
    { envName: 'MCP_HEADER_X_API_KEY', value: 'secret-2', credentialRef: 'cred:keychain:header', ...bounds },
  ]);
  assert(summary.ok && summary.registered === 2);
  assert.doesNotMatch(JSON.stringify([summary, desk.log.lines]), /secret/);

  // After a restart it still knows whom it serves, and hears the same report once a minute.
  const next = desk.open();
  const both = await Promise.all([next.onServerState(desk.report), next.onServerState(desk.report)]);
  assert.equal(both[0], both[1]);
  assert.equal(await next.onServerState(desk.report), null);
  assert.equal(desk.granted.length, 4);
  desk.time.now += 60_001;
  assert.notEqual(await next.onServerState(desk.report), null);
  desk.time.now -= 8 * 3_600_000;
  assert.notEqual(await next.onServerState(desk.report), null, 'somebody has set the clock back');
  assert.equal(await next.onServerState({ ...desk.report, reason: 'other' }), null);
  next.forgetServer('notes');
  assert.equal(await desk.open().onServerState(desk.report), null);

  const elsewhere = { kind: 'runner', deviceId: `device_node_${'b'.repeat(32)}` };
  assert.deepEqual(await next.enableServer({ ...config, executionSite: elsewhere }), {
    ok: false,
    code: 'mcp_server_not_on_this_device',
  });
  const cloud = { ...config, executionSite: { kind: 'cloud_isolated' } };
  assert.deepEqual(await next.enableServer(cloud), { ok: false, code: 'mcp_server_config_invalid' });
});

test('a connector that is forgotten while the keychain asks the person gets nothing any more', async () => {
  const [asked, answer] = [Promise.withResolvers<void>(), Promise.withResolvers<string>()];
  const read = async () => {
    asked.resolve();
    return answer.promise;
  };
  using desk = setUp({ keychain: { available: () => true, read } });
  const registrar = desk.open();
  const enabled = registrar.enableServer(config);
  await asked.promise;
  registrar.forgetServer('notes');
  answer.resolve('secret');
  const summary = await enabled;
  assert.deepEqual([summary.ok && summary.registered, desk.granted], [0, []]);
});

test('each credential has an outcome of its own', async () => {
  const outcomes = async (changed: Partial<CredentialRegistrarOptions>, items: Record<string, string> = {}) => {
    using desk = setUp(changed);
    Object.assign(desk.items, items);
    const summary = await desk.open().enableServer(config);
    return summary.ok ? summary.results.map(({ outcome, code }) => [outcome, code]) : summary;
  };
  const refuse = (code: string) => async () => Promise.reject(hostError(code));
  assert.deepEqual(await outcomes({}, { 'cred:keychain:key': '' }), [
    ['keychain_item_missing', undefined],
    ['granted', undefined],
  ]);
  const rows: [Partial<CredentialRegistrarOptions>, string[]][] = [
    [{ runnerReady: () => false }, ['runner_unavailable', 'runner_unavailable']],
    [{ grant: refuse('runner_disconnected') }, ['runner_unavailable', 'runner_disconnected']],
    [{ grant: refuse('secret_refused') }, ['runner_refused', 'secret_refused']],
    [
      { keychain: { available: () => true, read: refuse('keychain_read_failed') } },
      ['keychain_unavailable', 'keychain_read_failed'],
    ],
  ];
  for (const [changed, row] of rows) assert.deepEqual(await outcomes(changed), [row, row]);
  const [one, other] = ['a', 'b'].map(end => headerEnvironmentName('x'.repeat(127) + end));
  assert(one !== other && one!.length <= 128);
});

/** As configuration files name a variable. */
const named = (variable: string) => `$\{${variable}}`;

test('credentials of other programs are found where these keep them', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'import-'));
  const root = `local_root_${'c'.repeat(32)}`;
  const server = { env: { KEY: 'of-file', NAMED: named('KEY') }, headers: { 'X-Key': 'of-header' } };
  writeFileSync(join(folder, '.mcp.json'), JSON.stringify({ mcpServers: { notes: server } }));
  writeFileSync(
    join(folder, '.claude.json'),
    JSON.stringify({ projects: { [folder]: { mcpServers: { notes: { env: { KEY: 'of-project' } } } } } }),
  );
  const kept: string[][] = [];
  const environment: Record<string, string> = { TOKEN: 'abc', LONG: 'x'.repeat(8_193), LINES: 'a\nb' };
  const deps: ImportCredentialDeps = {
    homeDir: folder,
    env: name => environment[name] ?? null,
    rootPath: of => (of === root ? folder : null),
    keychainWrite: async (...item) => {
      if (item[1].includes('"')) throw hostError('keychain_value_unsupported');
      kept.push(item);
    },
    async coreWrite(_endpoint, ref, value) {
      kept.push([ref, value]);
      return ref.endsWith('refused') ? { ok: false, code: 'credential_refused' } : { ok: true, code: null };
    },
  };
  const project = { format: 'claude_mcp_json', label: `${root}:.mcp.json`, serverName: 'notes', bindingId: root };
  const local = { format: 'claude_user_json', label: '~/.claude.json', serverName: 'notes', claudeScope: 'local' };
  const task = (changed: object) => ({
    endpointId: `mcp_runtime_${'d'.repeat(32)}`,
    ref: 'cred:keychain:a',
    store: 'keychain',
    target: { kind: 'env', name: 'KEY' },
    source: 'plaintext',
    origin: project,
    ...changed,
  });
  const ofVariable = (template: string) => task({ source: 'var_ref', template });
  const cases: [task: unknown, outcome: string, value?: string][] = [
    [task({}), 'stored', 'of-file'],
    [task({ target: { kind: 'header', name: 'X-Key' } }), 'stored', 'of-header'],
    [task({ target: { kind: 'env', name: 'NAMED' } }), 'value_unavailable'],
    [task({ origin: { ...local, bindingId: root } }), 'stored', 'of-project'],
    [task({ origin: { ...project, label: `${root}:../.mcp.json` } }), 'value_unavailable'],
    [task({ source: 'literal_header', template: named('X') }), 'stored', named('X')],
    [ofVariable(`Bearer ${named('TOKEN')}`), 'stored', 'Bearer abc'],
    [ofVariable(named('LONG')), 'value_unavailable'],
    [ofVariable(named('LINES')), 'value_unavailable'],
    [ofVariable(named('NONE:-')), 'value_unavailable'],
    [ofVariable(`"${named('TOKEN')}"`), 'keychain_unavailable keychain_value_unsupported'],
    [task({ store: 'core', ref: 'cred:core:refused' }), 'core_refused credential_refused', 'of-file'],
    [task({ store: 'core' }), 'task_invalid'],
    [task({ endpointId: '../x' }), 'task_invalid'],
    [null, 'task_invalid'],
  ];
  for (const [given, expected, value] of cases) {
    kept.length = 0;
    const [{ outcome, code } = { outcome: null, code: '' }] = await storeDeviceMcpImportCredentials([given], deps);
    assert.equal([outcome, code].join(' ').trim(), expected, JSON.stringify(given));
    assert.equal(kept[0]?.[1], value);
  }
  assert.equal((await storeDeviceMcpImportCredentials(Array(65).fill(null), deps)).length, 64);
  assert.equal(
    expandDeviceMcpTemplate(named('A:-<redacted>'), () => null),
    null,
  );
  assert.equal(
    expandDeviceMcpTemplate(`$A ${named('A:-b')}`, () => null),
    '$A b',
  );
  rmSync(folder, { recursive: true });
});
