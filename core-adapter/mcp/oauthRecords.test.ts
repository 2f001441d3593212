import assert from 'node:assert/strict';
import { test } from 'node:test';
import * as oauth from './oauthRecords.ts';

const hex = '0'.repeat(32);
const start = {
  v: 1,
  flowId: `mcp_oauth_flow_${hex}`,
  expiresAt: '2026-01-01T00:00:00Z',
  authorizationUrl: 'https://login.example.com/in?a=1',
  display: {
    authorizationHost: 'login.example.com',
    issuer: 'https://login.example.com',
    issuerHost: 'login.example.com',
    mcpServerHost: 'notes.example.com',
    scopes: ['a'],
    newScopes: [],
    registration: 'dcr',
    tokenGoesTo: 'notes.example.com',
  },
};

test('names of credentials tell their server', () => {
  const cases: [ref: string, read: unknown[] | null][] = [
    ['cred:keychain:mcp.a.oauth.b.oauth.0123abcd.12', ['keychain', 'a.oauth.b', '0123abcd', 12]],
    ['cred:core:oauth.notes.0123abcd.1', ['core', 'notes', '0123abcd', 1]],
    ['cred:keychain:mcp.notes.oauth.0123abcd.0', null],
    ['cred:keychain:mcp.notes.oauth.0123abcde.1', null],
    ['cred:keychain:mcp.oauth-client.0123abcd', null],
    [`cred:core:oauth.${'a'.repeat(190)}.0123abcd.1`, null],
  ];
  for (const [ref, read] of cases) {
    const parts = oauth.parseKernelMcpOAuthRef(ref);
    assert.deepEqual(parts && Object.values(parts), read, ref);
  }
});

test('a sign-in is read only when its page is where the person is told', () => {
  const { v: _, ...rest } = start;
  assert.deepEqual(oauth.readKernelMcpOAuthStart(start), rest);
  const broken = [
    { ...start, v: 2 },
    { ...start, authorizationUrl: 'https://other.example.com/' },
    { ...start, display: { ...start.display, newScopes: ['a b'] } },
  ];
  for (const value of broken) assert.equal(oauth.readKernelMcpOAuthStart(value), null, JSON.stringify(value));
  const state = { phase: 'authorized', issuer: null, scopes: [], accessExpiresAt: null, reason: null };
  const ref = 'cred:core:oauth.notes.0123abcd.1';
  assert.equal(oauth.readKernelMcpOAuthServerState({ ...state, credentialRef: ref })?.credentialRef, ref);
  const ofKeychain = 'cred:keychain:mcp.notes.oauth.0123abcd.1';
  assert.equal(oauth.readKernelMcpOAuthServerState({ ...state, credentialRef: ofKeychain }), null);
});

test('why a sign-in failed', () => {
  const none = { redirectUri: null, purpose: null, why: null, status: null, error: null };
  const read = oauth.readKernelMcpOAuthFailure;
  assert.deepEqual(read({ error: { code: 'mcp_oauth_off', details: { why: 'Switch' } } }), {
    ...none,
    code: 'mcp_oauth_off',
  });
  const detail = { redirectUri: 'http://127.0.0.1/a', status: 400, error: 'invalid_client' };
  assert.deepEqual(read({ code: 'a', detail }), { ...none, code: 'a', ...detail });
  assert.equal(read({ code: 'Mcp' }), null);
});

test('what Core is asked leaves out what is not said', () => {
  const start = oauth.buildKernelMcpOAuthStart;
  assert.deepEqual(start({ serverId: 'notes', projectId: null }), { serverId: 'notes' });
  assert.equal(start({ serverId: 'notes', reason: 'refresh' }), null);
  const client = (changed: object) =>
    oauth.buildKernelMcpOAuthManualClient({ issuer: 'https://a.example', clientId: 'c', ...changed });
  assert.deepEqual(client({ clientSecret: '' }), { issuer: 'https://a.example', clientId: 'c' });
  assert.equal(client({ issuer: 'https://me:x@a.example' }), null);
  assert.equal(client({ clientId: 'a\tb' }), null);
});
