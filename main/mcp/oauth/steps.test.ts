import assert from 'node:assert/strict';
import http from 'node:http';
import { test } from 'node:test';
import {
  mcpOAuthCanonicalResource,
  mcpOAuthChooseScopes,
  mcpOAuthDiscoverServer,
  mcpOAuthParseChallenge,
} from './discovery.ts';
import { mcpOAuthAuthorizationUrl, safeSlice } from './flow.ts';
import { createMcpOAuthDeviceGuard, mcpOAuthAddressBlocked } from './guard.ts';
import { startMcpOAuthLoopback } from './loopback.ts';
import { clientAuth, mcpOAuthParseTokenResponse, mcpOAuthRefresh } from './tokens.ts';

test('addresses of this computer and its network are known in every way to write them', () => {
  const blocked = [
    ...[
      '127.0.0.1',
      '10.1.2.3',
      '100.64.0.1',
      '169.254.169.254',
      '0.0.0.0',
      '224.0.0.1',
      '255.255.255.255',
      '::',
      '::1',
    ],
    ...['fd12::1', 'fe80::1%eth0', '::ffff:7f00:1', '::ffff:10.0.0.1', '::a00:1', '64:ff9b::a00:1', '2002:a00:1::'],
    ...['', 'localhost', '127.1'],
  ];
  for (const address of blocked) assert.equal(mcpOAuthAddressBlocked(address), true, address);
  for (const address of ['93.184.215.14', '2606:4700::1111', '::ffff:8.8.8.8', '64:ff9b::808:808']) {
    assert.equal(mcpOAuthAddressBlocked(address), false, address);
  }
});

test('a connector in the person’s network may say who signs people in, and nothing more of it is trusted', async () => {
  const serverUrl = 'http://127.0.0.1:8080/mcp';
  const guard = createMcpOAuthDeviceGuard({ serverUrl, resolveHost: async () => ['127.0.0.1'] });
  await guard(serverUrl, { purpose: 'resource_metadata' });
  for (const purpose of ['as_metadata', 'registration_endpoint', 'token_endpoint'] as const) {
    await assert.rejects(guard(serverUrl, { purpose }), { code: 'network_forbidden' }, purpose);
  }
});

test('one connector has one resource', () => {
  const cases = [
    ['HTTPS://Notes.Example.com:443/mcp//', 'https://notes.example.com/mcp'],
    ['http://127.0.0.1:8080/#part', 'http://127.0.0.1:8080'],
  ] as const;
  for (const [address, resource] of cases) assert.equal(mcpOAuthCanonicalResource(address), resource);
  assert.throws(() => mcpOAuthCanonicalResource('https://a.example/?b=1'), { code: 'oauth_metadata_invalid' });
});

test('a challenge, and the scopes that follow from it', () => {
  const header = 'Bearer xscope="no", Scope="a b", scope=c error=insufficient_scope';
  assert.deepEqual(mcpOAuthParseChallenge(header), {
    resourceMetadata: null,
    scope: 'a b',
    error: 'insufficient_scope',
  });
  const facts = { prmScopes: ['p'], asScopes: ['offline_access'], previous: ['a', 'b'] };
  assert.deepEqual(mcpOAuthChooseScopes(facts), ['p', 'offline_access']);
  assert.deepEqual(mcpOAuthChooseScopes({ ...facts, challengeScope: 'c' }), ['c', 'offline_access']);
  assert.deepEqual(mcpOAuthChooseScopes({ ...facts, stepUp: true }), ['a', 'b', 'offline_access']);
  assert.deepEqual(mcpOAuthChooseScopes({ previous: 'a', challengeScope: 'b', stepUp: true }), ['a', 'b']);
});

test('a server that answers an unknown address with nothing is asked at the next one', async () => {
  const issuer = 'https://a.example';
  const metadata = {
    issuer,
    authorization_endpoint: `${issuer}/in`,
    token_endpoint: `${issuer}/token`,
    code_challenge_methods_supported: ['S256'],
  };
  const http = {
    getJson: async (url: string) => ({ status: 200, json: url.endsWith('/openid-configuration') ? metadata : null }),
  };
  const found = await mcpOAuthDiscoverServer({ issuer, http: http as never, guard: (async () => {}) as never });
  assert.equal(found.tokenEndpoint, `${issuer}/token`);
});

