import assert from 'node:assert/strict';
import { afterEach, beforeEach, test } from 'node:test';
import { createCoreUserCooldown } from '../../../core-adapter/core-access/coreUserCooldown.ts';
import { silentLog } from '../../../shared/log.ts';
import { TestClock } from '../../../shared/testClock.ts';
import { createHubRequests, type FetchJsonOptions, type JsonAnswer } from './fetchJson.ts';
import { createUserRequests } from './userRequests.ts';

const bases = { bff: 'https://bff.test', gateway: 'https://core.test' };
const agent = `personal_agent_${'a'.repeat(32)}`;

/** Answers every request and remembers it. */
function hub(token = 'tok-1', answer: Partial<JsonAnswer> = {}) {
  const sent: { url: string; options: FetchJsonOptions }[] = [];
  const requests = createUserRequests({
    bases,
    userToken: () => token,
    async fetchJson(url, options) {
      sent.push({ url, options });
      return { ok: true, status: 200, data: {}, headers: new Headers(), ...answer };
    },
  });
  return { sent, ...requests };
}

test('a path outside the lists is refused first, then a missing sign-in, and neither is sent', async () => {
  const { sent, coreUserJsonRequest, bffUserJsonRequest } = hub('');
  const gateway = async (path: string) => {
    const { status, data } = await coreUserJsonRequest('GET', path);
    return [status, (data as { error: { code: string } }).error.code];
  };
  assert.deepEqual(await gateway('/v1/auth/sessions'), [400, 'core_path_invalid']);
  assert.deepEqual(await gateway('/v1/memory'), [401, 'memory_auth_required']);
  assert.deepEqual(await bffUserJsonRequest('GET', '/api/chat/runs/%2e%2e/events'), {
    ok: false,
    status: 400,
    data: {
      ok: false,
      code: 'bff_path_invalid',
      message: 'Only agent task, media facts, notification and Local Runner routes are bridged.',
    },
  });
  assert.deepEqual(await bffUserJsonRequest('GET', '/api/notifications'), {
    ok: false,
    status: 401,
    data: { ok: false, code: 'assistant_run_bff_auth_required', message: 'Sign in to VeskBrell first.' },
  });
  assert.deepEqual(sent, []);
});

test('a gateway request carries the token, a well-formed agent, and a body where the method has one', async () => {
  const { sent, coreUserJsonRequest } = hub();
  await coreUserJsonRequest('POST', '/v1/memory', { a: 1 }, { 'X-Vesk-Id': agent, 'X-Other': 'x' });
  await coreUserJsonRequest('DELETE', '/v1/memory/m1', { a: 1 }, { 'X-Vesk-Id': agent.toUpperCase() });
  const accepted = { Accept: 'application/json', Authorization: 'Bearer tok-1' };
  assert.deepEqual(sent, [
    {
      url: 'https://core.test/v1/memory',
      options: {
        method: 'POST',
        headers: { ...accepted, 'X-Vesk-Id': agent, 'Content-Type': 'application/json' },
        body: '{"a":1}',
        timeoutMs: 15_000,
      },
    },
    { url: 'https://core.test/v1/memory/m1', options: { method: 'DELETE', headers: accepted, timeoutMs: 15_000 } },
  ]);
});

test('a knowledge file gets more time', async () => {
  const { sent, coreUserJsonRequest } = hub();
  for (const length of [999_998, 999_999])
    await coreUserJsonRequest('POST', '/v1/knowledge/sources', 'x'.repeat(length));
  assert.deepEqual(
    sent.map(({ options }) => [(options.body as string).length, options.timeoutMs]),
    [
      [1_000_000, 15_000],
      [1_000_001, 120_000],
    ],
  );
});

test('a refusal names its wait', async () => {
  const wait = (retryAfter: string, ok = false) =>
    hub('t', { ok, status: 503, headers: new Headers({ 'Retry-After': retryAfter }) }).coreUserJsonRequest(
      'GET',
      '/v1/memory',
    );
  assert.equal((await wait('12')).retryAfterMs, 12_000);
  assert.equal((await wait('soon')).retryAfterMs, null);
  assert.equal('retryAfterMs' in (await wait('12', true)), false);
});

const realFetch = globalThis.fetch;
let answers: Response[] = [];
beforeEach(() => {
  globalThis.fetch = async () => answers.shift() ?? new Response('<html>', { status: 502 });
});
afterEach(() => {
  globalThis.fetch = realFetch;
});

test('a BFF path that rests says for how long', async () => {
  const clock = new TestClock();
  const { fetchJson } = createHubRequests({ log: silentLog, clock, cooldown: createCoreUserCooldown(clock) });
  const { bffUserJsonRequest } = createUserRequests({ bases, userToken: () => 't', fetchJson });
  answers = [new Response('{}', { status: 429, headers: { 'Retry-After': '30' } })];
  const limited = { ok: false, status: 429, data: {}, retryAfter: '30' };
  assert.deepEqual(await bffUserJsonRequest('GET', '/api/notifications?limit=50'), limited);
  await clock.advance(10_500);
  const resting = await bffUserJsonRequest('GET', '/api/notifications');
  assert.deepEqual([resting.status, resting.retryAfter], [429, '20']);
  await clock.advance(19_500);
  assert.deepEqual(await bffUserJsonRequest('POST', '/api/notifications/n1/read'), {
    ok: false,
    status: 502,
    data: {},
    retryAfter: null,
  });
});
