import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  applyAgentKernelHydrate,
  availableAgentKernelMcpEndpoints,
  createAgentKernelClient,
  createAgentKernelState,
  enabledAgentKernelTools,
  parseAgentKernelDirectoryResponse,
  parseAgentKernelHydrateResponse,
} from './agentKernelClient.ts';
import {
  createToolStoreClient,
  parseVeskBrellToolStoreDirectoryResponse,
  parseVeskBrellToolStoreHealthResponse,
} from './toolStore.ts';

const id = (prefix: string, digit = 'a') => `${prefix}_${digit.repeat(32)}`;
const context = { contextId: id('context') };
const digest = '0'.repeat(64);
const time = '2026-01-01T00:00:00Z';

const run = {
  type: 'agent_kernel.run.v1',
  runId: id('agent_run'),
  contextId: context.contextId,
  domain: 'assistant',
  product: 'veskbrell',
  lifecycle: 'running',
  goalDigest: digest,
  requestedSkills: [],
  requestedTools: [],
  latestEventSeq: 2,
  resultDigest: null,
  failureCode: null,
  createdAt: time,
  updatedAt: time,
  terminalAt: null,
};
const event = (seq: number) => ({
  type: 'agent_kernel.event.v1',
  eventId: id('agent_event'),
  runId: run.runId,
  seq,
  eventType: 'run.created',
  facts: {},
  factsDigest: digest,
  occurredAt: time,
});
const publicRead = {
  readId: 'r',
  runId: run.runId,
  url: 'https://a.example',
  lifecycle: 'running',
  statusCode: null,
  contentType: null,
  responseDigest: null,
  failureCode: null,
};
const tool = {
  toolId: 'skill.run',
  description: 'Runs skills',
  domain: 'assistant',
  riskLevel: 'low',
  permissionClass: 'opt_in',
  enabled: true,
  revision: 1,
};
const skill = {
  skillId: 's',
  description: 'd',
  riskLevel: 'low',
  permissionClass: 'p',
  requiredTools: [],
  enabled: true,
  pinned: false,
  usageCount: 0,
  revision: 0,
};
const endpoint = { endpointId: 'e', transport: 'http', source: 'product_context', exposedTools: [] };
const directory = {
  type: 'agent_kernel.directory.v1',
  contextId: context.contextId,
  product: 'veskbrell',
  skills: [skill],
  tools: [tool],
  mcpEndpoints: [endpoint],
};

test('what the kernel offers is taken whole, and only in its own context', () => {
  const read = parseAgentKernelDirectoryResponse({ ok: true, directory }, context);
  const { displayName, vendor, lifecycle, availability } = read.mcpEndpoints[0]!;
  assert.deepEqual([displayName, vendor, lifecycle, availability], ['', '', 'available', 'available']);
  assert.equal(enabledAgentKernelTools(read).length, 1);
  assert.deepEqual(availableAgentKernelMcpEndpoints(null), []);

  const cases: [object, string][] = [
    [{ ok: true, directory, meta: 1 }, 'Agent Kernel response envelope is invalid.'],
    [{ skills: [{ ...skill, description: ' d' }] }, 'skill description is invalid.'],
    [{ skills: [{ ...skill, requiredTools: ['a', 'a'] }] }, 'skill requiredTools contains duplicates.'],
    [{ skills: [{ ...skill, pinned: 1 }] }, 'Agent Kernel skill policy is invalid.'],
    [{ tools: [{ ...tool, enabled: 'yes' }] }, 'Agent Kernel tool policy is invalid.'],
    [{ mcpEndpoints: [{ ...endpoint, source: 'x' }] }, 'Agent Kernel MCP source is invalid.'],
    [{ contextId: id('context', 'b') }, 'Agent Kernel directory does not belong to the current VeskBrell context.'],
  ];
  for (const [more, message] of cases) {
    const answer = 'directory' in more ? more : { ok: true, directory: { ...directory, ...more } };
    assert.throws(() => parseAgentKernelDirectoryResponse(answer, context), { message });
  }
  assert.throws(() => parseAgentKernelDirectoryResponse({ ok: true, directory }, null), {
    message: 'Authoritative ProductContext is unavailable.',
  });
});

