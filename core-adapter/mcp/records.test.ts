import assert from 'node:assert/strict';
import { test } from 'node:test';
import { kernelMcpConfigCreateRefusalOf, wordsOfCommand } from './configCreate.ts';
import { readKernelMcpDirectory, readKernelMcpDirectoryEntry } from './directory.ts';
import {
  buildKernelMcpImportCommit,
  readKernelMcpImportCandidates,
  readKernelMcpImportCommitResult,
  readKernelMcpImportSource,
} from './importCandidates.ts';
import {
  kernelMcpDiscoveryStateOf,
  kernelMcpEgressFromText,
  kernelMcpEnvLiteralRefusal,
  kernelMcpManagedEnvLiteralIssue,
  parseKernelMcpNpmSpec,
  readKernelMcpEgress,
  readKernelMcpInstallPlan,
  readKernelMcpManaged,
} from './managedInstall.ts';
import { kernelMcpPaths, kernelMcpRegistryPaths } from './paths.ts';
import { readKernelMcpClientSupport, readKernelMcpRegistryEntry, readKernelMcpRegistryPage } from './registry.ts';
import {
  kernelMcpServerConfigIssue,
  type McpServerConfigV1,
  readKernelMcpConfigList,
  readKernelMcpServerConfig,
} from './serverConfig.ts';
import { readKernelMcpResultImages, readKernelMcpServerLogs, readKernelMcpSessionsReset } from './serverLogs.ts';
import { buildKernelMcpGrantApproval, readKernelMcpGrant, readKernelMcpStoredProposal } from './trustCards.ts';

const id = (prefix: string) => `${prefix}_${'a'.repeat(32)}`;
const digest = '0'.repeat(64);
const at = '2026-01-01T00:00:00Z';
const runner = { kind: 'runner', deviceId: id('device_node') } as const;
const cloud = { kind: 'cloud_isolated' } as const;
const range = { min: '2024-11-05', max: '2025-06-18' };

const base = {
  v: 1,
  serverId: 'notes',
  displayName: 'Notes',
  scope: { kind: 'user' },
  origin: null,
  protocolRange: range,
  configDigest: digest,
  unsupportedFields: [],
};
const launch = { command: '/usr/bin/notes', args: [], cwd: null, envRefs: {} };
const program = { ...base, transport: 'stdio', executionSite: runner, launch };
const site = { ...base, transport: 'streamable_http', executionSite: cloud, url: 'https://notes.example/mcp' };

test('which configurations are none, and why', () => {
  const run = (command: string) => ({ ...program, launch: { ...launch, command } });
  const literal = (name: string) => ({
    ...program,
    launch: { ...launch, envRefs: { [name]: { kind: 'literal', value: 'x' } } },
  });
  const cases: [object, string | null][] = [
    [program, null],
    [site, null],
    [{ ...program, url: 'https://a.example' }, 'stdio_shape'],
    [{ ...site, url: undefined }, 'http_shape'],
    [{ ...site, protocolRange: { min: '2025-06-18', max: '2024-11-05' } }, 'protocol_range'],
    [{ ...site, transport: 'legacy_sse', protocolRange: { min: '2025-03-26', max: '2025-06-18' } }, 'legacy_sse_range'],
    [run('/usr/bin/SH'), 'disallowed_launcher'],
    [run('C:\\Tools\\sh'), 'disallowed_launcher'],
    [literal('API_KEY'), 'secret_literal'],
    [literal('REGION'), null],
    [{ ...site, url: 'ftp://a.example' }, 'url_scheme'],
    [{ ...site, url: 'https://me@a.example' }, 'url_userinfo'],
    [{ ...site, url: 'https://10.0.0.5' }, 'local_needs_runner'],
    [{ ...site, url: 'https://10.0.0.5', executionSite: runner }, null],
    [{ ...site, url: 'http://a.example' }, 'public_https'],
    [{ ...site, url: 'http://a.example', executionSite: runner }, null],
    [{ ...site, unsupportedFields: ['a', 'a'] }, 'unsupported_fields_unique'],
  ];
  for (const [config, issue] of cases) {
    const name = JSON.stringify(config);
    assert.equal(kernelMcpServerConfigIssue(config as McpServerConfigV1), issue, name);
    assert.equal(readKernelMcpServerConfig(JSON.parse(name)) === null, issue !== null, name);
  }
  for (const more of [{ egress: { mode: 'denied' } }, { riskProfile: null }, { note: 1 }]) {
    assert.equal(readKernelMcpServerConfig({ ...site, ...more }), null, JSON.stringify(more));
  }
});

