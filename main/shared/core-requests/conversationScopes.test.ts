import assert from 'node:assert/strict';
import { test } from 'node:test';
import { installVeskScopeFetch, VeskConversationScopes } from './conversationScopes.ts';

const agent = `personal_agent_${'a'.repeat(32)}`;
const named = { 'X-Vesk-Id': agent };

test('what was seen in the conversation of a named agent is asked for in its name, and nothing else is', () => {
  const scopes = new VeskConversationScopes();
  scopes.noteObjects('c1', { artifactId: 'early' });
  assert.equal(scopes.register('c1', agent.toUpperCase()), false);
  assert.equal(scopes.register('c1', agent), true);
  scopes.noteObjects('c1', [{ run: { runId: 'r1' }, references: [{ artifactId: 'theirs' }] }, { attachmentId: 'a1' }]);
  scopes.noteObjects('c2', { artifactId: 'other' });
  for (const path of [
    '/api/chat/conversations/c1/events?afterSeq=1',
    '/v2/assistant/conversations/c1',
    'https://core.test/api/chat/runs/r1/stream',
    '/v1/chat/attachments/a1',
  ]) {
    assert.deepEqual(scopes.headersForPath(path), named, path);
  }
  for (const path of [
    '/api/chat/conversations/c2',
    '/v1/artifacts/theirs',
    '/v1/artifacts/early',
    '/v1/artifacts/other',
    '/v1/memory?x=/api/chat/runs/r1',
  ]) {
    assert.deepEqual(scopes.headersForPath(path), {}, path);
  }
  const grants = '/api/artifact-delivery/grants/device';
  assert.deepEqual(scopes.headersForRequest(grants, '{"items":[{"attachmentId":"a1"}]}'), named);
  assert.deepEqual(scopes.headersForRequest(grants, '{"items":[{"artifactId":"other"}]}'), {});
  for (let at = 0; at < 2_048; at++) scopes.noteObject(`o${at}`, 'c1');
  assert.deepEqual(scopes.headersForPath('/api/chat/runs/r1'), {});
  scopes.clear();
  assert.deepEqual(scopes.headersForPath('/api/chat/conversations/c1'), {});
});

test('each account has the agents of its own chats, also after a restart', () => {
  const stored = new Map<string, unknown>();
  const kept = { account: 'mia' };
  const open = () => {
    const scopes = new VeskConversationScopes();
    const store = {
      get: (key: string) => stored.get(key),
      set: (key: string, value: unknown) => void stored.set(key, value),
    };
    scopes.keepIn({ store, account: () => kept.account });
    return scopes;
  };
  const scopes = open();
  scopes.register('c1', agent);
  for (const account of ['ada', '']) {
    kept.account = account;
    assert.deepEqual([scopes.headersFor('c1'), open().headersFor('c1')], [{}, {}], account);
  }
  kept.account = 'mia';
  assert.deepEqual([scopes.headersFor('c1'), open().headersFor('c1')], [named, named]);
});

test('the header is added once, to Core alone, and never over the one of the caller', async () => {
  const scopes = new VeskConversationScopes();
  scopes.register('c1', agent);
  const sent: (string | null)[] = [];
  const plain: typeof fetch = async (_input, init) => {
    sent.push(new Headers(init?.headers).get('x-vesk-id'));
    return new Response();
  };
  const target = { fetch: plain };
  const install = () => installVeskScopeFetch(target, url => url.startsWith('https://core.test'), scopes);
  install();
  const wrapped = target.fetch;
  install();
  assert.equal(target.fetch, wrapped);
  const path = '/api/conversations/c1';
  await target.fetch(`https://core.test${path}`, { headers: [['Accept', 'x']] });
  await target.fetch(new URL(`https://core.test${path}`), { headers: { 'x-vesk-id': 'mine' } });
  await target.fetch(`https://elsewhere.test${path}`);
  assert.deepEqual(sent, [agent, 'mine', null]);
});
