import assert from 'node:assert/strict';
import { once } from 'node:events';
import { test } from 'node:test';
import type { SecretGrantRequest } from '../../core-contracts/mcp/grants.ts';
import { recordingLog } from '../../shared/log.ts';
import { until } from '../../shared/testing/until.ts';
import { CONNECTOR_URL, ISSUER, openConnectorSite } from '../../stand-ins/connectors/connectorSite.ts';
import { visitSignIn } from '../../stand-ins/connectors/visitor.ts';
import { DeviceMcpOAuthHost, type DeviceMcpOAuthHostDeps, deviceOAuthConfigOf } from './deviceOAuthHost.ts';
import type { McpOAuthDeviceStateReportV1 } from './oauth/desktopHost.ts';
import { loadMcpOAuthDesktopLibrary } from './oauthLibrary.ts';
import { memoryKeychain } from './testing/memoryKeychain.ts';

const deviceId = `device_node_${'a'.repeat(32)}`;
const configOf = (serverId: string) => ({
  lifecycle: 'active',
  config: {
    serverId,
    url: CONNECTOR_URL,
    transport: 'streamable_http',
    executionSite: { kind: 'runner', deviceId },
  },
});
type Answer = object | Error;

async function setUp(changed: Partial<DeviceMcpOAuthHostDeps> = {}) {
  const site = await openConnectorSite();
  const kept = memoryKeychain();
  const ofAda = memoryKeychain();
  const here = { account: 'mia' as string | null };
  const log = recordingLog();
  const granted: SecretGrantRequest[] = [];
  const reports: McpOAuthDeviceStateReportV1[] = [];
  const core = { configs: [configOf('notes')] as Answer, report: {} as Answer };
  const told = (answer: Answer) => (answer instanceof Error ? Promise.reject(answer) : Promise.resolve(answer));
  const news = new EventTarget();
  const person = { ignores: false, opened: [] as string[] };
  const host = new DeviceMcpOAuthHost({
    library: loadMcpOAuthDesktopLibrary,
    keychains: {
      account: () => here.account,
      accounts: () => ['mia', 'ada'],
      of: account => ({ signIns: (account === 'mia' ? kept : ofAda).keychain }),
    },
    log,
    deviceId: () => deviceId,
    async openExternal(url) {
      person.opened.push(url);
      news.dispatchEvent(new Event('opened'));
      if (!person.ignores) void visitSignIn(url, site).catch(() => {});
    },
    channel: {
      resolveHost: async () => ['93.184.215.14'],
      ca: [site.ca],
      route: () => ({ address: '127.0.0.1', port: site.port }),
    },
    grant: async request => void granted.push(request),
    reportToCore(report) {
      reports.push(structuredClone(report));
      return told(core.report);
    },
    coreConfigs: () => told(core.configs) as Promise<unknown[]>,
    runnerReady: () => true,
    changed: () => void news.dispatchEvent(new Event('changed')),
    ...changed,
  });
  async function phase(wanted: string, serverId = 'notes') {
    for (;;) {
      const flow = (await host.status()).flows.find(one => one.serverId === serverId);
      if (flow?.phase === wanted) return flow;
      assert(flow?.phase === 'authorizing', `${flow?.phase} (${flow?.code}) in the place of ${wanted}`);
      await once(news as never, 'changed');
    }
  }
  return {
    site,
    kept,
    ofAda,
    here,
    log,
    granted,
    reports,
    core,
    news,
    person,
    host,
    phase,
    [Symbol.asyncDispose]: site.close,
  };
}

test('a sign-in ends with a token for the Runner and a report without one', async () => {
  await using desk = await setUp();
  const { host, granted, reports } = desk;
  const [first, second] = await Promise.all([host.authorize('notes'), host.authorize('notes', 'reauth')]);
  assert.deepEqual(first, second);
  await desk.phase('completed');
  await until('The Runner has a token', () => granted.length > 0);
  assert.equal(desk.person.opened.length, 1);
  const [{ value, ttlMs, maxUses, envName, credentialRef }] = granted as [SecretGrantRequest];
  assert.deepEqual([envName, ttlMs, maxUses], ['MCP_OAUTH_TOKEN', 600_000, 50]);
  assert(desk.site.authorization.holder(value));
  assert.deepEqual(
    reports.at(-1)?.states.map(state => state.status),
    ['active'],
  );

  assert.equal((await host.handleRefreshRequest({ serverId: 'notes', credentialRef })).refreshed, true);
  assert(granted.length === 2 && granted[1]!.value !== value);
  assert.deepEqual(await host.handleRefreshRequest({ serverId: 'files', credentialRef }), {
    refreshed: false,
    reason: 'credential_scope_mismatch',
  });
  desk.core.configs = [];
  host.identityChanged();
  assert.deepEqual(await host.handleRefreshRequest({ serverId: 'notes', credentialRef }), {
    refreshed: false,
    reason: 'unknown_credential',
  });
  // Nobody can say now which connectors there are, and that is no reason to give up a credential.
  desk.core.configs = new Error('away');
  host.identityChanged();
  assert.deepEqual(await host.handleRefreshRequest({ serverId: 'notes', credentialRef }), {
    refreshed: false,
    reason: 'refresh_unavailable',
  });
  assert.deepEqual(await host.authorize('notes'), { ok: false, code: 'core_mcp_configs_unavailable' });
  const signedOut = { ok: true, revoked: true, remoteRevocation: 'revoked' };
  assert.deepEqual(await host.revoke(credentialRef), signedOut);
  const everything = JSON.stringify([reports, desk.log.lines, await host.status()]);
  assert.doesNotMatch(everything, /access_|refresh_[\w-]{10}|code_/);
});