test('a run with all that happened in it', () => {
  const whole = { run, events: [event(1), event(2)], invocations: [] };
  const read = parseAgentKernelHydrateResponse({ ok: true, hydrate: whole }, context);
  assert.deepEqual([read.browserPublicReads, read.checkpoint], [[], null]);
  const state = applyAgentKernelHydrate(createAgentKernelState('binding'), read);
  assert.equal(state.events.get(run.runId)?.length, 2);
  assert.ok(Object.isFrozen(state.runs.get(run.runId)));

  const { statusCode, ...incomplete } = publicRead;
  const cases: [object, string][] = [
    [{ events: [event(2)] }, 'Agent Kernel hydrate events are not canonical.'],
    [{ browserPublicReads: Array.from({ length: 201 }, () => publicRead) }, 'Agent Kernel public reads are invalid.'],
    [{ browserPublicReads: [incomplete] }, 'public read status is invalid.'],
    [{ browserPublicReads: [{ ...publicRead, lifecycle: 'x' }] }, 'Agent Kernel public read lifecycle is invalid.'],
    [{ browserPublicReads: [{ ...publicRead, runId: 'x' }] }, 'Agent Kernel public read runId mismatch.'],
    [{ checkpoint: 1 }, 'Agent Kernel checkpoint is invalid.'],
  ];
  for (const [more, message] of cases) {
    const hydrate = { ...whole, ...more };
    assert.throws(() => parseAgentKernelHydrateResponse({ ok: true, hydrate }, context), { message });
  }
});

test('requests to the kernel', async () => {
  let held: typeof context | null = context;
  const asked: unknown[][] = [];
  const answers: unknown[] = [];
  const client = createAgentKernelClient({
    async transport(...of) {
      asked.push(of);
      const answer = answers.shift();
      if (answer instanceof Error) throw answer;
      return answer;
    },
    context: () => held,
    basePath: '/v1/agent-kernel/',
  });
  const body = (value: object) => ({
    method: 'PUT',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(value),
  });
  answers.push({ ok: false }, { ok: true, directory });
  await client.setToolPolicy('skill.run', false);
  assert.deepEqual(asked, [
    ['/v1/agent-kernel/directory/tools/skill.run', body({ enabled: false })],
    ['/v1/agent-kernel/directory'],
  ]);
  answers.push(new Error('refused'));
  await assert.rejects(client.setToolPolicy('skill.run', false), { message: 'refused' });
  assert.equal(asked.length, 3);

  answers.push({ ok: true, run, replayed: 'yes' });
  await assert.rejects(client.getRun(run.runId), { message: 'Agent Kernel run response envelope is invalid.' });
  const page = (afterSeq: number, ...events: object[]) => ({ ok: true, page: { runId: run.runId, afterSeq, events } });
  const broken = { message: 'Agent Kernel event page is not contiguous and ascending.' };
  answers.push(page(5, event(6), event(8)), page(6, event(7)), page(5, event(6)));
  await assert.rejects(client.events(run as never, 5), broken);
  await assert.rejects(client.events(run as never, 5), broken);
  assert.equal((await client.events(run as never, 5)).events.length, 1);
  assert.equal(asked.at(-1)?.[0], `/v1/agent-kernel/runs/${run.runId}/events?afterSeq=5&limit=200`);

  // The account changes while the answer is on its way.
  answers.push({ ok: true, directory });
  const late = client.directory();
  held = { contextId: id('context', 'b') };
  await assert.rejects(late, { message: 'Agent Kernel directory does not belong to the current VeskBrell context.' });
});

const entry = {
  type: 'skill',
  id: 'letters',
  title: 'Letters',
  description: 'Writes letters',
  shelf: 'writing',
  enabled: true,
  pinned: false,
  advanced: false,
};
const store = {
  type: 'tool_store.directory.v1',
  contextId: context.contextId,
  product: 'veskbrell',
  view: 'standard',
  shelves: ['writing'],
  entries: [entry],
};
const catalog = {
  type: 'tool_store.catalog_health.v1',
  status: 'ready',
  schema: 'v1',
  generatedAt: time,
  ageSeconds: 0,
  totalSkills: 1,
  parseFailures: 0,
};
const bodyPack = {
  type: 'tool_store.body_pack_health.v1',
  status: 'ready',
  skillCount: 1,
  bodyCount: 1,
  blobCount: 1,
  shardCount: 1,
  fileCount: 1,
  missing: 0,
  packedBytes: 1,
};
const server = {
  endpointId: 'e',
  displayName: 'E',
  source: 'product_context',
  transport: 'http',
  lifecycle: 'active',
  availability: 'verified',
  exposedToolCount: 1,
  status: 'healthy',
};

