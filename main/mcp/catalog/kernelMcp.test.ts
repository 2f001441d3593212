import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildKernelMcpConfigCreate, kernelMcpConfigCreateRefusalOf } from '../../../core-adapter/mcp/configCreate.ts';
import { readKernelMcpDirectory } from '../../../core-adapter/mcp/directory.ts';
import {
  buildKernelMcpInstallPlanRequest,
  buildKernelMcpInstallRequest,
  kernelMcpInstallRefusalDetails,
  readKernelMcpInstallList,
  readKernelMcpInstallPlan,
  readKernelMcpInstallStarted,
} from '../../../core-adapter/mcp/managedInstall.ts';
import { kernelMcpPaths, kernelMcpRegistryPaths } from '../../../core-adapter/mcp/paths.ts';
import { readKernelMcpRegistryPage } from '../../../core-adapter/mcp/registry.ts';
import { readKernelMcpConfigList } from '../../../core-adapter/mcp/serverConfig.ts';
import { readKernelMcpPrompts, readKernelMcpServerLogs } from '../../../core-adapter/mcp/serverLogs.ts';
import {
  buildKernelMcpGrantApproval,
  readKernelMcpGrant,
  readKernelMcpGrants,
  readKernelMcpStoredProposal,
} from '../../../core-adapter/mcp/trustCards.ts';
import { createLocalCore } from '../../../stand-ins/core/localCore.ts';
import { createTestDesktop } from '../../../stand-ins/core/testDesktop.ts';
import { fetchJson } from '../../shared/core-requests/fetchJson.ts';
import { createRoutePort } from '../../shared/core-requests/routeBridge.ts';
import { createKernelMcpBridge, KERNEL_MCP_TIMEOUT_MS, normalizeKernelMcpRequest } from './kernelMcp.ts';

const M = '/v1/agent-kernel/mcp';
const NODE = `device_node_${'a'.repeat(32)}`;
const ENDPOINT = `mcp_runtime_${'b'.repeat(32)}`;
const FLOW = `mcp_oauth_flow_${'c'.repeat(32)}`;
const scope = { kind: 'user' };
const create = (server: object) => ({ serverId: 'a', displayName: 'A', scope, server });
const remote = { kind: 'remote_url', url: 'https://a.example', site: 'cloud' };
const plan = { source: { npm: { name: '@club/archive' } }, nodeId: NODE, scope };
const proxy = (allow: string[]) => ({ ...plan, egress: { mode: 'proxy', allow } });
const select = (many: number, more = {}) => ({
  nodeId: NODE,
  selections: Array.from({ length: many }, (_, at) => ({ draftId: `d${at}`, scope, ...more })),
});