const row = {
  endpointId: id('mcp_runtime'),
  config: site,
  layer: 'veskbrell',
  lifecycle: 'active',
  sourceState: 'none',
  credentials: [],
  skippedCredentials: [],
  priority: {},
  importedFromNodeId: null,
  createdAt: at,
  updatedAt: at,
};
const server = {
  serverId: 'notes',
  displayName: 'Notes',
  transport: 'streamable_http',
  url: null,
  launch: null,
  executionSite: cloud,
  site: 'cloud',
  protocolRange: range,
  unsupportedFields: [],
  state: null,
  grant: null,
};

test('a typed command is taken apart as it is meant', () => {
  const cases: [line: string, words: string[]][] = [
    [' club-archive  --read ', ['club-archive', '--read']],
    [`"/My apps/notes" --folder="My notes" '' it's`, ['/My apps/notes', '--folder=My notes', '', "it's"]],
    ['C:\\notes\\run.exe a"b', ['C:\\notes\\run.exe', 'a"b']],
  ];
  for (const [line, words] of cases) assert.deepEqual(wordsOfCommand(line), words, JSON.stringify(line));
});

test('a broken row hides only itself', () => {
  const origin = { format: 'codex_toml', path: 'config.toml', sha256: digest };
  const bad = [
    { ...row, note: 1 },
    { ...row, layer: 'user' },
    { ...row, config: { ...site, origin } },
    { ...row, config: { ...site, url: 'nowhere' } },
    null,
  ];
  const devices = [{ nodeId: 'x', scannedAt: at, drafts: 1 }];
  const read = readKernelMcpConfigList({ configs: [row, ...bad, { ...row, managed: null }], devices });
  assert.deepEqual([read?.configs.length, read?.devices.length, read?.unreadable], [2, 0, 5]);
  assert.equal(read?.configs[1]?.managedInstall, null);

  const directory = readKernelMcpDirectory({ servers: [{ ...server, site: 'device' }, server, { ...server, url: 1 }] });
  assert.deepEqual([directory?.servers.length, directory?.unreadable], [1, 2]);
});

test('what is told of a server is read as far as it reads', () => {
  const detailOf = (detail: unknown) =>
    readKernelMcpDirectoryEntry({
      ...server,
      state: { serverId: 'notes', status: 'needs_auth', detail, updatedAt: at },
    })?.state?.detail;
  assert.equal(detailOf([])?.reason, null);
  const code = detailOf({ oauth: 'expired', persistent: 'yes', httpStatus: 600 });
  assert.deepEqual(
    [code?.oauth, code?.oauthDetail, code?.persistent, code?.httpStatus],
    ['expired', null, false, null],
  );
  const record = detailOf({ oauth: { phase: 'pending', issuer: 'http://a.example', scopes: ['a', 'b c'] } });
  assert.deepEqual([record?.oauth, record?.oauthDetail?.issuer, record?.oauthDetail?.scopes], [null, null, ['a']]);
  const riskTags = Array.from({ length: 20 }, (_, tag) => `tag_${tag}`);
  assert.equal(detailOf({ tools: [{ name: 'a', toolVersion: digest, riskTags }, {}] })?.tools[0]?.riskTags?.length, 16);
  const other = { serverId: 'other', status: 'ready', detail: {}, updatedAt: at };
  assert.equal(readKernelMcpDirectoryEntry({ ...server, state: other }), null);
  assert.equal(readKernelMcpDirectoryEntry({ ...server, toolLoad: { loading: 'later' } })?.toolLoad, null);
});

