import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  createCapabilityCatalogBridge,
  isCredentialSafeCoreBaseUrl,
  normalizeCapabilityCatalogRequest,
} from './capabilityCatalog.ts';
import {
  createKernelToolCatalogBridge,
  normalizeAgentKernelToolPolicyRequest,
  normalizeKernelSkillsRequest,
} from './skillsAndTools.ts';

type Case = [method: string | undefined, path: string, body: unknown, expected: string | object];

function checks(normalise: (path: unknown, init: unknown) => object, prefix: string, cases: Case[]) {
  for (const [method, path, body, expected] of cases) {
    const name = `${method ?? 'GET'} ${path.slice(0, 120)} ${JSON.stringify(body)?.slice(0, 120)}`;
    const ask = () => normalise(path, { method, body });
    if (typeof expected === 'string') {
      assert.throws(ask, { message: expected.startsWith('capability_') ? expected : `${prefix}_${expected}` }, name);
    } else assert.deepEqual({ ...ask(), ...expected }, ask(), name);
  }
}
const [PATH, METHOD, BODY, QUERY] = ['path_not_allowed', 'method_not_allowed', 'body_invalid', 'query_invalid'];

test('skills: five routes, with bodies made anew', () => {
  const S = '/v1/agent-kernel/skills';
  const write = { scope: 'user', name: 'minutes', skillMarkdown: 'x' };
  const file = (path: string) => ({ ...write, files: [{ path, content: '' }] });
  checks(normalizeKernelSkillsRequest, 'kernel_skills', [
    [undefined, S, null, { method: 'GET', path: S }],
    [undefined, S, {}, BODY],
    [undefined, `${S}?x=1`, undefined, PATH],
    [undefined, `${S}/`, undefined, PATH],
    ['POST', S, undefined, METHOD],
    ['DELETE', `${S}/user/My-Skill`, undefined, PATH],
    ['DELETE', `${S}/user/a--b`, undefined, PATH],
    ['DELETE', `${S}/user/%61bc`, undefined, PATH],
    ['DELETE', `${S}/user/minutes`, undefined, { path: `${S}/user/minutes` }],
    ['PUT', `${S}/user/policy`, { enabled: true }, METHOD],
    ['PUT', `${S}/builtin/policy`, { enabled: true }, { body: { enabled: true } }],
    ['PUT', `${S}/minutes/policy`, { enabled: 'true' }, BODY],
    ['PUT', `${S}/minutes/policy`, { enabled: true, note: 'x' }, BODY],
    ['POST', `${S}/builtin/letters/copy-to-project`, { bindingId: 'b' }, { body: { bindingId: 'b' } }],
    ['POST', `${S}/builtin/letters/copy-to-project`, { bindingId: 'b', projectDir: '' }, BODY],
    ['PUT', S, { ...write, bindingId: 'b' }, { body: { ...write, bindingId: 'b' } }],
    ['PUT', S, { ...write, name: 'a'.repeat(65) }, BODY],
    ['PUT', S, { ...write, skillMarkdown: 'a'.repeat(65_537) }, BODY],
    ['PUT', S, file('a..b/c.md'), { body: file('a..b/c.md') }],
    ...['../a', '/a', 'a\\b', 'a/..'].map((path): Case => ['PUT', S, file(path), BODY]),
  ]);
});

test('switches of long tasks, and no others', () => {
  const D = '/v1/agent-kernel/directory';
  checks(normalizeAgentKernelToolPolicyRequest, 'agent_kernel_tool_policy', [
    [undefined, D, undefined, { method: 'GET', path: D }],
    [undefined, `${D}?x=1`, undefined, PATH],
    [undefined, `${D}/`, undefined, PATH],
    [undefined, D, {}, BODY],
    ['POST', 'anything', undefined, METHOD],
    ['PUT', `${D}/tools/web.search`, { enabled: true }, PATH],
    ['PUT', `${D}/tools/Skill.run`, { enabled: true }, PATH],
    ['PUT', `${D}/tools/skill.run`, { enabled: false }, { toolId: 'skill.run', body: { enabled: false } }],
    ['PUT', `${D}/tools/skill.run`, { enabled: 1 }, BODY],
    ['PUT', `${D}/tools/skill.run`, { enabled: true, reason: 'x' }, BODY],
    ['PUT', `${D}/tools/skill.run`, undefined, BODY],
  ]);
});

test('the tools of one conversation', async () => {
  const asked: string[] = [];
  const ask = createKernelToolCatalogBridge(async (_method, path) => {
    asked.push(path);
    return { ok: true, status: 200, data: {} };
  });
  assert.equal((await ask('c:1')).success, true);
  for (const id of ['', 'a b', 'a'.repeat(513), 1]) {
    assert.deepEqual(
      await ask(id),
      { success: false, error: 'kernel_tool_catalog_conversation_invalid' },
      JSON.stringify(id),
    );
  }
  assert.deepEqual(asked, ['/v1/kernel/tool-catalog?conversationId=c%3A1']);
});

