import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { signedDeviceRoutes } from '../../../core-contracts/device-node/routes.ts';
import {
  IDENTITY_SIGN_RATE_PER_MINUTE,
  IDENTITY_SIGN_SKEW_MS,
  relayRuleOf,
} from '../../../core-contracts/runner/relay.ts';
import { recordingLog } from '../../../shared/log.ts';
import { generateIdentity } from '../../device-node/keys/deviceIdentityCore.ts';
import type { RunnerConnection } from '../connection/runnerLink.ts';
import { withRetryAfterHint } from './coreFailure.ts';
import { CORE_LONG_RESPONSE_MAX_BYTES, type CoreFetchInit, nodeHttpCoreFetch } from './coreFetch.ts';
import { createCoreRelay } from './coreRelay.ts';
import { createRunnerSigning } from './runnerSigning.ts';

const CLAIM = signedDeviceRoutes.claim.path();
const RUNNER = '/v2/device-nodes/desktop/runner';

test('the Runner reaches its own routes of Core, and none that would give it more', () => {
  const cases: [string, string, string | null][] = [
    ['POST', CLAIM, null],
    ['GET', CLAIM, 'core_relay_method_invalid'],
    ['POST', `${RUNNER}/events?after=1`, null],
    ['PUT', `${RUNNER}/settings`, 'core_relay_method_invalid'],
    ['POST', '/v2/device-nodes/desktop/control-grant', 'core_relay_path_invalid'],
    ['POST', '/v2/device-nodes/desktop/control/claim', 'core_relay_path_invalid'],
    ['POST', `${RUNNER}/../control-grant`, 'core_relay_path_invalid'],
    ['POST', `${RUNNER}/%2e%2e/control-grant`, 'core_relay_path_invalid'],
    ['GET', '/v1/assistant-runs', 'core_relay_path_invalid'],
  ];
  for (const [method, path, refusal] of cases) {
    const rule = relayRuleOf(method, path);
    assert.equal(typeof rule === 'string' ? rule : null, refusal, `${method} ${path}`);
  }
});

function relayTo(fetch: (address: string, init: CoreFetchInit) => Promise<{ status: number; text: string }>) {
  const answers: unknown[] = [];
  const connection = {
    rpc: { closed: false, request: async (_: string, params: unknown) => answers.push(params) },
  } as unknown as RunnerConnection;
  const link = { connection: connection as RunnerConnection | null };
  const log = recordingLog();
  const relay = createCoreRelay({
    log,
    coreUrl: 'http://core',
    timings: { healthTimeoutMs: 1_000 },
    link: { current: () => link.connection },
    credentialHeaders: () => ({ authorization: 'Bearer secret' }),
    async fetch(address, init) {
      const { status, text } = await fetch(address, init);
      return { status, retryAfter: '2.5', text: () => text };
    },
  });
  const ask = (requestId: string, path = `${RUNNER}/events`, body: object = {}) =>
    relay.relayDeviceRequest(connection, { requestId, method: 'POST', path, body });
  return { relay, connection, link, log, answers, ask };
}
const untilAborted = (_: string, { signal }: CoreFetchInit) =>
  new Promise<never>((_resolve, reject) => signal.addEventListener('abort', () => reject(new Error('aborted'))));

test('a request is sent once, with the wait that Core names, and stops when nobody wants it any more', async () => {
  const refusal = JSON.stringify({ ok: false, error: { code: 'busy' } });
  const { ask } = relayTo(async () => ({ status: 503, text: refusal }));
  const body = { ok: false, error: { code: 'busy', retryAfterMs: 2_500 } };
  assert.deepEqual(await ask('request_1'), { requestId: 'request_1', status: 503, body });
  await assert.rejects(ask('request_1'), { code: 'core_relay_request_replayed' });

  const { ask: askSlow, relay, log } = relayTo(untilAborted);
  const upload = askSlow('request_2');
  const claim = askSlow('request_3', CLAIM, { waitMs: 20_000 });
  claim.catch(() => {});
  await new Promise(setImmediate);
  assert.equal(relay.abortRelayedLongPolls('runner_disconnected'), 1);
  await assert.rejects(claim, { code: 'core_request_aborted' });
  const cancel = (requestId: string) => relay.cancelRelayedRequest({ requestId });
  assert.deepEqual(cancel('request_2'), { requestId: 'request_2', cancelled: true });
  await assert.rejects(upload, { code: 'core_request_aborted' });
  assert.deepEqual(cancel('request_2'), { requestId: 'request_2', cancelled: false });
  assert.throws(() => cancel('short_7'), { code: 'core_relay_request_id_invalid' });
  assert.equal(relay.abortRelayedLongPolls('again'), 0);
  assert.ok(!JSON.stringify(log.lines).includes('secret'));
});

