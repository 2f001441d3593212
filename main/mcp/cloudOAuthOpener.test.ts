import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createMcpOAuthAuthorizationOpener } from './cloudOAuthOpener.ts';

const idOf = (at: number) => `mcp_oauth_flow_${String(at).padStart(32, '0')}`;
const start = (flowId: string, changed: object = {}, host = 'login.example.com:8443') => ({
  start: {
    flowId,
    authorizationUrl: 'https://login.example.com:8443/in?a=1',
    expiresAt: '1970-01-01T00:10:00Z',
    display: { authorizationHost: host },
    ...changed,
  },
});

test('a page can open nothing but the sign-in that Core has begun', async () => {
  const opened: string[] = [];
  const time = { now: 0 };
  const opener = createMcpOAuthAuthorizationOpener({
    openExternal: async url => void opened.push(url),
    now: () => time.now,
  });
  const codeOf = async (flowId: string) => {
    const answer = await opener.open(flowId);
    return answer.ok ? 'ok' : answer.code;
  };
  const refused = [
    start(idOf(0), { authorizationUrl: 'http://login.example.com:8443/' }),
    start(idOf(0), { authorizationUrl: 'https://me:x@login.example.com:8443/' }),
    start(idOf(0), {}, 'other.example.com'),
    start(idOf(0), { authorizationUrl: 'https://login.example.com/', expiresAt: 600 }, 'login.example.com'),
    start('flow'),
    null,
  ];
  for (const payload of refused) opener.remember(payload);
  assert.equal(await codeOf(idOf(0)), 'oauth_flow_unknown');

  for (let at = 0; at < 33; at++) opener.remember(start(idOf(at)));
  assert.deepEqual(
    [await codeOf(idOf(0)), await codeOf(idOf(1)), await codeOf(idOf(1))],
    [...['oauth_flow_unknown', 'ok', 'ok']],
  );
  assert.deepEqual(opened, Array(2).fill('https://login.example.com:8443/in?a=1'));
  opener.forget(idOf(1));
  assert.equal(await codeOf(idOf(1)), 'oauth_flow_unknown');
  time.now = 600_000;
  assert.deepEqual([await codeOf(idOf(2)), await codeOf(idOf(2))], ['oauth_flow_expired', 'oauth_flow_unknown']);
});
