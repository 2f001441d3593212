import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import {
  CONNECTOR_URL,
  ISSUER,
  openConnectorSite,
  type Tampering,
} from '../../../stand-ins/connectors/connectorSite.ts';
import { visitSignIn } from '../../../stand-ins/connectors/visitor.ts';
import { memoryKeychain } from '../testing/memoryKeychain.ts';
import { createMcpOAuthDeviceClient, type McpOAuthDeviceClientOptions, mcpOAuthIss8 } from './deviceClient.ts';

const config = { serverId: 'notes', url: CONNECTOR_URL, executionSite: { kind: 'runner' } };
const refOf = (n: number) => `cred:keychain:mcp.notes.oauth.${mcpOAuthIss8(ISSUER)}.${n}`;
const first = refOf(1);

async function setUp(changed: Partial<McpOAuthDeviceClientOptions> = {}) {
  const site = await openConnectorSite();
  const kept = memoryKeychain();
  const time = { now: Date.now() };
  const person = { choice: 'allow' as 'allow' | 'deny', account: 'mia@example.com' };
  const options: McpOAuthDeviceClientOptions = {
    keychain: kept.keychain,
    openExternal: async url => void visitSignIn(url, site, person).catch(() => {}),
    resolveHost: async () => ['93.184.215.14'],
    route: () => ({ address: '127.0.0.1', port: site.port }),
    ca: [site.ca],
    now: () => time.now,
    loopbackTimeoutMs: 5_000,
    ...changed,
  };
  const client = createMcpOAuthDeviceClient(options);
  const entry = (name = first) => JSON.parse(kept.items.get(name) ?? 'null');
  return { site, client, options, kept, time, person, entry, [Symbol.asyncDispose]: site.close };
}

test('a person signs in, the token is renewed in time, and signing out ends it everywhere', async () => {
  await using desk = await setUp();
  const { client, site, time } = desk;
  const { state } = await client.authorize({ config });
  assert.deepEqual(
    { ...state, accessExpiresAt: null },
    {
      serverId: 'notes',
      issuer: ISSUER,
      credentialRef: first,
      accessExpiresAt: null,
      status: 'active',
      scopesGranted: ['notes.read', 'offline_access'],
    },
  );
  const token = await client.accessToken(first, { config });
  assert(token.ok);
  assert.equal(site.authorization.holder(token.accessToken)?.account, 'mia@example.com');

  time.now += 3_590_000;
  const both = await Promise.all([client.accessToken(first), client.accessToken(first), client.refresh(first)]);
  assert.equal(site.authorization.counts.refreshed, 1);
  assert(both[0].ok && both[1].ok);
  assert.notEqual(both[0].accessToken, token.accessToken);
  assert.equal(both[0].accessToken, both[1].accessToken);
  assert.equal(desk.entry().version, 2);

  assert.deepEqual(await client.revoke(first), { revoked: true, remoteRevocation: 'revoked' });
  assert.equal(site.authorization.holder(both[0].accessToken), null);
  assert.deepEqual([await client.states(), desk.entry()], [[], null]);
  assert.deepEqual(await client.revoke(first), { revoked: false, remoteRevocation: 'unsupported' });
});

