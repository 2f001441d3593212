import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  DEVICE_CONTEXT_SYNC_ALLOWED_SCOPES as allowed,
  DEVICE_CONTEXT_SYNC_FORBIDDEN_SCOPES as forbidden,
  normalizeDeviceCompanionHealthSnapshot as health,
  normalizeDeviceExtensionSyncContract as sync,
} from './companion.ts';
import { normalizeDeviceRegistryRecord as record, normalizeDeviceRegistrySnapshot as snapshot } from './registry.ts';

test('what acts for the user, told by whatever names it', () => {
  const facts = (value: object) => {
    const got = record({ id: 'd', ...value })!;
    return [got.kind, got.connectionState, got.isOnline];
  };
  const rows: [object, unknown[]][] = [
    [{ status: 'ONLINE' }, ['account_device', 'online', true]],
    [{ status: 'ok' }, ['account_device', 'unknown', false]],
    [{ status: 'ok', connected: 1 }, ['account_device', 'online', true]],
    [{ last_test_ok: 'failed' }, ['gateway_node', 'offline', false]],
    [{ kind: 'robot', browser: 'chrome' }, ['browser_agent', 'unknown', false]],
    [{ kind: 'robot', type: 'gateway' }, ['account_device', 'unknown', false]],
    [{ network_zone: 'z' }, ['runtime_node', 'unknown', false]],
  ];
  for (const [value, expected] of rows) assert.deepStrictEqual(facts(value), expected, JSON.stringify(value));
  assert.deepStrictEqual(record({ id: 'g', url: 'https://g.example', device_type: 'nas' })?.metadata, {
    url: 'https://g.example',
    deviceType: 'nas',
  });
  assert.equal(record({ name: 'nameless' }), null);
});

test('capabilities, and what can be resumed or handed off', () => {
  const listed = (capabilities: unknown) => {
    const got = record({ id: 'd', capabilities })!;
    return [got.capabilities, got.capabilityFlags];
  };
  const flags = { screen: true, input: 0, shell: false };
  assert.deepStrictEqual(listed(flags), [['screen', 'input'], flags]);
  assert.deepStrictEqual(listed(JSON.stringify(flags)), [['screen', 'input'], flags]);
  assert.deepStrictEqual(listed('screen, input'), [['screen', 'input'], {}]);
  const tiered = record({ id: 'd', executorMode: 'local', capabilitiesStatus: { ' Screen': 'ready', ' ': 'ready' } })!;
  assert.deepStrictEqual(tiered.capabilitiesStatus, { screen: 'executable' });
  assert.deepStrictEqual(tiered.capabilityDetails, {
    screen: { capability: 'screen', tier: 'executable', executorMode: 'native', metadata: {} },
  });
  const no = { liveSurfaceResume: false, browserThreadResume: false, localProjectResume: false, metadata: {} };
  const resume = (value: object) => record({ id: 'd', ...value })!.resumeSupport;
  assert.deepStrictEqual(resume({ task_resume: true }), {
    supported: true,
    sessionResume: true,
    taskResume: true,
    ...no,
  });
  assert.deepStrictEqual(resume({ resumeSupported: false }), {
    supported: false,
    sessionResume: false,
    taskResume: false,
    ...no,
  });
  const { supported, canReceive, routes } = record({
    id: 'd',
    handoff_support: { routes: 'a, b', receive: 'no' },
  })!.handoffSupport;
  assert.deepStrictEqual([supported, canReceive, routes], [true, false, ['a', 'b']]);
});

test('each kind and id stands once in a snapshot, with the latest values', () => {
  const twice = snapshot({ devices: [{ id: 'a', currentUrl: 'https://a.example' }] });
  assert.deepStrictEqual(
    twice.records.map(({ kind, id }) => `${kind}:${id}`),
    ['browser_agent:a', 'account_device:a'],
  );
  const agents = snapshot({
    agents: [{ id: 'a', label: 'old' }, { id: 'b' }],
    browserAgents: [{ id: 'a', label: 'new', online: 'yes' }],
  });
  assert.deepStrictEqual(
    agents.browserAgents.map(({ label }) => label),
    ['new'],
  );
  assert.deepStrictEqual([agents.total, agents.onlineCount], [3, 1]);
  assert.deepStrictEqual([snapshot(null).total, snapshot([{ id: 'a' }]).total], [0, 1]);
});

test('a companion never syncs conversations or artifacts', () => {
  const scopes = (value: object) => {
    const got = sync(value);
    return [got.allowedScopes, got.rejectedScopes, got.metadata.forbiddenScopeDetected];
  };
  const rows: [object, unknown[]][] = [
    [{}, [allowed, [], false]],
    [{ scopes: 'memories, chat_history' }, [['memory_references'], ['conversation_history'], true]],
    [{ scopes: 'chat_history' }, [[], ['conversation_history'], true]],
    [{ allowedScopes: [] }, [[], [], false]],
    [{ metadata: { syncScopes: 'habits, files' } }, [allowed, ['generated_artifact_files'], true]],
  ];
  for (const [value, expected] of rows) assert.deepStrictEqual(scopes(value), expected, JSON.stringify(value));

  const sent = {
    messages: ['secret'],
    conversationSyncAllowed: true,
    forbiddenScopes: [],
    sourceSignals: [{ title: 'secret' }],
  };
  const got = sync({ ...sent, scopes: 'chat_history', userHabits: [{ value: 12345 }, { value: 'x'.repeat(200) }] });
  assert.deepStrictEqual([got.conversationSyncAllowed, got.forbiddenScopes], [false, forbidden]);
  assert.deepStrictEqual(got.raw, {
    rawOmitted: true,
    rawOmittedReason: 'extension_sync_boundary_excludes_conversation_and_artifact_payloads',
    requestedScopes: ['chat_history'],
    rejectedScopes: ['conversation_history'],
    sourceSignalCount: 1,
    browserActionResultCount: 0,
    metadata: {},
  });
  assert.ok(!JSON.stringify(got).includes('secret'));
  assert.deepStrictEqual(
    got.userHabits.map(({ valuePreview }) => valuePreview?.length),
    [5, 160],
  );
});

test('whether a companion is well', () => {
  const checks = (...statuses: string[]) => ({ checks: statuses.map(status => ({ status })) });
  const boundary = sync({ paired: 'yes' }, 'd');
  assert.equal(health(checks('degraded', 'offline'))?.status, 'degraded');
  assert.equal(health(checks('offline', 'blocked'))?.status, 'blocked');
  assert.equal(health({ status: 'stale', ...checks('blocked') })?.status, 'degraded');
  const well = health({}, boundary)!;
  assert.deepStrictEqual([well.status, well.deviceId], ['healthy', 'd']);
  assert.equal(health({}), undefined);
});
