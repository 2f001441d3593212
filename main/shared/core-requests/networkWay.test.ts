import assert from 'node:assert/strict';
import { setGlobalProxyFromEnv } from 'node:http';
import { type AddressInfo, createServer } from 'node:net';
import { test } from 'node:test';
import { silentLog } from '../../../shared/log.ts';
import { settle, TestClock } from '../../../shared/testClock.ts';
import { neverSent } from '../platform/lostAnswers.ts';
import { createNetworkWay, failWithProxy, type NetworkWayOptions, proxyAmong } from './networkWay.ts';

test('the first way that can be taken counts, with the password that the environment has for it', () => {
  const environment: Record<string, string> = {
    HTTPS_PROXY: 'http://mia:p%40ss@proxy.company:3128',
    all_proxy: 'mia:100%@elsewhere:80',
  };
  for (const [ways, proxy] of [
    ['DIRECT', null],
    ['', null],
    ['SOCKS5 proxy.company:1080', null],
    ['DIRECT;PROXY other:8080', null],
    ['SOCKS5 a:1080; PROXY other:8080;DIRECT', 'http://other:8080/'],
    ['HTTPS other:8443', 'https://other:8443/'],
    ['PROXY proxy.company:3128;DIRECT', 'http://mia:p%40ss@proxy.company:3128/'],
    ['PROXY proxy.company:3129', 'http://proxy.company:3129/'],
    ['PROXY elsewhere:80', 'http://mia:100%25@elsewhere/'],
  ] as const) {
    assert.equal(
      proxyAmong(ways, name => environment[name] ?? null),
      proxy,
      ways,
    );
  }
});

/** What was sent, and by which way. */
function wayTo(options: Partial<NetworkWayOptions> = {}, send: () => Promise<Response> = async () => new Response()) {
  const clock = new TestClock();
  const did: string[] = [];
  const way = createNetworkWay({
    ways: async () => 'DIRECT',
    launchedWith: () => null,
    addresses: () => '10.0.0.1',
    sendBy({ https_proxy, no_proxy }) {
      did.push(`by ${https_proxy} but ${no_proxy}`);
      return () => void did.push('undone');
    },
    trustSystem: async () => void did.push('trusted'),
    log: silentLog,
    clock,
    ...options,
  });
  const target = {
    fetch: () => {
      did.push('sent');
      return send();
    },
  };
  way.install(target);
  return { ...way, clock, did, fetch: target.fetch as typeof globalThis.fetch };
}

test('whoever has neither a proxy nor another network keeps the connections there are', async () => {
  const { did, fetch, clock } = wayTo();
  await fetch('https://core.test');
  await fetch('https://core.test');
  assert.deepEqual(did, ['sent', 'sent']);
  assert.equal(clock.waiting, 0);
});

test('a laptop that is carried into a company and home again goes the way of each network', async () => {
  let ways = 'DIRECT';
  let address = '10.0.0.1';
  const { did, fetch, renew } = wayTo({ ways: async () => ways, addresses: () => address });
  for ([ways, address] of [
    ['PROXY proxy:3128', '172.16.0.1'],
    ['PROXY proxy:3128', '172.16.0.1'],
    ['DIRECT', '10.0.0.1'],
    ['DIRECT', '10.0.0.2'],
  ] as const) {
    await fetch('https://core.test');
  }
  renew();
  await fetch('https://core.test');
  assert.deepEqual(did, [
    ...['by http://proxy:3128/ but localhost,127.0.0.1', 'sent', 'sent'],
    ...['undone', 'by http://localhost but *', 'sent'],
    // Over new connections, in another network and after a sleep: the old ones are dead.
    ...['undone', 'by http://localhost but *', 'sent'],
    ...['undone', 'by http://localhost but *', 'sent'],
  ]);
});

test('a system that never names its way, or fails to, holds requests up once at most', async () => {
  const hangs = wayTo({ ways: () => new Promise(() => {}) });
  const first = hangs.fetch('https://core.test');
  await hangs.clock.advance(1_999);
  assert.deepEqual(hangs.did, []);
  await hangs.clock.advance(1);
  await first;
  await hangs.fetch('https://core.test');
  assert.deepEqual(hangs.did, ['sent', 'sent']);

  const fails = wayTo({ ways: () => Promise.reject(new Error('No such session.')) });
  await fails.fetch('https://core.test');
  assert.deepEqual(fails.did, ['sent']);
});

test('a proxy that hangs up is not called again and again, and nothing was sent', async t => {
  let calls = 0;
  const proxy = createServer(line => void line.once('data', () => line.end(void calls++)));
  await new Promise<void>(resolve => proxy.listen(0, '127.0.0.1', resolve));
  t.after(() => proxy.close());
  const https_proxy = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  t.after(setGlobalProxyFromEnv({ https_proxy }));
  failWithProxy();
  const signal = AbortSignal.timeout(5_000);
  await assert.rejects(fetch('https://core.test', { method: 'POST', signal }), neverSent);
  assert.equal(calls, 1);
});

const failure = (code: string) => new TypeError('fetch failed', { cause: Object.assign(new Error(code), { code }) });

test('only what an unknown authority has signed is sent again, with those of the system', async () => {
  const unknown = failure('SELF_SIGNED_CERT_IN_CHAIN');
  const failures = [unknown];
  const once = wayTo({}, async () => {
    const next = failures.pop();
    if (next) throw next;
    return new Response('{}');
  });
  assert.equal((await once.fetch('https://core.test')).status, 200);
  assert.deepEqual(once.did, ['sent', 'trusted', 'sent']);

  const other = failure('ECONNRESET');
  const lost = wayTo({}, () => Promise.reject(other));
  await assert.rejects(lost.fetch('https://core.test', { method: 'POST' }), other);
  assert.deepEqual(lost.did, ['sent']);

  // Reading them may take half a minute, and nobody has to wait for it.
  const stop = new AbortController();
  const slow = wayTo({ trustSystem: () => new Promise(() => {}) }, () => Promise.reject(unknown));
  const sent = slow.fetch('https://core.test', { signal: stop.signal });
  await settle();
  stop.abort();
  await assert.rejects(sent, { name: 'AbortError' });
  assert.deepEqual(slow.did, ['sent']);
});