test('forged, mixed-up and misleading answers end the sign-in, and leave nothing behind', async () => {
  const back = (name: string, value: string | null): Tampering => ({
    back: url => (value === null ? url.searchParams.delete(name) : url.searchParams.set(name, value)),
  });
  const metadata = (changed: object): Tampering => ({ metadata: told => ({ ...told, ...changed }) });
  const resource = (changed: object): Tampering => ({ resource: told => ({ ...told, ...changed }) });
  const leads = (path: string, to: string): Tampering => ({ instead: asked => (asked === path ? to : null) });
  const once = (path: string, to: string) => {
    let times = 0;
    return (asked: string) => (asked === path && times++ === 0 ? to : null);
  };
  const [ofConnector, ofIssuer] = [
    '/.well-known/oauth-protected-resource/mcp',
    '/.well-known/oauth-authorization-server',
  ];
  const cases: [Tampering, code: string, isAsked: boolean][] = [
    [back('state', 'forged'), 'oauth_state_invalid', true],
    [back('state', null), 'oauth_state_invalid', true],
    [back('iss', 'https://other.example.com'), 'oauth_iss_mismatch', true],
    [back('iss', null), 'oauth_iss_missing', true],
    [back('code', 'made-up'), 'oauth_token_failed', true],
    [back('code', null), 'oauth_denied', true],
    [resource({ resource: 'https://other.example.com/mcp' }), 'oauth_metadata_invalid', false],
    [resource({ authorization_servers: [] }), 'oauth_metadata_invalid', false],
    [resource({ authorization_servers: ['https://127.0.0.1'] }), 'network_forbidden', false],
    [resource({ authorization_servers: ['https://[::ffff:10.0.0.1]'] }), 'network_forbidden', false],
    [metadata({ issuer: `${ISSUER}/` }), 'oauth_metadata_invalid', false],
    [metadata({ code_challenge_methods_supported: ['plain'] }), 'oauth_pkce_unsupported', false],
    [metadata({ token_endpoint: 'http://signin.example.com/token' }), 'network_forbidden', false],
    [metadata({ token_endpoint: 'https://router.lan/token' }), 'network_forbidden', false],
    [metadata({ authorization_endpoint: 'file:///etc/passwd' }), 'network_forbidden', false],
    [metadata({ registration_endpoint: null }), 'oauth_registration_unavailable', false],
    [metadata({ registration_endpoint: 'https://192.168.0.1/register' }), 'network_forbidden', false],
    [leads(ofConnector, 'https://169.254.169.254/latest'), 'network_forbidden', false],
    [leads(ofIssuer, 'https://localhost/'), 'network_forbidden', false],
    [{ instead: once('/register', `${ISSUER}/register?again`) }, 'oauth_registration_failed', false],
    [leads('/token', `${ISSUER}/token2`), 'oauth_token_endpoint_redirect', true],
  ];
  for (const [tampering, code, isAsked] of cases) {
    const opened: string[] = [];
    await using desk = await setUp();
    Object.assign(desk.site.tampering, tampering);
    const openExternal = async (url: string) => {
      opened.push(url);
      await visitSignIn(url, desk.site);
    };
    const failure = await desk.client.authorize({ config, openExternal }).then(
      () => null,
      error => error,
    );
    assert.equal(failure?.code, code, JSON.stringify([code, failure?.message]));
    assert.equal(opened.length, isAsked ? 1 : 0, code);
    assert.deepEqual(await desk.client.states(), []);
    // What is told of it may end up in a log.
    assert.doesNotMatch(JSON.stringify([failure.message, failure.detail]), /made-up|forged|code_|access_/);
  }
});

test('a name that changes its address after the check is not asked again', async () => {
  const answers = [['93.184.215.14'], ['93.184.215.14', '10.0.0.1']];
  let asked = 0;
  await using desk = await setUp({ resolveHost: async () => answers[Math.min(asked++, 1)]! });
  await assert.rejects(desk.client.authorize({ config }), { code: 'network_forbidden' });
  // No name server knows this one: only the address that was checked leads there.
  let calls = 0;
  const local = createServer((_request, response) => void response.writeHead(404).end(String(calls++)));
  await new Promise<void>(resolve => local.listen(0, '127.0.0.1', resolve));
  const { port } = local.address() as AddressInfo;
  const { route: _, ...plain } = desk.options;
  const client = createMcpOAuthDeviceClient({ ...plain, resolveHost: async () => ['127.0.0.1'] });
  const ofMine = { ...config, url: `http://connector.test:${port}/mcp` };
  await assert.rejects(client.authorize({ config: ofMine }), { code: 'oauth_metadata_unavailable' });
  assert.equal(calls, 2);
  local.close();
});

test('of a connector that names any number of sign-in servers a few are asked, and none once the person gives up', async () => {
  const asked: string[] = [];
  const stop = new AbortController();
  await using desk = await setUp({ onRequest: ({ url }) => void asked.push(url) });
  const servers = Array.from({ length: 30_000 }, (_, at) => `https://s${at}.example.com`);
  desk.site.tampering.resource = told => ({ ...told, authorization_servers: servers });
  const ofServers = () => asked.filter(url => url.startsWith('https://s')).length;
  await assert.rejects(desk.client.authorize({ config }), { code: 'oauth_metadata_unavailable' });
  assert.ok(ofServers() > 0 && ofServers() <= 30, `${ofServers()}`);
  asked.length = 0;
  desk.site.tampering.resource = told => {
    stop.abort();
    return { ...told, authorization_servers: servers };
  };
  await assert.rejects(desk.client.authorize({ config, signal: stop.signal }));
  assert.equal(ofServers(), 0);
});

test('a connector stays signed in where its server sends a new refresh token only now and then', async () => {
  await using desk = await setUp();
  await desk.client.authorize({ config });
  for (let times = 1; times <= 4; times++) {
    assert.equal((await desk.client.refresh(first, { force: true })).ok, true, `refresh ${times}`);
  }
});

