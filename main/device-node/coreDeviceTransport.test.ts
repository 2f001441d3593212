import assert from 'node:assert/strict';
import { test } from 'node:test';
import { deviceRoutes, signedDeviceRoutes } from '../../core-contracts/device-node/routes.ts';
import { DEVICE_TOKEN } from '../../core-contracts/device-node/values.ts';
import { settle } from '../../shared/testClock.ts';
import { ONLINE_WINDOW_IN_FLIGHT_MS, ONLINE_WINDOW_MS } from './coreDeviceTransport.ts';
import { generateIdentity } from './keys/deviceIdentityCore.ts';
import { parseRetryAfterMs } from './polling/devicePollRetryAfter.ts';
import { deviceOnCore } from './testing/deviceOnCore.ts';

const CLAIM = signedDeviceRoutes.claim.path();
const { rendererOrigin } = deviceRoutes;

async function registeredDevice(t: Parameters<typeof deviceOnCore>[0]) {
  const device = await deviceOnCore(t);
  assert.deepEqual(await device.actions.register({ device_name: 'test' }), { ok: true, reason: null });
  assert.match(device.held.deviceToken, DEVICE_TOKEN);
  device.log.lines.length = 0;
  device.core.forgetRequests();
  return device;
}

test('Core accepts what the device signs: the exact bytes, with and without a body', async t => {
  const { core, held, actions } = await registeredDevice(t);
  const { taskId } = core.deviceTasks.handOut({ deviceId: held.identity.deviceId, capability: 'a' });
  const agent = `personal_agent_${'a'.repeat(32)}`;
  const idle = await actions.signedCoreRequest(
    'post',
    CLAIM,
    { capabilities: ['ü|"'], leaseSeconds: 120 },
    undefined,
    undefined,
    agent,
  );
  assert.deepEqual(idle, { ok: true, work: null });
  const path = signedDeviceRoutes.task.path({ taskId });
  const read = await actions.signedCoreRequest('GET', path, undefined, undefined, undefined, agent.slice(0, -1));
  assert.equal((read as { task: { taskId: string } }).task.taskId, taskId);
  const [first, second] = core.requests();
  assert.equal(first?.headers['x-vesk-id'], agent);
  assert.deepEqual([second?.headers['x-vesk-id'], second?.headers['content-type']], [undefined, undefined]);
  assert.match(String(second?.headers['x-vesk-desktop-nonce']), /^[\w-]{24}$/);

  const text = '{ "snapshot":  "é" }';
  core.steer(signedDeviceRoutes.importFolder, { status: 201, body: { ok: true, import: 1 } });
  const { importFolder } = signedDeviceRoutes;
  const imported = await actions.signedProjectWorkspaceLocalImport(importFolder.path(), text, 'key-1');
  assert.deepEqual(imported, { status: 201, data: { ok: true, import: 1 } });
  const sent = core.requests(importFolder)[0];
  assert.deepEqual([sent?.text, sent?.headers['idempotency-key']], [text, 'key-1']);
});

test('nothing is signed outside the device routes, for nobody, or for an unregistered desktop', async t => {
  const { core, held, actions } = await registeredDevice(t);
  for (const path of [
    '/v1/device-nodes/desktop/claim',
    '/v2/device-nodes/desktop/../../../v1/memory',
    '/v2/device-nodes/desktop/%2e%2E/x',
    '/v2/device-nodes/desktop/a%2f..%2fb',
    '/v2/device-nodes/desktop/a\\..\\b',
  ]) {
    const refused = { code: 'desktop_device_path_invalid', message: 'Only Desktop device routes can be signed.' };
    await assert.rejects(actions.signedCoreRequest('POST', path, {}), refused, path);
    await assert.rejects(actions.request('POST', path, { signed: true }), refused, path);
    assert.throws(() => actions.signedHeaders('POST', path, ''), refused, path);
  }
  const importPath = '/v1/project-workspaces/local-folder-imports';
  const importing = (path: string, key = 'key') => actions.signedProjectWorkspaceLocalImport(path, '{}', key);
  await assert.rejects(importing(`${importPath}/x`), {
    message: 'Only local-folder import routes can be signed here.',
  });
  await assert.rejects(importing(CLAIM), { code: 'desktop_device_path_invalid' });
  for (const key of ['', 'a b', 'é', 'k'.repeat(257)]) {
    await assert.rejects(importing(importPath, key), { code: 'project_workspace_idempotency_invalid' }, key);
  }
  const { deviceToken } = held;
  held.deviceToken = '';
  assert.equal(actions.deviceNodeId, '');
  await assert.rejects(actions.signedCoreRequest('POST', CLAIM), { code: 'desktop_device_not_registered', status: 0 });
  held.deviceToken = deviceToken;
  held.userToken = '';
  await assert.rejects(actions.signedCoreRequest('POST', CLAIM), { code: 'not_signed_in' });
  assert.deepEqual(core.requests(), []);
});