test('a page reaches the routes of connectors, with bodies made anew, and nothing else', () => {
  const [PATH, METHOD, QUERY, BODY] = ['path_not_allowed', 'method_not_allowed', 'query_invalid', 'body_invalid'];
  const cases: [method: string | undefined, path: string, body: unknown, expected: string | object][] = [
    [undefined, M, undefined, PATH],
    [undefined, `${M}/configs#top`, undefined, PATH],
    [undefined, `${M}/configs/../grants`, undefined, PATH],
    [undefined, `${M}//configs`, undefined, PATH],
    [undefined, `${M}/oauth/callback`, undefined, PATH],
    [undefined, `${M}/servers/./logs`, undefined, PATH],
    [undefined, `${M}/servers/%2e/logs`, undefined, PATH],
    [undefined, `${M}/registry/servers?q=${'x'.repeat(2_048)}`, undefined, PATH],
    ['PUT', `${M}/configs/${ENDPOINT}/credentials/cred%3Akeychain%3Ax`, { value: 'x' }, PATH],
    ['DELETE', `${M}/configs`, undefined, METHOD],
    [undefined, `${M}/grants?includeRevoked=1&includeRevoked=1`, undefined, QUERY],
    [undefined, `${M}/grants?all=1`, undefined, QUERY],
    [undefined, `${M}/servers/a/logs?limit=201`, undefined, QUERY],
    [undefined, `${M}/servers?projectId=p:1`, undefined, { path: `${M}/servers?projectId=p%3A1` }],
    [undefined, `${M}/registry/servers?q=a+b`, undefined, { path: `${M}/registry/servers?q=a%20b` }],
    ['post', `${M}/configs/${ENDPOINT}/uninstall`, undefined, { method: 'POST', body: {} }],
    ['PUT', `${M}/configs/${ENDPOINT}/credentials/cred%3Acore%3Ax`, { value: 'x\ny' }, BODY],
    ['PUT', `${M}/configs/${ENDPOINT}/enabled`, { enabled: 1 }, BODY],
    ['POST', `${M}/servers/a/trust-card`, null, { body: {} }],
    ['POST', `${M}/servers/a/trust-card`, { projectId: null }, { body: {} }],
    ['POST', `${M}/import`, select(0), BODY],
    ['POST', `${M}/import`, select(65), BODY],
    ['POST', `${M}/import`, select(1, { credentials: { c: 'env' } }), BODY],
    ['POST', `${M}/import`, select(1, { note: 1 }), BODY],
    ['POST', `${M}/import`, select(64), { body: select(64) }],
    ['POST', `${M}/configs`, create({ ...remote, site: 'runner' }), BODY],
    ['POST', `${M}/configs`, create({ ...remote, nodeId: NODE }), BODY],
    [
      'POST',
      `${M}/configs`,
      create(remote),
      { body: create({ ...remote, transport: 'streamable_http', nodeId: null }) },
    ],
    [
      'POST',
      `${M}/configs`,
      create({ kind: 'local_command', nodeId: NODE, command: 'x' }),
      { body: create({ kind: 'local_command', nodeId: NODE, command: 'x', args: [], cwd: null }) },
    ],
    ['POST', `${M}/install/plan`, { ...plan, egress: { mode: 'loopback', ports: [9_876] } }, BODY],
    ['POST', `${M}/install/plan`, proxy(['printer.local']), BODY],
    ['POST', `${M}/install/plan`, proxy(['a.example', 'a.example']), BODY],
    ['POST', `${M}/install/plan`, { ...plan, env: { MY_TOKEN: 'x' } }, BODY],
    ['POST', `${M}/install`, { ...plan, planDigest: 'a'.repeat(64), confirmation: 'yes' }, BODY],
    ['POST', `${M}/install`, { ...plan, planDigest: 'A'.repeat(64), confirmation: 'install' }, BODY],
    ['PUT', `${M}/configs/${ENDPOINT}/runtime-settings`, {}, BODY],
    ['PUT', `${M}/oauth/clients`, { issuer: 'https://me@a.example', clientId: 'x' }, BODY],
    ['PUT', `${M}/oauth/clients`, { issuer: 'https://a.example/?x', clientId: 'x' }, BODY],
    ['PUT', `${M}/oauth/clients`, { issuer: 'https://a.example', clientId: 'x', clientSecret: '' }, BODY],
    ['POST', `${M}/oauth/start`, { serverId: 'a', reason: null }, BODY],
  ];
  for (const [method, path, body, expected] of cases) {
    const name = `${method ?? 'GET'} ${path.slice(0, 120)} ${JSON.stringify(body)?.slice(0, 120)}`;
    const ask = () => normalizeKernelMcpRequest(path, { method, body });
    if (typeof expected === 'string') assert.throws(ask, { message: `kernel_mcp_${expected}` }, name);
    else assert.deepEqual({ ...ask(), ...expected }, ask(), name);
  }
  const asked = proxy(['a.example']);
  const sent = normalizeKernelMcpRequest(`${M}/install/plan`, { method: 'POST', body: asked }).body;
  assert.deepEqual(sent, {
    source: { npm: { name: '@club/archive', version: null } },
    nodeId: NODE,
    scope,
    egress: { mode: 'proxy', allow: ['a.example'], ports: [443] },
  });
});

test('what the opener of sign-in pages hears', async () => {
  const heard: unknown[] = [];
  const oauthOpener = { remember: (of: unknown) => heard.push(of), forget: (flow: string) => heard.push(flow) };
  const answer = { ok: true, status: 200, data: { ok: true, start: 1 } as object };
  const bridge = createKernelMcpBridge(async () => answer, { oauthOpener });
  const start = () => bridge(`${M}/oauth/start`, { method: 'POST', body: { serverId: 'a' } });
  await start();
  await bridge(`${M}/oauth/flows/${FLOW}`, {});
  await bridge(`${M}/oauth/flows/${FLOW}/cancel`, { method: 'POST' });
  answer.data = { ok: false };
  await start();
  assert.deepEqual(heard, [{ ok: true, start: 1 }, FLOW]);
});