test('further accounts, and what a server no longer accepts', async () => {
  await using desk = await setUp();
  const { client, site, person } = desk;
  await client.authorize({ config });
  person.account = 'tom@example.com';
  await client.authorize({ config, reason: 'switch_account' });
  assert.deepEqual(
    (await client.states()).map(({ credentialRef }) => credentialRef),
    [first, refOf(2)],
  );
  assert.equal(site.authorization.counts.registered, 1);
  const other = { ...config, serverId: 'files' };
  assert.deepEqual(await client.accessToken(first, { config: other }), {
    ok: false,
    reason: 'credential_scope_mismatch',
  });

  site.tampering.instead = path => (path === '/token' ? 503 : null);
  assert.deepEqual(await client.refresh(first, { force: true }), { ok: false, reason: 'refresh_unavailable' });
  delete site.tampering.instead;
  assert.equal((await client.refresh(first, { force: true })).ok, true);

  site.authorization.forgetClients();
  assert.deepEqual(await client.refresh(first, { force: true }), { ok: false, reason: 'refresh_rejected' });
  assert.deepEqual(await client.refresh(first), { ok: false, reason: 'refresh_rejected' });
  const { status, accessToken, refreshToken } = desk.entry();
  assert.deepEqual([status, accessToken, refreshToken], ['needs_reauth', undefined, undefined]);
  // It registers anew, where it would else meet an error page for ever.
  await client.authorize({ config, reason: 'reauth' });
  assert.equal(site.authorization.counts.registered, 2);
});

test('who was forgotten and never called back registers anew, and nobody goes by what another server knows them as', async () => {
  await using desk = await setUp();
  // Two issuers may share the few digits of this name.
  const ofOther = { issuer: 'https://other.example.com', kind: 'dcr', clientId: 'theirs', clientSecret: 'secret' };
  desk.kept.items.set(`cred:keychain:mcp.oauth-client.${mcpOAuthIss8(ISSUER)}`, JSON.stringify(ofOther));
  await desk.client.authorize({ config });
  desk.site.authorization.forgetClients();
  await assert.rejects(desk.client.authorize({ config, loopbackTimeoutMs: 300 }), { code: 'expired' });
  await desk.client.authorize({ config });
  assert.equal(desk.site.authorization.counts.registered, 2);
});

test('a locked keychain is no empty one', async () => {
  await using desk = await setUp();
  await desk.client.authorize({ config });
  desk.kept.state.isLocked = true;
  const opened: string[] = [];
  const openExternal = async (url: string) => void opened.push(url);
  assert.deepEqual(await desk.client.accessToken(first), { ok: false, reason: 'refresh_unavailable' });
  await assert.rejects(desk.client.states(), { code: 'keychain_read_failed' });
  await assert.rejects(desk.client.authorize({ config, openExternal }), { code: 'keychain_read_failed' });
  assert.deepEqual(opened, []);
});

test('a renewed token that the keychain refuses is used all the same, and kept once it can be', async () => {
  await using desk = await setUp();
  const { client, site, kept } = desk;
  await client.authorize({ config });
  const { set } = kept.keychain;
  kept.keychain.set = async () => Promise.reject(new Error('keychain_write_failed'));
  // The second would end the sign-in, if it showed the spent one that the keychain still has.
  assert.equal((await client.refresh(first, { force: true })).ok, true);
  assert.equal((await client.refresh(first, { force: true })).ok, true);
  kept.keychain.set = set;
  const token = await client.accessToken(first);
  assert(token.ok && site.authorization.holder(token.accessToken));
  assert.deepEqual([desk.entry().accessToken, site.authorization.counts.refreshed], [token.accessToken, 2]);
});

test('a refresh that is late neither revives what was given up nor undoes a newer sign-in', async () => {
  await using desk = await setUp();
  const { client } = desk;
  await client.authorize({ config });
  let revoking: Promise<unknown> | undefined;
  desk.site.tampering.instead = path => {
    if (path === '/token') revoking ??= client.revoke(first);
    return null;
  };
  assert.equal((await client.refresh(first, { force: true })).ok, true);
  assert.deepEqual([await revoking, desk.entry()], [{ revoked: true, remoteRevocation: 'revoked' }, null]);

  await client.authorize({ config });
  const [, again] = await Promise.all([client.refresh(first, { force: true }), client.authorize({ config })]);
  assert.equal(again.state.status, 'active');
  const token = await client.accessToken(first);
  assert(token.ok && desk.site.authorization.holder(token.accessToken));
});

test('an issuer that the connector no longer names loses its token', async () => {
  await using desk = await setUp();
  await desk.client.authorize({ config });
  desk.site.tampering.resource = told => ({ ...told, authorization_servers: ['https://new.example.com'] });
  await assert.rejects(desk.client.authorize({ config }));
  const [state] = await desk.client.states();
  assert.equal(state?.status, 'needs_reauth');
  assert.deepEqual(await desk.client.refresh(first), { ok: false, reason: 'issuer_changed' });
});
