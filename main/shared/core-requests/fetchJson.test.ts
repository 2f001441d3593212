import assert from 'node:assert/strict';
import { createServer, type RequestListener } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import { type AddressInfo, createServer as createLine } from 'node:net';
import { after, before, beforeEach, test } from 'node:test';
import { createCoreUserCooldown } from '../../../core-adapter/core-access/coreUserCooldown.ts';
import { RateLimitCircuit } from '../../../core-adapter/core-access/rateLimitCircuit.ts';
import { recordingLog } from '../../../shared/log.ts';
import { TestClock } from '../../../shared/testClock.ts';
import { makeCertificate } from '../../../stand-ins/connectors/certificate.ts';
import { followingLoss } from '../platform/lostAnswers.ts';
import { installDesktopClientContractHeader } from './clientContractHeader.ts';
import { coreRequestBases } from './coreAddresses.ts';
import { createHubRequests } from './fetchJson.ts';

let answer: RequestListener = () => {};
let requests = 0;
const server = createServer((request, response) => {
  requests++;
  answer(request, response);
});
let base = '';
before(async () => {
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
after(() => {
  server.closeAllConnections();
  server.close();
});
beforeEach(() => {
  requests = 0;
});

const reply =
  (status: number, body = '', headers: Record<string, string> = {}): RequestListener =>
  (_, response) => {
    response.writeHead(status, headers).end(body);
  };

function hub() {
  const clock = new TestClock();
  const log = recordingLog();
  const cooldown = createCoreUserCooldown(clock);
  const circuit = new RateLimitCircuit(log.warn, clock);
  return { clock, log, cooldown, circuit, ...createHubRequests({ log, clock, cooldown, circuit }) };
}

test('every status is an answer; a body that is no JSON fails unless it is allowed', async () => {
  const { fetchJson, fetchText } = hub();
  const cases: [RequestListener, object][] = [
    [reply(204), { ok: true, status: 204, data: {} }],
    [reply(200, 'null'), { ok: true, status: 200, data: null }],
    [reply(404, '{"code":"gone"}'), { ok: false, status: 404, data: { code: 'gone' } }],
  ];
  for (const [listener, expected] of cases) {
    answer = listener;
    const { headers, ...got } = await fetchJson(`${base}/a`);
    assert.ok(headers instanceof Headers);
    assert.deepEqual(got, expected);
  }
  answer = reply(502, '<html>', { 'content-type': 'text/html' });
  await assert.rejects(fetchJson(`${base}/a`), {
    message: `Unexpected response from ${base}/a: expected JSON but received 502 Bad Gateway`,
  });
  assert.deepEqual((await fetchJson(`${base}/a`, { allowNonJson: true })).data, {});
  assert.deepEqual(await fetchText(`${base}/a`), { ok: false, status: 502, text: '<html>', contentType: 'text/html' });
  answer = reply(200, 'OK');
  assert.deepEqual((await fetchJson(`${base}/a`, { allowNonJson: true })).data, {});
  answer = reply(200, ' <!doctype html>Welcome');
  await assert.rejects(fetchJson(`${base}/a`, { method: 'DELETE', allowNonJson: true }), /expected JSON/);
});

test('after a 429 its path rests, whatever the query and the body, and background readers rest too', async () => {
  const { clock, cooldown, fetchJson, fetchText } = hub();
  answer = reply(429, '<html>', { 'Retry-After': '5' });
  await assert.rejects(fetchJson(`${base}/limited?a=1`), /expected JSON/);
  assert.equal(cooldown.remainingMs(), 5_000);
  await clock.advance(500);
  assert.deepEqual(await fetchJson(`${base}/limited?b=2`), {
    ok: false,
    status: 429,
    data: {
      ok: false,
      code: 'client_rate_limit_backoff',
      error: 'VeskBrell is rate limited; retrying in 5s.',
      retryAfterMs: 4_500,
    },
  });
  assert.equal(requests, 1);
  answer = reply(200, '{}');
  assert.equal((await fetchJson(`${base}/other`)).ok, true);
  assert.equal((await fetchText(`${base}/limited`)).ok, true);
  await clock.advance(4_500);
  assert.equal((await fetchJson(`${base}/limited`)).ok, true);
});

test('the next person isn’t held up by the limits of the one before, not even by an answer that comes late', async () => {
  const { circuit, cooldown, fetchJson } = hub();
  const limited = reply(429, '{}', { 'Retry-After': '60' });
  answer = limited;
  await fetchJson(`${base}/limited`);
  circuit.clear();
  const asked = Promise.withResolvers<void>();
  const late = Promise.withResolvers<void>();
  answer = async (...exchange) => {
    asked.resolve();
    await late.promise;
    limited(...exchange);
  };
  const before = fetchJson(`${base}/limited`);
  await asked.promise;
  circuit.clear();
  late.resolve();
  await before;
  answer = reply(200, '{}');
  assert.equal((await fetchJson(`${base}/limited`)).ok, true);
  assert.equal(cooldown.remainingMs(), 60_000, 'what works in the background waits all the same');
});

test('the time limit covers the answer’s body, also through a wrapper that came later, and grows with what is sent', async () => {
  const { clock, fetchJson } = hub();
  answer = (_, response) => void response.writeHead(200).write('{"half":');
  const send = globalThis.fetch;
  try {
    const headersArrived = new Promise<void>(resolve => {
      globalThis.fetch = async (...request) => {
        const response = await send(...request);
        resolve();
        return response;
      };
    });
    const large = { method: 'POST', body: 'x'.repeat(50_000) };
    const request = assert.rejects(fetchJson(`${base}/slow`, { ...large, timeoutMs: 300 }), {
      message: 'Request timed out after 300ms',
    });
    await headersArrived;
    await clock.advance(1_299);
    assert.equal(clock.waiting, 1);
    await clock.advance(1);
    await request;
  } finally {
    globalThis.fetch = send;
  }
});

test("a caller's abort ends the request with the caller's reason and leaves no timer", async () => {
  const { clock, fetchJson } = hub();
  await assert.rejects(fetchJson(`${base}/a`, { signal: AbortSignal.abort('replaced') }), { message: 'replaced' });
  assert.equal(requests, 0);
  const controller = new AbortController();
  answer = () => controller.abort(new Error('closed'));
  await assert.rejects(fetchJson(`${base}/a`, { signal: controller.signal }), { message: 'closed' });
  assert.equal(clock.waiting, 0);
});

test('a refused token is reported with the token that was presented', async () => {
  const { log, fetchJson, setAuthResponseObserver } = hub();
  const heard: unknown[] = [];
  setAuthResponseObserver((...report) => {
    heard.push(report);
    throw new Error('token=abc');
  });
  answer = reply(401, '{"code":"no"}');
  await fetchJson(`${base}/a`);
  assert.equal((await fetchJson(`${base}/a`, { headers: { authorization: 'bearer tok-1' } })).status, 401);
  assert.deepEqual(heard, [['tok-1', 401, { code: 'no' }]]);
  assert.deepEqual(log.lines, ['warn: Auth response observer failed: token=[redacted]']);
  answer = reply(403, '{}');
  await fetchJson(`${base}/a`, { headers: { authorization: 'bearer tok-1' } });
  assert.equal(heard.length, 1);
});

test('no request is led to another address, whichever module sends it to Core', async () => {
  const { fetchJson, fetchText } = hub();
  answer = reply(307, '', { Location: `${base}/elsewhere` });
  const sent = { method: 'POST', body: '{"password":"x"}' };
  await assert.rejects(fetchJson(`${base}/login`, sent));
  await assert.rejects(fetchText(`${base}/page`));
  const target = { fetch: globalThis.fetch };
  installDesktopClientContractHeader(target, { bff: base, gateway: base });
  await assert.rejects(target.fetch(`${base}/signup`, sent));
  assert.equal(requests, 3);
});

test('only requests to Core name its contract', async () => {
  const sent: (string | null)[] = [];
  const target = {
    fetch: async (_: unknown, init?: RequestInit) => {
      sent.push(new Headers(init?.headers).get('x-vesk-client-contract'));
      return new Response();
    },
  };
  const bases = { bff: 'https://bff.test', gateway: 'https://core.test/gateway' };
  installDesktopClientContractHeader(target, bases);
  installDesktopClientContractHeader(target, bases);
  for (const url of ['https://bff.test/a', 'https://core.test/b', 'https://bff.test.evil/', 'http://bff.test/']) {
    await target.fetch(url);
  }
  assert.deepEqual(
    sent.map(value => value !== null),
    [true, true, false, false],
  );
});

test('the addresses of Core come from the environment, an empty variable counting as none', () => {
  const env = { VESKBRELL_AUTH_API_BASE_URL: 'https://bff.test/', VESK_CORE_GATEWAY_URL: 'https://core.test' };
  assert.deepEqual(coreRequestBases({ ...env, VESKBRELL_CORE_GATEWAY_URL: '' }), {
    bff: 'https://bff.test',
    gateway: 'https://core.test',
  });
  assert.equal(
    coreRequestBases({ ...env, VESKBRELL_CORE_GATEWAY_URL: 'https://own.test' }).gateway,
    'https://own.test',
  );
  assert.match(coreRequestBases({}).bff, /^https:\/\//);
});

test('of a change whose answer is lost it is known that it may have been done', async () => {
  const cut: RequestListener = request => request.destroy();
  const nobody = createServer();
  await new Promise<void>(resolve => nobody.listen(0, '127.0.0.1', resolve));
  const closed = `http://127.0.0.1:${(nobody.address() as AddressInfo).port}`;
  await new Promise(resolve => nobody.close(resolve));
  const stranger = createSecureServer(makeCertificate(['localhost'])).unref();
  await new Promise<void>(resolve => stranger.listen(0, '127.0.0.1', resolve));
  const unknown = `https://localhost:${(stranger.address() as AddressInfo).port}`;
  const silent = createLine(line => line.destroy()).unref();
  await new Promise<void>(resolve => silent.listen(0, '127.0.0.1', resolve));
  const hangsUp = `https://127.0.0.1:${(silent.address() as AddressInfo).port}`;
  const cases: [name: string, method: string, listener: RequestListener, isLost: boolean, url?: string][] = [
    ['done', 'POST', reply(200, '{}'), false],
    ['refused', 'POST', reply(409, '{}'), false],
    ['an error on the way back', 'PUT', reply(503, '{}'), true],
    ['an answer that is none', 'DELETE', reply(200, '<html>'), true],
    ['a cut line', 'POST', cut, true],
    ['a cut line while reading', 'GET', cut, false],
    ['nobody there', 'POST', cut, false, closed],
    ['somebody whom nobody knows', 'POST', cut, false, unknown],
    ['somebody who hangs up at once', 'POST', cut, false, hangsUp],
  ];
  for (const [name, method, listener, isLost, url = base] of cases) {
    answer = listener;
    const { fetchJson } = hub();
    const work = followingLoss(() => fetchJson(url, { method }).catch(() => null));
    await work.answer;
    assert.equal(work.isLost(), isLost, name);
  }
  const { fetchJson, clock } = hub();
  answer = () => void clock.advance(20_000);
  const late = followingLoss(() => fetchJson(base, { method: 'POST', timeoutMs: 10_000 }).catch(() => null));
  await late.answer;
  assert.equal(late.isLost(), true, 'too late');
});