test('servers of the public directory', () => {
  const entry = { name: 'example.club/archive', version: '1.0.0', installSupport: 'managed_npm' };
  const inner = { ...entry, status: 'active' };
  const servers = [
    entry,
    { ...entry, title: 'Again' },
    { server: inner, status: 'deleted' },
    { ...entry, version: '2', installSupport: `unsupported:${'x'.repeat(41)}` },
  ];
  const page = readKernelMcpRegistryPage({ servers, metadata: { nextCursor: 'n' } });
  assert.deepEqual([page?.servers.length, page?.unreadable, page?.nextCursor], [1, 1, 'n']);
  const of = (more: object) => readKernelMcpRegistryEntry({ ...entry, ...more });
  assert.equal(of({ repository: { url: 'http://a.example' } })?.repository, null);
  assert.equal(of({ title: 'Safe\u202e\ntxt' })?.title, 'Safe txt');
  const environmentVariables = [{ name: 'API_KEY', isSecret: false }, { name: '1' }];
  const packages = [{ identifier: 'a' }, { registryType: 'npm', identifier: 'a', environmentVariables }];
  const [found, ...more] = of({ packages })!.packages;
  assert.deepEqual([more, found?.envVars.map(({ secret }) => secret)], [[], [true]]);
  const handshake = Array.from({ length: 9 }, () => '2025-06-18');
  assert.equal(readKernelMcpClientSupport({ support: { handshake } })?.rows.length, 8);
  assert.equal(kernelMcpRegistryPaths.servers({ q: '  ' }), '/v1/agent-kernel/mcp/registry/servers');
  assert.equal(kernelMcpRegistryPaths.servers({ q: 'a\u0001' }), null);
  assert.equal(kernelMcpRegistryPaths.servers({ sort: 'newest' }), null);
  assert.equal(kernelMcpRegistryPaths.detail('a/b', '1/2'), null);
  const logs = kernelMcpPaths.logs('a', { projectId: 'p', limit: 5 });
  assert.equal(logs, '/v1/agent-kernel/mcp/servers/a/logs?projectId=p&limit=5');
  assert.deepEqual([kernelMcpPaths.logs('a', { limit: 0 }), kernelMcpPaths.servers('a b')], [null, null]);
});

test('installations', () => {
  assert.deepEqual(parseKernelMcpNpmSpec('@club/archive@1.2.0'), { name: '@club/archive', version: '1.2.0' });
  assert.deepEqual(parseKernelMcpNpmSpec('@club/archive@'), { name: '@club/archive', version: null });
  assert.equal(parseKernelMcpNpmSpec('archive@latest'), null);
  const egress: [string, object, string[]][] = [
    ['', { mode: 'denied' }, []],
    ['a.example, localhost:9876', { mode: 'proxy', allow: ['a.example'], ports: [443] }, ['localhost:9876']],
    ['127.0.0.1:9876 本机:9876', { mode: 'loopback', ports: [9_876] }, []],
    ['A.example、b', { mode: 'proxy', allow: ['a.example'], ports: [443] }, ['b']],
  ];
  for (const [typed, expected, invalid] of egress) {
    assert.deepEqual(kernelMcpEgressFromText(typed), { egress: expected, invalid }, JSON.stringify(typed));
  }
  assert.equal(readKernelMcpEgress({ mode: 'loopback' }), null);
  const literals = [
    [['1A', ''], 'name_invalid'],
    [['MY_TOKEN', ''], 'name_secret'],
    [['node_options', ''], 'name_reserved'],
    [['REGION', 'a\nb'], 'value_newline'],
    [['REGION', '界'.repeat(400)], 'value_too_long'],
    [['REGION', ''], null],
  ] as const;
  for (const [[name, value], issue] of literals)
    assert.equal(kernelMcpManagedEnvLiteralIssue(name, value), issue, JSON.stringify(name));
  assert.deepEqual(kernelMcpEnvLiteralRefusal('Env PATH cannot be a literal of a managed server (name_reserved).'), {
    name: 'PATH',
    issue: 'name_reserved',
  });

  // What is not used of a long list is named.
  const hosts = Array.from({ length: 34 }, (_, at) => `h${at}.example`);
  assert.deepEqual(kernelMcpEgressFromText(hosts.join()).invalid, ['h32.example', 'h33.example']);

  const plan = { planDigest: digest, npm: { name: 'archive', version: '1.0.0' }, egress: { mode: 'denied' } };
  assert.deepEqual(readKernelMcpInstallPlan({ plan })?.egress, { mode: 'denied' });
  // Nobody agrees to what could not be shown to them.
  assert.equal(readKernelMcpInstallPlan({ ...plan, egress: { mode: 'everything' } }), null);

  const managed = { installId: 'i', state: 'installed', npm: { name: 'archive', version: '1.0.0' } };
  assert.equal(readKernelMcpManaged({ ...managed, latestVersion: '1.0.0' })?.latestVersion, null);
  const entry = readKernelMcpRegistryEntry({
    name: 'example.club/archive',
    version: '2.0.0',
    installSupport: 'managed_npm',
    packages: [{ registryType: 'npm', identifier: 'archive', version: '2.0.0' }],
  })!;
  const stateOf = (state: string, version: string, granted = true) => {
    const install = readKernelMcpManaged({
      ...managed,
      state,
      npm: { name: 'archive', version },
      latestVersion: null,
    })!;
    return kernelMcpDiscoveryStateOf(entry, { installs: [{ install, hostBound: false, granted }] }).state;
  };
  const states = [
    stateOf('installed', '1.0.0'),
    stateOf('installed', '2.0.0'),
    stateOf('installed', '2.0.0', false),
    stateOf('installing', '1.0.0'),
    stateOf('failed', '2.0.0'),
  ];
  assert.deepEqual(states, ['outdated', 'enabled', 'installed', 'installing', 'not_installed']);
  assert.equal(kernelMcpDiscoveryStateOf({ ...entry, hostBound: 'x' }, { installs: [] }).state, 'host_bound');
});