test('a connector is found, added, allowed, watched, switched off and removed at the local Core', async t => {
  const core = await createLocalCore();
  t.after(core.close);
  const desktop = createTestDesktop(core);
  await desktop.login(core.people.user);
  const bridge = createKernelMcpBridge(
    createRoutePort({
      fetchJson,
      userToken: () => desktop.token,
      baseUrl: core.gatewayUrl,
      timeoutMs: KERNEL_MCP_TIMEOUT_MS,
    }),
  );
  async function ask<T>(read: (payload: unknown) => T | null, path: string | null, method = 'GET', body?: unknown) {
    const { payload, ...answer } = await bridge(path, { method, body });
    const got = read(payload);
    assert.ok(got, `${method} ${path}: ${JSON.stringify([answer, payload]).slice(0, 2_000)}`);
    return got;
  }
  const anything = (payload: unknown) => payload as object;

  const { servers, nextCursor, unreadable } = await ask(readKernelMcpRegistryPage, kernelMcpRegistryPaths.servers());
  assert.deepEqual([servers.length, nextCursor, unreadable], [20, '20', 1]);

  const typed = { serverId: 'notes', displayName: 'Notes', scope: { kind: 'user' as const } };
  const at = (url: string) =>
    buildKernelMcpConfigCreate({ ...typed, server: { kind: 'remote_url', url, site: 'cloud' } });
  const refusal = await ask(anything, kernelMcpPaths.createConfig(), 'POST', at('http://notes.example'));
  assert.equal(kernelMcpConfigCreateRefusalOf(refusal), 'cloud_https_only');
  await ask(anything, kernelMcpPaths.createConfig(), 'POST', at('https://notes.example'));
  const list = () => ask(readKernelMcpConfigList, kernelMcpPaths.configs());
  const directory = () => ask(readKernelMcpDirectory, kernelMcpPaths.servers());
  const { configs, unreadable: broken } = await list();
  assert.deepEqual([configs.length, broken, (await directory()).unreadable], [5, 0, 0]);

  const card = await ask(readKernelMcpStoredProposal, kernelMcpPaths.trustCard('calendar'), 'POST', {});
  const [first] = card.proposal.tools;
  const approval = buildKernelMcpGrantApproval(card.proposal, {
    tools: [{ name: first!.name, sideEffectClass: first!.sideEffectClass }],
  });
  const approve = kernelMcpPaths.approve(card.proposal.confirmationId);
  const { grant } = await ask(payload => payload as { grant: unknown }, approve, 'POST', approval);
  assert.equal(readKernelMcpGrant(grant)?.server.serverId, 'calendar');
  assert.equal((await ask(readKernelMcpGrants, kernelMcpPaths.grants())).grants.length, 2);
  const shown = (await directory()).servers.find(({ serverId }) => serverId === 'calendar');
  assert.deepEqual(shown?.grant?.tools, ['list_events']);
  const logs = await ask(readKernelMcpServerLogs, kernelMcpPaths.logs('calendar', { limit: 1 }));
  assert.deepEqual([logs.events.length, logs.truncated], [1, true]);
  assert.equal((await ask(readKernelMcpPrompts, kernelMcpPaths.prompts('calendar'))).length, 1);

  const { endpointId } = configs.find(({ config }) => config.serverId === 'notes')!;
  await ask(anything, kernelMcpPaths.configEnabled(endpointId), 'PUT', { enabled: false });
  assert.equal((await list()).configs.find(one => one.endpointId === endpointId)?.lifecycle, 'disabled');
  await ask(anything, kernelMcpPaths.config(endpointId), 'DELETE');
  assert.equal((await list()).configs.length, 4);

  const wish = { source: { registry: { name: 'example.coast/library', version: '1.2.0' } }, nodeId: NODE, scope };
  const asked = buildKernelMcpInstallPlanRequest(wish);
  const shownPlan = await ask(readKernelMcpInstallPlan, kernelMcpRegistryPaths.plan(), 'POST', asked);
  const confirm = (planDigest: string) => buildKernelMcpInstallRequest({ ...wish, planDigest });
  const changed = await ask(anything, kernelMcpRegistryPaths.install(), 'POST', confirm('a'.repeat(64)));
  assert.deepEqual(kernelMcpInstallRefusalDetails(changed).plan, shownPlan);
  await ask(readKernelMcpInstallStarted, kernelMcpRegistryPaths.install(), 'POST', confirm(shownPlan.planDigest));
  const { installs } = await ask(readKernelMcpInstallList, kernelMcpRegistryPaths.installs());
  assert.deepEqual([installs[0]?.state, installs[0]?.registryName], ['installing', 'example.coast/library']);
});
