import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MCP_KERNEL_STATE_PATH, MCP_SERVER_SNAPSHOT_PATH } from '../../core-contracts/runner/relay.ts';
import { recordingLog } from '../../shared/log.ts';
import { hostError } from '../runner/connection/hostError.ts';
import { createCoreMcpConfigs } from './coreMcpConfigs.ts';
import { type DeviceMcpOptions, openDeviceMcp } from './deviceMcp.ts';

function setUp(answers: Record<string, unknown>, changed: Partial<DeviceMcpOptions> = {}) {
  const posted: unknown[] = [];
  const told: unknown[] = [];
  let relayed: Parameters<DeviceMcpOptions['onRelayed']>[0] = () => {};
  const rpc = {
    closed: false,
    async request(method: string) {
      if (!(method in answers)) throw hostError('runner_method_unsupported');
      return answers[method];
    },
  };
  const { handlers } = openDeviceMcp({
    link: { current: () => ({ rpc }) as never },
    log: recordingLog(),
    deviceNodeId: () => 'node',
    timings: { healthTimeoutMs: 1, coreRequestTimeoutMs: 1 },
    keychain: () => null,
    account: () => 'mia',
    isOwnFolder: rootId => rootId === 'own',
    async control(_method, _path, body) {
      posted.push(body);
      return { ok: true, stored: '2', sourceChanges: 1 };
    },
    onRelayed: listener => {
      relayed = listener;
    },
    emit: (_channel, payload) => void told.push(payload),
    ...changed,
  });
  return { handlers, posted, told, relay: (...of: Parameters<typeof relayed>) => relayed(...of) };
}

test('a scan reaches Core whole, and a torn one does not', async () => {
  const scan = { sources: [{ bindingId: null }], drafts: [{}, { bindingId: 'own' }], scannedAt: 'now' };
  const ofOthers = { bindingId: 'of-others' };
  const found = { ...scan, sources: [ofOthers, ...scan.sources], drafts: [...scan.drafts, ofOthers] };
  const { handlers, posted } = setUp({ 'mcpImport.scan': found });
  const value = { nodeId: 'node', scannedAt: 'now', sources: 1, drafts: 2, stored: 0, sourceChanges: 1 };
  assert.deepEqual(await handlers['localRunner:mcpImportScan'](null), { ok: true, value });
  assert.deepEqual(posted, [scan]);
  const people = ['mia', 'ada'];
  const late = setUp({ 'mcpImport.scan': scan }, { account: () => people.shift()! });
  assert.deepEqual(await late.handlers['localRunner:mcpImportScan'](null), { ok: false, code: 'account_changed' });
  assert.deepEqual(late.posted, []);
  const torn = setUp({ 'mcpImport.scan': { sources: [] } });
  assert.deepEqual(await torn.handlers['localRunner:mcpImportScan'](null), {
    ok: false,
    code: 'mcp_import_scan_invalid',
  });
  assert.deepEqual(torn.posted, []);
});

test('a keychain value is kept under its reference, in no answer, and no longer than it is wanted', async () => {
  const kept: string[][] = [];
  const keychain = {
    available: () => true,
    write: async (...item: string[]) => void kept.push(item),
    remove: async (ref: string) => void kept.splice(0, kept.length, ...kept.filter(([one]) => one !== ref)),
  };
  const { handlers } = setUp({}, { keychain: () => keychain });
  const store = handlers['localRunner:storeMcpKeychainValue'];
  const remove = handlers['localRunner:removeMcpKeychainValue'];
  const codeOf = async (ref: string, value: string) => {
    const answer = await store(null, ref, value);
    return answer.ok ? 'ok' : answer.code;
  };
  assert.equal(await codeOf('cred:core:a', 'x'), 'keychain_reference_invalid');
  assert.equal(await codeOf('cred:keychain:a', 'x\ny'), 'keychain_value_invalid');
  assert.equal(await codeOf('cred:keychain:a', 'x'.repeat(8_193)), 'keychain_value_invalid');
  assert.equal(await codeOf('cred:keychain:a', 'secret'), 'ok');
  assert.deepEqual(kept, [['cred:keychain:a', 'secret']]);
  assert.deepEqual(await remove(null, 'a'), { ok: false, code: 'keychain_reference_invalid' });
  assert.deepEqual(await remove(null, 'cred:keychain:a'), { ok: true, value: { removed: true } });
  assert.deepEqual(kept, []);
  const without = setUp({}).handlers['localRunner:storeMcpKeychainValue'];
  assert.deepEqual(await without(null, 'cred:keychain:a', 'x'), { ok: false, code: 'keychain_unavailable' });
});

test('a server that had stopped may start again', async () => {
  const reset = async (answers: Record<string, unknown>, serverId = 'files') => {
    const answer = await setUp(answers).handlers['localRunner:mcpSessionsReset'](null, serverId);
    return answer.ok ? answer.value.reset : answer.code;
  };
  assert.equal(await reset({ 'mcpSessions.reset': { serverId: 'files', reset: 2 } }), 2);
  assert.equal(await reset({ 'mcpSessions.reset': { serverId: 'files', reset: 2_000 } }), 'mcp_sessions_reset_invalid');
  assert.equal(await reset({ 'mcpSessions.reset': { serverId: 'other', reset: 1 } }), 'mcp_sessions_reset_invalid');
  assert.equal(await reset({}), 'runner_capability_missing');
  assert.equal(await reset({}, 'a b'), 'mcp_sessions_request_invalid');
});

test('only a list of tools that Core stored is told, and only by its server', () => {
  const states: unknown[] = [];
  const { relay, told } = setUp({}, { noteServerState: async state => states.push(state) });
  const body = { serverId: 'files', tools: ['secret'] };
  relay(MCP_SERVER_SNAPSHOT_PATH, body, { status: 200, body: { stored: false } });
  relay(MCP_SERVER_SNAPSHOT_PATH, body, { status: 200, body: { stored: true } });
  assert.deepEqual(told, [{ serverId: 'files' }]);
  const report = { op: 'state', serverId: 'files', status: 'needs_auth', detail: { reason: 'keychain' } };
  relay(MCP_KERNEL_STATE_PATH, report, { status: 200, body: {} });
  assert.deepEqual(states, [{ serverId: 'files', status: 'needs_auth', reason: 'keychain' }]);
});

test('Core being away is never taken for having no servers', async () => {
  const core = { status: 200, data: { configs: [1] } as object, token: 'token' };
  const { coreMcpConfigs, coreMcpCredentialPut } = createCoreMcpConfigs({
    coreUrl: 'http://core',
    timeoutMs: 1,
    userToken: () => core.token,
    async fetchJson() {
      if (core.status === 0) throw new Error('away');
      return { ok: core.status === 200, status: core.status, data: core.data };
    },
  });
  const put = () => coreMcpCredentialPut(`mcp_runtime_${'a'.repeat(32)}`, 'cred:core:key', 'secret');
  assert.deepEqual([await coreMcpConfigs(), await put()], [[1], { ok: true, code: null }]);
  core.data = { ok: false, error: { code: 'credential_refused' } };
  assert.deepEqual(await put(), { ok: false, code: 'credential_refused' });
  core.status = 404;
  assert.deepEqual(await coreMcpConfigs(), []);
  core.status = 0;
  await assert.rejects(coreMcpConfigs(), { code: 'core_mcp_configs_unavailable' });
  assert.deepEqual(await put(), { ok: false, code: 'core_unreachable', unreachable: true });
  core.token = '';
  assert.deepEqual([await coreMcpConfigs(), (await put()).code], [[], 'not_signed_in']);
});