test('a cancelled sign-in stores nothing, whenever it is cancelled', async () => {
  await using desk = await setUp();
  const { host, person } = desk;
  person.ignores = true;
  await host.authorize('notes');
  await host.cancel('notes');
  const again = await host.authorize('notes');
  assert(again.ok);
  await until('The sign-in page is open', () => person.opened.length === 1);
  const cancelled = await host.cancel('notes');
  assert(cancelled.ok && cancelled.flow.phase === 'cancelled');
  assert.deepEqual(await host.cancel('notes'), { ok: false, code: 'oauth_flow_not_found' });
  // The one that was cancelled first never got to its page.
  await until('Core is told', () => desk.reports.length > 0);
  assert.equal(person.opened.length, 1);
  const { flows, states } = await host.status();
  assert.deepEqual([flows[0]?.phase, flows[0]?.code, states], ['cancelled', 'oauth_cancelled', []]);
  person.ignores = false;
  await host.authorize('notes');
  await desk.phase('completed');
});

test('once a sign-in is cancelled, no further server is asked for it', async () => {
  await using desk = await setUp();
  const { host, site, reports } = desk;
  const issuers = ['one', 'two', 'three'].map(name => `${ISSUER}/${name}`);
  site.tampering.resource = told => ({ ...told, authorization_servers: issuers });
  const asked = () => issuers.filter(one => site.requests.some(path => path.endsWith(one.slice(ISSUER.length))));
  site.tampering.instead = path => {
    if (path.endsWith('/two')) void host.cancel('notes');
    return path.endsWith('/mcp') ? null : 404;
  };
  await host.authorize('notes');
  await until('Core is told', () => reports.length > 0);
  assert.deepEqual(asked(), issuers.slice(0, 2));
  assert.equal((await host.status()).flows[0]?.phase, 'cancelled');
});

test('what Core asks for waits beside everything else', async () => {
  await using desk = await setUp();
  const { host, person, reports } = desk;
  person.ignores = true;
  const asked = (requestId: string, serverId: string) => ({ requestId, serverId, reason: 'first' });
  desk.core.report = { pendingAuthorizations: [asked('one', 'gone'), asked('two', 'notes')] };
  await host.sync();
  await until('The sign-in page is open', () => person.opened.length === 1);
  // Its page stays open, and neither a report nor signing out waits for it.
  await host.sync();
  const handled = () => reports.flatMap(report => report.handled ?? []);
  assert.deepEqual(handled(), [{ requestId: 'one', outcome: 'unknown_server' }]);
  void visitSignIn(person.opened[0]!, desk.site);
  await until('Both requests are answered', () => handled().length === 2);
  assert.deepEqual(handled()[1], { requestId: 'two', outcome: 'completed' });
  assert.equal(person.opened.length, 1);
});

test('what one account had begun ends when another comes', async () => {
  await using desk = await setUp();
  const { host, person, core, reports } = desk;
  person.ignores = true;
  await host.authorize('notes');
  await until('The sign-in page is open', () => person.opened.length === 1);
  const late = Promise.withResolvers<void>();
  core.report = late.promise.then(() => ({
    pendingAuthorizations: [{ requestId: 'one', serverId: 'notes', reason: 'first' }],
  }));
  const reporting = host.sync();
  await until('Core is told', () => reports.length === 1);
  host.identityChanged();
  late.resolve();
  await reporting;
  await visitSignIn(person.opened[0]!, desk.site).catch(() => {});
  const { flows, states } = await host.status();
  assert.deepEqual([flows, states, person.opened.length], [[], [], 1]);
});