test('every refusal has a code, words, and the wait that Core asks for', async t => {
  const { core, actions } = await registeredDevice(t);
  const ask = (topLevelError = false) => actions.request('GET', rendererOrigin.path(), { topLevelError });
  const cases: [Parameters<typeof core.steer>[1], object, boolean?][] = [
    [
      { status: 200, body: { ok: false } },
      { code: 'core_http_200', message: 'VeskBrell returned HTTP 200.' },
    ],
    [
      { status: 404, body: '' },
      { code: 'core_http_404', message: 'VeskBrell returned HTTP 404.', status: 404 },
    ],
    [
      { status: 500, body: '<html>' },
      { code: 'core_http_500', detail: null },
    ],
    [
      { status: 409, body: { error: { code: 'x', n: 1 }, message: 'No.' } },
      { code: 'x', message: 'No.', detail: { code: 'x', n: 1 } },
    ],
    [
      { status: 409, body: { code: 'top', message: 'No.' } },
      { code: 'core_http_409', message: 'No.' },
    ],
    [{ status: 409, body: { code: 'top', message: 'No.' } }, { code: 'top', message: 'No.' }, true],
    [{ status: 429, body: {}, headers: { 'retry-after': '12' } }, { retryAfterMs: 12_000 }],
    [{ status: 429, body: { message: 'Too many requests on user. Retry after 15s.' } }, { retryAfterMs: 15_000 }],
    [{ status: 400, body: {}, headers: { 'retry-after': '12' } }, { retryAfterMs: null }],
    [{ status: 503, body: { code: 'core_restarting', retryAfterMs: 700 } }, { retryAfterMs: 700 }],
  ];
  for (const [steer, expected, topLevelError] of cases) {
    core.steer(rendererOrigin, { ...steer, times: 1 });
    await assert.rejects(ask(topLevelError), { name: 'NativeArtifactError', ...expected });
  }
  core.steer(rendererOrigin, { status: 302, body: {}, headers: { location: '/elsewhere' }, times: 1 });
  await assert.rejects(ask(), { code: 'core_unreachable', status: 0 });
});

test('an abandoned request and one without an answer are told apart', async t => {
  const { clock, core, actions } = await registeredDevice(t);
  core.steer(rendererOrigin, { until: new Promise(() => {}) });
  const leave = new AbortController();
  const waiting = actions.request('GET', rendererOrigin.path(), { signal: leave.signal });
  await core.requestTo(rendererOrigin);
  leave.abort();
  const abandoned = { code: 'core_request_aborted', message: 'The request was abandoned.' };
  await assert.rejects(waiting, abandoned);
  core.forgetRequests();
  await assert.rejects(actions.request('GET', rendererOrigin.path(), { signal: leave.signal }), abandoned);
  assert.deepEqual(core.requests(), []);

  const late = assert.rejects(actions.request('GET', rendererOrigin.path()), {
    code: 'core_unreachable',
    message: 'Request timed out after 15000ms',
  });
  const { end } = await core.requestTo(rendererOrigin);
  await clock.advance(15_000);
  await late;
  assert.equal(await end, 'client gone');
  assert.equal(clock.waiting, 0);
});

test('a download may be slow, but not stand still', async t => {
  const { clock, core, actions } = await registeredDevice(t);
  const next: (() => void)[] = [];
  const parts = async (write: (part: string) => void) => {
    for (const part of ['one', 'two', 'three']) {
      write(part);
      await new Promise<void>(resolve => next.push(resolve));
    }
  };
  core.steer(rendererOrigin, { status: 200, body: parts });
  const open = async () => {
    const { response, data } = await actions.request('GET', rendererOrigin.path(), { raw: true, timeoutMs: 1_000 });
    assert.equal(data, null);
    return response.body!.getReader();
  };
  const reader = await open();
  const said = async (piece: ReturnType<typeof reader.read>) => Buffer.from((await piece).value!).toString();
  assert.equal(await said(reader.read()), 'one');
  // Whoever reads may take its time.
  await clock.advance(5_000);
  for (const part of ['two', 'three']) {
    const piece = reader.read();
    await clock.advance(900);
    next.shift()!();
    assert.equal(await said(piece), part);
  }
  const stalled = assert.rejects(reader.read(), { code: 'core_unreachable' });
  await clock.advance(1_000);
  await stalled;

  const left = await open();
  await left.read();
  await left.cancel();
  assert.equal(await core.requests(rendererOrigin)[1]?.end, 'client gone');
  assert.equal(clock.waiting, 0);
});