test('an answer goes only to the connection that asked', async () => {
  const desk = relayTo(async () => ({ status: 200, text: '{"ok":true}' }));
  const ask = (requestId: string) =>
    desk.relay.relayAsNotification(desk.connection, { requestId, method: 'POST', path: `${RUNNER}/events` });
  await ask('request_1');
  assert.deepEqual(desk.answers, [{ requestId: 'request_1', status: 200, body: { ok: true } }]);
  const late = ask('request_2');
  desk.link.connection = null;
  await late;
  assert.equal(desk.answers.length, 1);
});

test('a Runner that has lost its connection asks again at once, also while Core works on the first request', async () => {
  const addresses: string[] = [];
  const { relay, ask } = relayTo(async (address, init) => {
    addresses.push(address);
    return addresses.length === 1 ? untilAborted(address, init) : { status: 200, text: '{}' };
  });
  const first = ask('request_1');
  first.catch(() => {});
  await assert.rejects(ask('request_1'), { code: 'core_relay_request_replayed' });
  const next = { rpc: {} } as RunnerConnection;
  const params = { requestId: 'request_1', method: 'POST', path: `${RUNNER}/events`, body: {} };
  assert.equal((await relay.relayDeviceRequest(next, params))['status'], 200);
  await assert.rejects(first, { code: 'core_request_aborted' });
});

test('only what is put together here is signed, and only so often', () => {
  const identity = generateIdentity();
  const credentials = { userToken: 'user', deviceToken: 'device' };
  const open = (transport: 'host_relay' | 'runner_direct') =>
    createRunnerSigning({ device: () => identity, credentials: () => credentials, transport });
  const bodyDigest = createHash('sha256').update('').digest('hex');
  const sound = () => ({
    purpose: 'device_request_proof',
    method: 'get',
    path: `${RUNNER}/x`,
    bodyDigest,
    nonce: 'n'.repeat(16),
    signedAtMs: String(Date.now()),
  });
  const signing = open('host_relay');
  const sign = (changed: object) => signing['identity.sign']({ ...sound(), ...changed });
  assert.equal(sign({}).deviceId, identity.deviceId);
  const cases: [object, string][] = [
    [{ signedAtMs: Date.now() - IDENTITY_SIGN_SKEW_MS - 1_000 }, 'sign_timestamp_out_of_window'],
    [{ nonce: 'n'.repeat(15), purpose: 'other' }, 'sign_nonce_invalid'],
    [{ purpose: 'other' }, 'sign_purpose_unsupported'],
    [{ method: 'PUT' }, 'sign_method_invalid'],
    [{ path: `${RUNNER}/a..b` }, 'sign_path_invalid'],
    [{ path: '/v2/device-nodes/desktop/' }, 'sign_path_invalid'],
    [{ bodyDigest: bodyDigest.toUpperCase() }, 'sign_digest_invalid'],
    [{ purpose: 'runner_attestation' }, 'sign_runner_instance_invalid'],
  ];
  for (const [changed, code] of cases) assert.throws(() => sign(changed), { code });
  assert.throws(() => signing['signer.signRequest'](sound()), { code: 'signer_host_relay_only' });
  const { headers } = open('runner_direct')['signer.signRequest'](sound());
  assert.equal(Object.keys(headers).length, 6);
  for (let left = IDENTITY_SIGN_RATE_PER_MINUTE - 1 - cases.length; left > 0; left--) sign({});
  assert.throws(() => sign({}), { code: 'sign_rate_limited' });
});

test('a long answer is bounded by its size and its signal alone', async t => {
  const server = createServer((request, response) => {
    if (request.url === '/silent') return;
    if (request.url === '/moved') return void response.writeHead(302, { location: '/' }).end();
    response.end(Buffer.alloc(CORE_LONG_RESPONSE_MAX_BYTES + (request.url === '/more' ? 1 : 0), 'a'));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => server.close());
  t.after(() => server.closeAllConnections());
  const { port } = server.address() as AddressInfo;
  const get = (path: string, signal = new AbortController().signal) =>
    nodeHttpCoreFetch(`http://127.0.0.1:${port}${path}`, { method: 'GET', headers: {}, signal });
  assert.equal((await get('/')).text().length, CORE_LONG_RESPONSE_MAX_BYTES);
  assert.equal((await get('/moved')).status, 302);
  await assert.rejects(get('/more'), { code: 'core_response_too_large' });
  await assert.rejects(get('/silent', AbortSignal.timeout(20)), { name: 'AbortError' });
  await assert.rejects(get('/', AbortSignal.abort()), { name: 'AbortError' });
  const other = nodeHttpCoreFetch('file:///etc/hosts', { method: 'GET', headers: {}, signal: AbortSignal.timeout(9) });
  await assert.rejects(other, { code: 'core_request_protocol_invalid' });
});

test('a wait that Core names itself is not written over', () => {
  const named = { error: { code: 'busy', retryAfter: null } };
  assert.equal(withRetryAfterHint(named, '30', 0), named);
  assert.deepEqual(withRetryAfterHint({ error: {} }, '3600', 0), { error: { retryAfterMs: 900_000 } });
  assert.deepEqual(withRetryAfterHint({ error: {} }, 'soon', 0), { error: {} });
});
