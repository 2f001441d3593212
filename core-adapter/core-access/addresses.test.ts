import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Fetch, installClientContractFetch } from './clientContractFetch.ts';
import { coreTargetOfUrl, urlHasOrigin } from './coreEndpoints.ts';

test('which addresses are a local Core', () => {
  for (const url of [
    'http://localhost:8787/x',
    'https://LocalHost.',
    'http://a.localhost',
    'http://core.test.',
    'http://[::1]:80',
    'http://127.8.9.10',
  ]) {
    assert.equal(coreTargetOfUrl(url), 'local', url);
  }
  for (const url of [
    'https://core.example',
    'http://128.0.0.1',
    'http://127.0.0.1.example',
    'localhost',
    '',
    'https://',
  ]) {
    assert.equal(coreTargetOfUrl(url), 'cloud', url);
  }
  assert.equal(urlHasOrigin('https://a.test/x', 'https://b.test', 'https://a.test/base'), true);
  assert.equal(urlHasOrigin('https://a.test.evil.example/x', 'https://a.test'), false);
  assert.equal(urlHasOrigin('https://a.test@evil.example/x', 'https://a.test'), false);
  assert.equal(urlHasOrigin('data:,x', 'data:,x'), false);
});

test('requests to Core name the contract, others pass untouched', async () => {
  const sent: [unknown, RequestInit | undefined][] = [];
  const target: { fetch: Fetch } = {
    fetch: async (input, init) => {
      sent.push([input, init]);
      return new Response();
    },
  };
  const isCore = (url: string) => urlHasOrigin(url, 'https://core.test');
  installClientContractFetch(target, isCore);
  installClientContractFetch(target, isCore);
  const contract = ['X-Vesk-Client-Contract', 'c2.78.8'];

  const own = { method: 'POST', headers: { 'X-Vesk-Desktop-Nonce': 'n', 'x-vesk-client-contract': 'c1' } };
  await target.fetch('https://core.test/a', own);
  await target.fetch(new URL('https://core.test/b'), { headers: new Headers({ accept: 'x' }) });
  await target.fetch(new Request('https://core.test/c', { headers: { accept: 'y' } }));
  await target.fetch('https://core.test/d', { headers: [['A', 'b']] });
  await target.fetch('https://else.test/core.test', own);
  assert.deepEqual(
    sent.map(([, init]) => init?.headers),
    [
      [['X-Vesk-Desktop-Nonce', 'n'], contract],
      [['accept', 'x'], contract],
      [['accept', 'y'], contract],
      [['A', 'b'], contract],
      own.headers,
    ],
  );
  assert.equal(sent[0]?.[1]?.method, 'POST');
  assert.equal(sent[4]?.[1], own);
});
