import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createFeatureClient, featureFailure, featureReason } from './featureClient.ts';
import type { FetchJsonOptions, JsonAnswer } from './fetchJson.ts';
import { createRoutePort, type RoutedRequest, routeBridge } from './routeBridge.ts';

function core(answer: Partial<JsonAnswer> = {}) {
  const sent: { url: string; options: FetchJsonOptions }[] = [];
  const fetchJson = async (url: string, options: FetchJsonOptions) => {
    sent.push({ url, options });
    return { ok: true, status: 200, data: {}, ...answer };
  };
  return { sent, fetchJson };
}

test('a route bridge answers in one form, and never throws', async () => {
  const cases: [Partial<JsonAnswer>, object, number][] = [
    [{ data: { ok: true } }, { success: true, status: 200, payload: { ok: true } }, 1],
    [{ data: { ok: false, code: 'off' } }, { success: false, status: 200, payload: { ok: false, code: 'off' } }, 0],
    [
      { ok: false, status: 409, data: { error: { message: 'Changed.' } } },
      { success: false, status: 409, payload: { error: { message: 'Changed.' } }, error: 'Changed.' },
      0,
    ],
    [
      { ok: false, status: 503, data: {} },
      { success: false, status: 503, payload: {}, error: 'VeskBrell returned HTTP 503' },
      0,
    ],
  ];
  for (const [answer, expected, successes] of cases) {
    const heard: RoutedRequest[] = [];
    const request = createRoutePort({
      ...core(answer),
      userToken: () => 'tok',
      baseUrl: 'https://c.test',
      timeoutMs: 1,
    });
    const bridge = routeBridge({
      normalise: path => ({ method: 'GET', path: String(path) }),
      request,
      onSuccess: routed => void heard.push(routed),
    });
    assert.deepEqual(await bridge('/v1/a', {}), expected);
    assert.equal(heard.length, successes);
  }
  const refusing = routeBridge({
    normalise() {
      throw new Error('path_invalid');
    },
    request: () => assert.fail('a refused request is never sent'),
  });
  assert.deepEqual(await refusing('/', {}), { success: false, error: 'path_invalid' });
});

test('the port of a bridge sends a body only when there is one, and nothing when signed out', async () => {
  const { sent, fetchJson } = core();
  const port = (token: string) =>
    createRoutePort({ fetchJson, userToken: () => token, baseUrl: 'https://c.test', timeoutMs: 45_000 });
  await port('tok')('POST', '/v1/a?b=1', { c: 1 });
  await port('tok')('DELETE', '/v1/a');
  await assert.rejects(port('')('GET', '/v1/a'), { message: 'Sign in to VeskBrell first.' });
  assert.deepEqual(sent, [
    {
      url: 'https://c.test/v1/a?b=1',
      options: {
        method: 'POST',
        headers: { Accept: 'application/json', Authorization: 'Bearer tok', 'Content-Type': 'application/json' },
        body: '{"c":1}',
        redirect: 'error',
        timeoutMs: 45_000,
      },
    },
    {
      url: 'https://c.test/v1/a',
      options: {
        method: 'DELETE',
        headers: { Accept: 'application/json', Authorization: 'Bearer tok' },
        redirect: 'error',
        timeoutMs: 45_000,
      },
    },
  ]);
});

test("a feature's client sends only its own routes, and only for somebody", async () => {
  const { sent, fetchJson } = core();
  const client = (token: string) =>
    createFeatureClient({
      fetchJson,
      userToken: () => token,
      baseUrl: 'https://b.test',
      signInCode: 'feature_auth_required',
      isPath: path => path.startsWith('/api/feature'),
    });
  const codeOf = async (answer: Promise<JsonAnswer>) => {
    const { ok, status, data } = await answer;
    return [ok, status, (data as { code?: string }).code];
  };
  assert.deepEqual(await codeOf(client('')('/api/other')), [false, 400, 'bff_path_invalid']);
  assert.deepEqual(await codeOf(client('')('/api/feature')), [false, 401, 'feature_auth_required']);
  assert.equal(sent.length, 0);
  const headers = { 'If-None-Match': '"x"' };
  assert.equal((await client('tok')('/api/feature', { method: 'POST', body: {}, headers })).ok, true);
  assert.equal(new Headers(sent[0]?.options.headers).get('if-none-match'), '"x"');
  assert.equal(sent[0]?.options.redirect, 'error');
});

test('what a refusal of a feature means', () => {
  const codes = { absent: 'absent', fallback: 'failed' };
  const cases: [number, unknown, string, string?][] = [
    [404, {}, 'absent'],
    [405, '<html>', 'absent'],
    [501, { error: 'Not here' }, 'absent'],
    [404, { code: 'not_found' }, 'not_found', 'absent'],
    [404, { code: 'not_found', error: {} }, 'not_found'],
    [404, { error: { code: 'thread_gone' } }, 'thread_gone'],
    [409, { code: 'has space' }, 'failed'],
    [500, {}, 'failed'],
  ];
  for (const [status, data, code, whenNotFoundIsAbsent = code] of cases) {
    assert.equal(featureFailure({ status, data }, codes), code);
    assert.equal(featureFailure({ status, data }, { ...codes, notFoundIsAbsent: true }), whenNotFoundIsAbsent);
  }
  assert.equal(featureReason({ data: { error: { details: { reason: 'busy' } } } }), 'busy');
  assert.equal(featureReason({ data: { details: { reason: 'a\nb' } } }), null);
});