test('the catalog of abilities', () => {
  const C = '/v1/capability-catalog';
  const E = `${C}/mcp/endpoints`;
  const one = `${E}/mcp_runtime_${'a'.repeat(32)}`;
  const make = { displayName: 'Notes', uri: 'https://notes.example' };
  const [CREDENTIAL, ENDPOINT, INVALID] = [
    'capability_mcp_credential_invalid',
    'capability_mcp_endpoint_invalid',
    'path_invalid',
  ];
  const key = (headerName: string, value = 'x') => ({ type: 'header', headerName, value });
  const goes = (pathWithQuery: string) => ({ pathWithQuery });
  const tiers = Object.fromEntries(Array.from({ length: 257 }, (_, at) => [`t${at}`, 'read']));
  checks(normalizeCapabilityCatalogRequest, 'capability_catalog', [
    [undefined, ` ${C}/skills `, undefined, goes(`${C}/skills`)],
    [undefined, `//x${C}/skills`, undefined, INVALID],
    [undefined, `${C}\\skills`, undefined, INVALID],
    [undefined, `${C}/skills#top`, undefined, INVALID],
    [undefined, `${C}/skills/../mcp/endpoints`, undefined, goes(E)],
    ['TRACE', C, undefined, METHOD],
    ['POST', `${C}/skills`, undefined, PATH],
    [undefined, `${C}/skills/web%40search`, undefined, goes(`${C}/skills/web%40search`)],
    [undefined, `${C}/skills/a%2Fb`, undefined, INVALID],
    [undefined, `${C}/skills/%zz`, undefined, INVALID],
    [undefined, `${E}/mcp_runtime_${'a'.repeat(31)}`, undefined, PATH],
    ['DELETE', `${C}/file-engines/word`, undefined, PATH],
    [undefined, `${C}/tool-docs/Web`, undefined, PATH],
    ...['limit=0', 'limit=101', 'q=a&q=b', 'featured=yes', 'sort=new'].map(
      (query): Case => [undefined, `${C}/skills?${query}`, undefined, QUERY],
    ),
    [undefined, `${C}/skills?limit=007`, undefined, goes(`${C}/skills?limit=7`)],
    [undefined, `${C}/skills?q=%20hello%20you`, undefined, goes(`${C}/skills?q=hello+you`)],
    [undefined, `${C}/skills?q=`, undefined, goes(`${C}/skills`)],
    ...['', '?from=PDF', '?from=pdf&attachmentId=a'].map(
      (query): Case => [undefined, `${C}/file-convert/capabilities${query}`, undefined, QUERY],
    ),
    [undefined, `${C}/file-convert/capabilities?from=pdf`, undefined, goes(`${C}/file-convert/capabilities?from=pdf`)],
    [undefined, `${E}?x=1`, undefined, QUERY],
    [undefined, `${E}?`, undefined, goes(E)],
    ['PUT', `${one}/credential`, key('X-Key'), { body: key('X-Key'), carriesCredential: true }],
    ['PUT', `${one}/credential`, key('Cookie'), CREDENTIAL],
    ['PUT', `${one}/credential`, key('MCP-Protocol-Version'), CREDENTIAL],
    ['PUT', `${one}/credential`, { type: 'bearer', token: 'a'.repeat(8_193) }, CREDENTIAL],
    ['PUT', `${one}/credential`, { type: 'bearer', token: 'a\nb' }, CREDENTIAL],
    ['PUT', `${one}/credential`, { type: 'bearer', token: 'a', note: 1 }, BODY],
    ['POST', E, make, { carriesCredential: false }],
    ['POST', E, { ...make, credential: { type: 'bearer', token: 'a' } }, { carriesCredential: true }],
    ['POST', E, { ...make, uri: 'http://notes.example' }, ENDPOINT],
    ['POST', E, { ...make, uri: 'https://me@notes.example' }, ENDPOINT],
    ['POST', E, { ...make, uri: ' https://notes.example' }, BODY],
    ['PATCH', one, { toolTiers: tiers }, ENDPOINT],
    ['PATCH', one, { toolTiers: { a: 'admin' } }, ENDPOINT],
    ['PATCH', one, { toolTiers: {} }, { body: { toolTiers: {} } }],
    ['PATCH', one, { exposedTools: ['a', 'a'] }, ENDPOINT],
  ]);
});

test('a credential goes to Core only where nobody can read it on its way', async () => {
  const sent: unknown[] = [];
  const askAt = (coreBaseUrl: string) =>
    createCapabilityCatalogBridge(
      async (...asked) => {
        sent.push(asked);
        return { ok: true, status: 200, data: {} };
      },
      { coreBaseUrl },
    )(`/v1/capability-catalog/mcp/endpoints/mcp_runtime_${'a'.repeat(32)}/credential`, {
      method: 'PUT',
      body: { type: 'bearer', token: 'secret' },
    });
  assert.deepEqual(await askAt('http://core.example'), {
    success: false,
    error: 'capability_mcp_credential_requires_https',
  });
  assert.equal(sent.length, 0);
  assert.equal((await askAt('http://127.0.0.1:8787')).success, true);
  assert.deepEqual(
    [isCredentialSafeCoreBaseUrl('https://core.example'), isCredentialSafeCoreBaseUrl('x')],
    [true, false],
  );
});