test('permissions cover what was on the card, and no more', () => {
  // A tool that is broken or stands there twice keeps nobody from allowing the others.
  const tools = [{ name: 'read' }, { name: 'read' }, { name: '' }, { name: 'write' }];
  const stored = { state: 'pending', proposal: { confirmationId: 'c', tools }, serverStatus: { tools: 2 } };
  const { proposal: card, ...more } = readKernelMcpStoredProposal(stored)!;
  assert.deepEqual(
    [card.tools.map(({ name }) => name), more],
    [['read', 'write'], { state: 'pending', grantId: null }],
  );
  const read = { name: 'read', sideEffectClass: 'read' };
  const build = (tools: object[], more = {}) => buildKernelMcpGrantApproval(card, { tools, ...more });
  assert.deepEqual(build([read]), { tools: [read] });
  const refused = [[], [read, read], [{ ...read, name: 'delete' }], [{ ...read, sideEffectClass: 'harmless' }]];
  for (const tools of refused) assert.equal(build(tools), null, JSON.stringify(tools));
  assert.equal(build([read], { outboundDataClasses: ['none', 'personal'] }), null);

  const grant = {
    v: 1,
    grantId: 'g',
    projectId: null,
    userId: 'u',
    grantedBy: 'u',
    grantedAt: at,
    revokedAt: null,
    server: { serverId: 'notes', configDigest: digest, serverInfo: null },
    account: { credentialRef: null, oauthSubject: null },
    toolScope: [{ name: 'read', toolVersion: digest }],
    dataScope: { projectRoots: [], outboundDataClasses: ['none'] },
    sideEffects: ['read'],
  };
  assert.deepEqual(readKernelMcpGrant({ ...grant, toolClasses: { read: 'read', x: 'y' } })?.toolClasses, {
    read: 'read',
  });
  const pattern = { pattern: 'r*', versionPolicy: 'exact', toolVersions: [] };
  for (const more of [
    { sideEffects: ['none', 'read'] },
    { revokedAt: '2025-01-01T00:00:00Z' },
    { toolScope: pattern },
  ]) {
    assert.equal(readKernelMcpGrant({ ...grant, ...more }), null, JSON.stringify(more));
  }
});

test('a log with a key that is not known is not shown, since it could hold a secret', () => {
  const state = { status: 'ready', detail: { toolCount: 1 }, updatedAt: at };
  const event = { kind: 'tool_snapshot', at, configDigest: digest, toolCount: 1, protocolVersion: null };
  const log = { ok: true, serverId: 'notes', site: 'cloud', state, events: [event], truncated: false };
  assert.equal(readKernelMcpServerLogs(log)?.events.length, 1);
  const bad = [
    { state: { ...state, detail: { API_KEY: 'x' } } },
    { state: { ...state, detail: { reason: 'x'.repeat(201) } } },
    { events: [event, { ...event, kind: 'progress' }] },
    { events: Array.from({ length: 201 }, () => event) },
  ];
  for (const more of bad) assert.equal(readKernelMcpServerLogs({ ...log, ...more }), null, JSON.stringify(more));
  assert.equal(readKernelMcpSessionsReset({ serverId: 'notes', reset: 1 }, 'other'), null);
  assert.equal(readKernelMcpResultImages({ images: [{}], omitted: [] }), null);
  assert.equal(kernelMcpConfigCreateRefusalOf({ details: { refusal: 'url_invalid' } }), 'url_invalid');
});