test('the tool store', async () => {
  const asked: string[] = [];
  const client = createToolStoreClient(async path => {
    asked.push(path);
    return { ok: true, toolStore: store };
  }, context);
  await client.list();
  await client.list({ q: 'a b', type: 'skill' });
  await assert.rejects(client.list({ q: '' }), { message: 'Tool Store query is invalid.' });
  await assert.rejects(client.list({ q: ' a' }), { message: 'Tool Store query is invalid.' });
  assert.deepEqual(asked, ['/v1/tool-store?view=standard', '/v1/tool-store?view=standard&q=a+b&type=skill']);

  const core = { ...entry, type: 'core_tool', advanced: true };
  const cases: [object, string][] = [
    [{ note: 1 }, 'Tool Store directory contains unknown or missing fields.'],
    [{ entries: [{ ...entry, note: 1 }] }, 'Tool Store entry contains unknown or missing fields.'],
    [{ entries: [{ ...entry, advanced: true }] }, 'Tool Store advanced visibility is invalid.'],
    [{ entries: [core] }, 'Standard Tool Store response exposed an advanced Core tool.'],
    [{ shelves: ['a', 'a'] }, 'Tool Store shelves contains duplicates.'],
    [{ product: 'other' }, 'Tool Store does not belong to the current VeskBrell ProductContext.'],
  ];
  for (const [more, message] of cases) {
    const toolStore = { ...store, ...more };
    assert.throws(() => parseVeskBrellToolStoreDirectoryResponse({ ok: true, toolStore }, context), { message });
  }
  const advanced = { ok: true, toolStore: { ...store, view: 'advanced', entries: [core] } };
  assert.equal(parseVeskBrellToolStoreDirectoryResponse(advanced, context).entries.length, 1);
});

test('the health of the tool store', () => {
  const health = (more: object) => {
    const whole = {
      type: 'tool_store.health.v1',
      ...context,
      product: 'veskbrell',
      catalog,
      bodyPack,
      mcp: [server],
      ...more,
    };
    return parseVeskBrellToolStoreHealthResponse({ ok: true, toolStoreHealth: whole }, context);
  };
  assert.equal(health({}).mcp.length, 1);
  assert.equal(health({ catalog: { ...catalog, status: 'invalid', parseFailures: 3 } }).catalog.parseFailures, 3);
  const cases: [object, string][] = [
    [{ catalog: { ...catalog, status: 'stale', parseFailures: 1 } }, 'Usable Tool Store catalog health is incomplete.'],
    [{ catalog: { ...catalog, generatedAt: '2026-01-01T00:00Z' } }, 'Tool Store catalog generatedAt is invalid.'],
    [{ catalog: { ...catalog, status: 'missing' } }, 'Missing Tool Store catalog health claimed catalog facts.'],
    [{ bodyPack: { ...bodyPack, bodyCount: 2 } }, 'Ready Tool Store body-pack health is incomplete.'],
    [{ bodyPack: { ...bodyPack, status: 'partial' } }, 'Partial Tool Store body-pack health has no missing entries.'],
    [{ mcp: [{ ...server, lifecycle: 'catalog' }] }, 'Tool Store MCP source and lifecycle do not agree.'],
    [{ mcp: [{ ...server, availability: 'partial' }] }, 'Tool Store MCP lifecycle and availability do not agree.'],
    [{ mcp: [{ ...server, status: 'revoked' }] }, 'Tool Store MCP revoked status is invalid.'],
    [{ mcp: [{ ...server, status: 'unavailable' }] }, 'Tool Store MCP unavailable status is invalid.'],
  ];
  for (const [more, message] of cases) assert.throws(() => health(more), { message }, message);
});
