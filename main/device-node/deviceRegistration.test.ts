import assert from 'node:assert/strict';
import { test } from 'node:test';
import { deviceRoutes } from '../../core-contracts/device-node/routes.ts';
import { DEVICE_HEARTBEAT_INTERVAL_MS, registrationBackoffMs } from './deviceRegistration.ts';
import { generateIdentity } from './keys/deviceIdentityCore.ts';
import { deviceOnCore } from './testing/deviceOnCore.ts';

const { register, heartbeat } = deviceRoutes;
const RECORD = { device_name: 'test (linux)' };

test('a registration proves the key, counts as a heartbeat and says when it replaces a rejected one', async t => {
  const { core, held, log, actions } = await deviceOnCore(t);
  assert.deepEqual(await actions.register(RECORD), { ok: true, reason: null });
  const [first, second] = core.requests(register).map(request => JSON.parse(request.text));
  assert.deepEqual(Object.keys(first), ['device_name', 'device_id', 'public_key']);
  assert.deepEqual(Object.keys(second.registration_proof), ['nonce', 'signature', 'signedAt']);
  await actions.heartbeat(RECORD);
  assert.equal(core.requests(heartbeat).length, 0);
  actions.invalidateDeviceCredential('device_token_invalid');
  assert.equal((await actions.register(RECORD)).ok, true);
  assert.notEqual(held.deviceToken, '');
  assert.deepEqual(log.lines.toSpliced(1, 1), [
    'info: Desktop device registered with Core (key proof verified).',
    'info: Desktop device registered again with Core after its credential was rejected (key proof verified).',
  ]);
});

test('a refused registration backs off, longer each time, until another identity or a rejection frees it', async t => {
  const { clock, core, held, log, actions } = await deviceOnCore(t);
  const challenge = (nonce?: string) => ({ error: { code: 'proof_required', challenge: nonce && { nonce } } });
  const issued = (token: object) => ({ ok: true, ...token });
  const cases: [Parameters<typeof core.steer>[1], string][] = [
    [{ status: 428, body: challenge() }, 'proof_required'],
    [{ status: 428, body: challenge('n'.repeat(21)) }, 'proof_required'],
    [{ status: 428, body: {} }, 'core_http_428'],
    [{ status: 200, body: issued({ deviceToken: `vdt_${'a'.repeat(42)}` }) }, 'desktop_device_token_missing'],
    [{ status: 503, body: {} }, 'core_http_503'],
  ];
  for (const [at, [steer, reason]] of cases.entries()) {
    core.steer(register, { ...steer, times: 1 });
    assert.deepEqual(await actions.register(RECORD), { ok: false, reason });
    core.forgetRequests();
    clock.set(clock.now() + registrationBackoffMs(at + 1) - 1);
    assert.deepEqual(await actions.register(RECORD), { ok: false, reason });
    assert.equal(core.requests().length, 0);
    clock.set(clock.now() + 1);
  }
  assert.equal(log.lines[1], 'warn: Desktop device registration failed: proof_required; next attempt in 20s.');
  assert.equal(registrationBackoffMs(50), 600_000);

  // The proof is refused as well: that is the end of the attempt.
  core.steer(register, { status: 428, body: challenge('n'.repeat(22)), times: 2 });
  assert.equal((await actions.register(RECORD)).ok, false);
  assert.equal(core.requests(register).length, 2);

  actions.resetRegistrationBackoff();
  const deviceToken = `vdt_${'b'.repeat(43)}`;
  core.steer(register, { status: 200, body: issued({ device_token: deviceToken }), times: 1 });
  assert.equal((await actions.register(RECORD)).ok, true);
  assert.equal(held.deviceToken, deviceToken);
  held.userToken = '';
  assert.deepEqual(await actions.register(RECORD), { ok: false, reason: 'not_signed_in' });
});

test('what comes late belongs to nobody: the next account gets no token, no proof and no back-off of the last', async t => {
  for (const [stage, answer] of [
    ['challenge', {}],
    ['token', {}],
    ['refusal', { status: 500, body: {} }],
  ] as const) {
    const { core, held, signIn, actions } = await deviceOnCore(t);
    const hold = Promise.withResolvers<void>();
    const isProof = (text: string) => text.includes('registration_proof');
    core.steer(register, {
      ...answer,
      until: hold.promise,
      when: request => isProof(request.text) === (stage === 'token'),
      times: 1,
    });
    const late = actions.register(RECORD);
    await core.requestTo(register, request => isProof(request.text) === (stage === 'token'));
    held.userToken = (await signIn(core.people.admin)).token;
    hold.resolve();
    assert.equal((await late).ok, false);
    assert.equal(held.deviceToken, '');
    assert.deepEqual([actions.state.registrationError, actions.state.nextRegistrationAt], [null, null]);
    assert.equal(core.requests(register).length, stage === 'token' ? 2 : 1);
  }
});

test('a sign-in and the poll that register at once share one attempt', async t => {
  const { core, held, actions } = await deviceOnCore(t);
  const both = await Promise.all([actions.register(RECORD), actions.register(RECORD)]);
  assert.deepEqual(
    both.map(result => result.ok),
    [true, true],
  );
  assert.equal(core.requests(register).length, 2);
  held.identity = generateIdentity();
  assert.equal((await actions.register(RECORD)).ok, true);
});

test('one heartbeat an interval, whoever sends it; a failing one is told once', async t => {
  const { clock, core, held, log, actions } = await deviceOnCore(t);
  await actions.register(RECORD);
  log.lines.length = 0;
  const beat = async (wait = DEVICE_HEARTBEAT_INTERVAL_MS) => {
    clock.set(clock.now() + wait);
    await actions.heartbeat(RECORD);
    return core.requests(heartbeat).length;
  };
  assert.equal(await beat(), 1);
  assert.deepEqual(JSON.parse(core.requests(heartbeat)[0]!.text), { ...RECORD, gateway_connected: true });
  assert.equal(await beat(DEVICE_HEARTBEAT_INTERVAL_MS - 1), 1);
  held.hubHeartbeatAt = clock.now();
  assert.equal(await beat(DEVICE_HEARTBEAT_INTERVAL_MS - 1), 1);
  assert.equal(await beat(1), 2);
  assert.equal(held.noted, 2);

  core.steer(heartbeat, { status: 500, body: { message: 'Down.' }, times: 3 });
  core.steer(heartbeat, { status: 500, body: { message: 'Still down.' }, times: 1 });
  for (let times = 0; times < 4; times++) await beat();
  assert.deepEqual(log.lines, [
    'warn: Desktop device heartbeat failed: Still down.',
    'warn: Desktop device heartbeat failed: Down.',
  ]);
  // A clock set back by an hour must not silence the device for that long.
  assert.equal(await beat(-3_600_000), 7);
});