test('the page of a sign-in keeps what the server put into its address', () => {
  const address = mcpOAuthAuthorizationUrl({
    server: { authorizationEndpoint: 'https://a.example/in?tenant=1&state=old&scope=kept' },
    clientId: 'c',
    redirectUri: 'http://127.0.0.1:1/x',
    state: 's',
    challenge: 'h',
    resource: 'r',
    scopes: [],
  });
  const { searchParams } = new URL(address);
  assert.deepEqual([searchParams.get('tenant'), searchParams.getAll('state')], ['1', ['s']]);
  assert.equal(searchParams.get('scope'), 'kept');
  assert.equal(safeSlice('ab😀', 3), 'ab');
});

test('tokens are read strictly, their lifetime is not', () => {
  const read = (body: object, status = 200) =>
    mcpOAuthParseTokenResponse({ status, json: body }, { now: 0, requestedScopes: ['a'] });
  const good = { access_token: 't', token_type: 'BEARER' };
  assert.equal(read({ ...good, expires_in: '3600' }).expiresAt, '1970-01-01T01:00:00.000Z');
  assert.equal(read({ ...good, expires_in: 0 }).expiresAt, '1970-01-31T00:00:00.000Z');
  assert.equal(read({ ...good, expires_in: 1e300 }).scopes[0], 'a');
  assert.throws(() => read({ ...good, token_type: 'mac' }), { detail: { status: 200, error: 'not_bearer' } });
  assert.throws(() => read({ error: 'a b' }, 400), { detail: { status: 400, error: null } });

  const secret = { clientId: 'a b', clientSecret: 's:' };
  const basic = { authorization: `Basic ${btoa('a%20b:s%3A')}` };
  const both = ['client_secret_post', 'client_secret_basic'];
  assert.deepEqual(clientAuth({ tokenEndpointAuthMethods: both }, secret, {}), { form: {}, headers: basic });
  const posted = clientAuth({ tokenEndpointAuthMethods: ['client_secret_post'] }, secret, {});
  assert.deepEqual(posted.form, { client_id: 'a b', client_secret: 's:' });
});

test('a sign-in is over only when its server says so, and not while that fails', async () => {
  const server = { issuer: 'i', tokenEndpoint: 't', revocationEndpoint: null, tokenEndpointAuthMethods: [] };
  const client = { clientId: 'c', clientSecret: null };
  for (const [status, code] of [
    [400, 'refresh_rejected'],
    [503, 'refresh_unavailable'],
  ] as const) {
    const http = { postForm: async () => ({ status, json: { error: 'invalid_grant' } }) } as never;
    const refreshed = mcpOAuthRefresh({ http, server, client, refreshToken: 'r', resource: 'x', now: 0 });
    await assert.rejects(refreshed, { code });
  }
});

test('only the browser that comes back to the very address ends the wait', async () => {
  const loopback = await startMcpOAuthLoopback();
  const { port, redirectUri } = loopback;
  const ask = (path: string, options: http.RequestOptions = {}) =>
    new Promise<number>((resolve, reject) => {
      const sent = http.get({ host: '127.0.0.1', port, path, agent: false, ...options }, response => {
        response.resume().on('end', () => resolve(response.statusCode ?? 0));
      });
      sent.on('error', reject);
    });
  const { pathname } = new URL(redirectUri);
  assert.equal(await ask(`${pathname}?code=a`, { headers: { host: `localhost:${port}` } }), 400);
  assert.equal(await ask('/favicon.ico'), 404);
  assert.equal(await ask(pathname, { method: 'POST' }), 404);
  assert.equal(await ask(`${pathname}?code=a&state=${'s'.repeat(4_097)}&other=1`), 200);
  assert.deepEqual(await loopback.result, { code: 'a' });
  await assert.rejects(ask(`${pathname}?code=b`));
  loopback.close();
  const late = await startMcpOAuthLoopback({ timeoutMs: 1 });
  assert.equal(await late.result, null);
});