test('a token that is renewed while somebody else signs in stays with whom it belongs to', async () => {
  await using desk = await setUp();
  const { host, here, kept, ofAda, granted, site } = desk;
  await host.authorize('notes');
  await desk.phase('completed');
  await until('The Runner has a token', () => granted.length > 0);
  const { credentialRef } = granted[0]!;
  const before = kept.items.get(credentialRef);
  const { set } = kept.keychain;
  kept.keychain.set = async (...entry) => {
    here.account = 'ada';
    host.identityChanged();
    return set(...entry);
  };
  granted.length = 0;
  const late = { refreshed: false, reason: 'refresh_unavailable' };
  assert.deepEqual(await host.handleRefreshRequest({ serverId: 'notes', credentialRef }), late);
  assert.notEqual(kept.items.get(credentialRef), before);
  // Ada has a connector of the same name, and has signed in to nothing.
  assert.equal(await host.grantForRun(), 0);
  assert.deepEqual([(await host.status()).states, ofAda.items.size, granted], [[], 0, []]);
  assert.deepEqual(await host.revoke(credentialRef), { ok: true, revoked: false, remoteRevocation: 'unsupported' });

  kept.keychain.set = set;
  here.account = 'mia';
  host.identityChanged();
  assert.equal(await host.grantForRun(), 1);
  assert(site.authorization.holder(granted[0]!.value));
  here.account = 'ada';
  await host.forgetAll();
  assert.equal(kept.items.size, 0, 'whoever clears this computer leaves nobody signed in');
});

test('who clears this computer is signed in nowhere, and leaves nothing in the keychain', async () => {
  await using desk = await setUp();
  const { host, site, kept, reports } = desk;
  await host.authorize('notes');
  await desk.phase('completed');
  await host.forgetAll();
  assert.deepEqual([site.authorization.counts.revoked, kept.items.size, reports.at(-1)?.states], [2, 0, []]);
});

test('Core hears with each tick while somebody works here, however long it takes to answer', async () => {
  let [now, reports] = [0, 0];
  await using desk = await setUp({
    clock: { now: () => now, after: () => () => {} },
    windowActivity: () => 'focused',
    async reportToCore() {
      reports++;
      now += 800;
      return {};
    },
  });
  for (now of [0, 30_000, 60_000]) await desk.host.tick();
  assert.equal(reports, 3);
});

test('a Core without this feature is left alone', async () => {
  let now = 0;
  const clock = { now: () => now, after: () => () => {} };
  await using desk = await setUp({ clock, windowActivity: () => 'hidden' });
  const { host, reports, core, log } = desk;
  core.report = Object.assign(new Error(''), { status: 404, code: 'not_found' });
  for (now of [0, 30_000, 600_000]) await host.tick();
  assert.deepEqual([reports.length, (await host.status()).core], [2, 'off']);
  assert.equal(log.lines.filter(line => line.includes('no device MCP OAuth route')).length, 1);
  core.report = {};
  for (now of [1_200_000, 1_230_000, 1_500_000]) await host.tick();
  assert.deepEqual([reports.length, (await host.status()).core], [4, 'ok']);

  desk.kept.items.set('cred:keychain:mcp.notes.oauth.0123abcd.1', '{}');
  desk.kept.state.isLocked = true;
  await host.sync();
  const { unreadable, core: state } = await host.status();
  assert.deepEqual([reports.length, unreadable, state], [4, true, 'ok']);
  // Tried with every tick, and told once.
  for (const _ of [1, 2]) await host.grantForRun();
  assert.equal(log.lines.filter(line => line.includes('Could not hand')).length, 1);
});

test('while Core is away its last list counts, and it is not asked for each credential', async () => {
  let [now, asked] = [0, 0];
  await using desk = await setUp({
    clock: { now: () => now, after: () => () => {} },
    async coreConfigs() {
      if (asked++ > 0) throw new Error('away');
      return [configOf('notes')];
    },
  });
  const credentialRef = 'cred:keychain:mcp.notes.oauth.0123abcd.1';
  for (now of [0, 30_000, 30_001]) {
    const answer = await desk.host.handleRefreshRequest({ serverId: 'notes', credentialRef });
    assert.deepEqual(answer, { refreshed: false, reason: 'refresh_rejected' });
  }
  assert.equal(asked, 2);
});

test('only connectors that run here have somebody to sign in to', () => {
  const { config } = configOf('notes');
  assert.equal(deviceOAuthConfigOf(config, deviceId)?.serverId, 'notes');
  const others: [entry: unknown, device: string | null][] = [
    [config, null],
    [config, `device_node_${'b'.repeat(32)}`],
    [{ config, lifecycle: 'disabled' }, deviceId],
    [{ ...config, transport: 'stdio' }, deviceId],
    [{ ...config, executionSite: { kind: 'cloud_isolated' } }, deviceId],
  ];
  for (const [entry, device] of others) assert.equal(deviceOAuthConfigOf(entry, device), null, JSON.stringify(entry));
  const without = new DeviceMcpOAuthHost({ keychains: null, openExternal: null } as never);
  assert.equal(without.available(), false);
});