test('what is taken over of other programs names its credentials and never holds one', () => {
  const source = { format: 'claude_user_json', layer: 'user', label: '~/.claude.json', codexTrust: null };
  const file = {
    ...source,
    sourceId: 's',
    bindingId: null,
    status: 'ok',
    fileSha256: digest,
    serverCount: 1,
    errorLine: null,
    unboundLocalEntries: 0,
  };
  const files: [object, boolean][] = [
    [{}, true],
    [{ status: 'parse_error', fileSha256: null }, true],
    [{ fileSha256: null }, false],
    [{ label: 'C:\\Users\\me' }, false],
    [{ layer: 'project' }, false],
    [{ codexTrust: 'trusted' }, false],
  ];
  for (const [more, reads] of files) {
    assert.equal(readKernelMcpImportSource({ ...file, ...more }) !== null, reads, JSON.stringify(more));
  }

  const credential = {
    candidateId: 'c',
    target: { kind: 'header', name: 'Authorization' },
    source: 'env_http_headers',
    varNames: ['TOKEN'],
    template: `Bearer \${TOKEN}`,
    secret: true,
  };
  const draft = {
    draftId: 'd',
    nodeId: id('device_node'),
    source,
    name: 'notes',
    serverId: 'notes',
    layer: 'user',
    claudeScope: 'user',
    bindingId: null,
    transport: 'streamable_http',
    enabledInSource: true,
    proposedConfig: site,
    notImportable: null,
    defaultExecutionSite: cloud,
    siteChoices: ['cloud'],
    commandLine: null,
    url: site.url,
    warnings: [],
    unsupportedFields: [],
    priority: {},
    existing: null,
  };
  const secret = `ghp_${'a'.repeat(30)}`;
  const credentials: [object, boolean][] = [
    [{}, true],
    [{ varNames: ['OTHER'] }, false],
    [{ varNames: [] }, false],
    [{ template: `Bearer \${TOKEN:-<redacted>}` }, true],
    [{ template: `Bearer \${TOKEN:-${secret}}` }, false],
    [{ template: `Bearer \${TOKEN} ${secret}` }, false],
    [{ source: 'plaintext', varNames: [], template: null }, true],
    [{ source: 'plaintext', varNames: [], template: null, secret: false }, false],
  ];
  const answer = (candidates: object[]) =>
    readKernelMcpImportCandidates({ nodeId: id('device_node'), scannedAt: at, sources: [file], candidates });
  for (const [more, reads] of credentials) {
    const read = answer([{ ...draft, credentials: [{ ...credential, ...more }] }]);
    assert.deepEqual([read?.candidates.length, read?.unreadable], reads ? [1, 0] : [0, 1], JSON.stringify(more));
  }
  assert.equal(answer([{ ...draft, credentials: [], notImportable: 'x' }])?.unreadable, 1);

  const selection = { draftId: 'd', scope: { kind: 'user' as const } };
  const commit = (selections: (typeof selection)[]) =>
    buildKernelMcpImportCommit({ nodeId: id('device_node'), selections });
  assert.deepEqual(commit([selection])?.selections, [
    { ...selection, executionSite: 'default', credentials: {}, replace: false },
  ]);
  assert.equal(commit([selection, selection]), null);
  const { secret: _, ...task } = { ...credential, ref: 'cred:core:x', store: 'core' };
  const result = (store: string) =>
    readKernelMcpImportCommitResult({
      ok: true,
      refused: [],
      imported: [
        {
          draftId: 'd',
          endpointId: row.endpointId,
          config: site,
          replaced: false,
          credentialTasks: [{ ...task, store }],
        },
      ],
    });
  assert.deepEqual([result('core')?.imported.length, result('skip')], [1, null]);
});