test('a refused credential is dropped once, by the request that carried it', async t => {
  const { core, held, log, actions } = await registeredDevice(t);
  const token = held.deviceToken;
  const heard: string[] = [];
  actions.onDeviceCredentialRejected(code => heard.push(code));
  const refuse = (status: number, code: string) =>
    core.steer(signedDeviceRoutes.claim, { status, body: { error: { code } }, times: 1 });
  const claim = () => assert.rejects(actions.signedCoreRequest('POST', CLAIM, {}));
  for (const [status, code] of [
    [401, 'auth_session_device_ended'],
    [403, 'any_device_refused'],
    [401, 'devices_many'],
  ] as const) {
    refuse(status, code);
    await claim();
    assert.equal(held.deviceToken, token);
  }
  core.steer(rendererOrigin, { status: 401, body: { error: { code: 'device_token_invalid' } }, times: 1 });
  await assert.rejects(actions.request('GET', rendererOrigin.path()));
  assert.equal(held.deviceToken, token);

  // The answer comes after another registration.
  const answer = Promise.withResolvers<void>();
  core.steer(signedDeviceRoutes.claim, {
    status: 401,
    body: { error: { code: 'device_gone' } },
    until: answer.promise,
    times: 1,
  });
  const late = claim();
  await core.requestTo(signedDeviceRoutes.claim, request => request.status === null);
  held.deviceToken = 'newer';
  answer.resolve();
  await late;
  assert.deepEqual([held.deviceToken, heard], ['newer', []]);

  actions.state.lastPollOkAt = 5;
  refuse(403, 'device_token_revoked');
  await claim();
  assert.deepEqual([held.deviceToken, heard, actions.state.lastPollOkAt], ['', ['device_token_revoked'], 0]);
  assert.equal(actions.status().reason, 'device_token_revoked');
  assert.deepEqual(log.lines, [
    "warn: Core rejected this desktop's device credential (device_token_revoked); cleared it and will register again.",
  ]);
  actions.invalidateDeviceCredential('again');
  assert.equal(heard.length, 1);
});

test('the status says whether Core can reach this device, and why not', async t => {
  const { clock, held, actions } = await registeredDevice(t);
  const { state } = actions;
  const { deviceNodeId } = actions;
  assert.match(deviceNodeId, /^device_node_[0-9a-f]{32}$/);
  const offline = { available: false, registered: true, online: false, deviceNodeId, reason: 'device_offline' };
  assert.deepEqual(actions.status(), offline);
  state.lastPollOkAt = clock.now();
  assert.deepEqual(actions.status(), { ...offline, available: true, online: true, reason: null });
  clock.set(clock.now() + ONLINE_WINDOW_MS + 1);
  assert.deepEqual(actions.status(), offline);
  state.inFlight = true;
  assert.equal(actions.status().online, true);
  clock.set(state.lastPollOkAt - ONLINE_WINDOW_IN_FLIGHT_MS - 1);
  assert.equal(actions.status().online, false);
  held.deviceToken = '';
  assert.equal(actions.status().reason, 'device_not_registered');
  held.userToken = '';
  assert.equal(actions.status().reason, 'not_signed_in');
});

test('the renderer of drafts is named by Core, or nobody', async t => {
  const { core, actions } = await registeredDevice(t);
  const type = 'vesk_core.artifact_preview_renderer.v1';
  for (const [origin, expected] of [
    ['https://r.example:8443', 'https://r.example:8443'],
    ['https://R.example', null],
    ['https://r.example/path', null],
    ['https://r.example:08', null],
    ['http://r.example', null],
  ]) {
    core.steer(rendererOrigin, { body: { type, rendererOrigin: origin }, times: 1 });
    assert.equal(await actions.coreRendererOrigin(), expected);
  }
  core.steer(rendererOrigin, { status: 500 });
  assert.equal(await actions.coreRendererOrigin(), null);
});

test('a Retry-After is a header or a sentence', () => {
  const nowMs = Date.parse('2026-01-01T00:00:00Z');
  for (const [header, message, expected] of [
    ['2.5', '', 2_500],
    ['Thu, 01 Jan 2026 00:00:07 GMT', '', 7_000],
    ['Wed, 31 Dec 2025 00:00:00 GMT', '', 0],
    ['99999', '', 900_000],
    ['soon', 'retry after 2 min', 120_000],
    [null, 'Retry-After: 750ms', 750],
    [null, 'retry after 15x', null],
    [null, 'retry after some time, say 15', null],
    ['', '', null],
  ] as const) {
    assert.equal(parseRetryAfterMs({ header, message, nowMs }), expected, `${header} ${message}`);
  }
});

test('an import of another identity is noticed at the next signature', async t => {
  const { held, actions } = await registeredDevice(t);
  const before = actions.deviceNodeId;
  held.identity = generateIdentity();
  assert.notEqual(actions.deviceNodeId, before);
  await assert.rejects(actions.signedCoreRequest('POST', CLAIM, {}), { code: 'device_not_registered' });
  await settle();
  assert.equal(held.deviceToken, '');
  assert.deepEqual(await actions.register({}), { ok: true, reason: null });
  const claim = { capabilities: [], leaseSeconds: 120 };
  assert.deepEqual(await actions.signedCoreRequest('POST', CLAIM, claim), { ok: true, work: null });
});
