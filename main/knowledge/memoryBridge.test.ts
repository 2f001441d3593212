import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isCoreKnowledgeMemoryPath, isKnowledgeFoundationPath } from '../../core-contracts/knowledge/routes.ts';
import { TestClock } from '../../shared/testClock.ts';
import type { WindowChannel } from '../../window-contract/channels.ts';
import { askAsPage } from '../shared/window/testing/askAsPage.ts';
import { openKnowledge } from './openKnowledge.ts';

const uuid = (at: number) => `00000000-0000-4000-8000-${String(at).padStart(12, '0')}`;
const hex = '0123456789abcdef0123456789abcdef';
type Answer = { ok: boolean; status: number; data: unknown; retryAfterMs?: number };

function setUp(answer: Answer = { ok: true, status: 200, data: { ok: true, said: 1 } }) {
  const sent: unknown[][] = [];
  const state = { answer, owner: 'mia' as string | null, enabled: true };
  const clock = new TestClock();
  const options = {
    clock,
    capabilityScope: () => state.owner,
    personalAgentCapability: () => ({ enabled: state.enabled, reason: 'plan' }),
    async request(...of: unknown[]) {
      sent.push(of);
      return state.answer;
    },
  };
  const { handlers } = openKnowledge({
    ...options,
    fetchJson: assert.fail,
    userToken: () => '',
    baseUrl: '',
    scopes: { register: () => false },
  });
  const ask = askAsPage(handlers);
  /** The methods of an area, as the page has them. */
  function face<Area extends 'assistantMemory' | 'personalAssistant' | 'knowledgeBase'>(area: Area) {
    const channels = Object.keys(handlers).filter(channel => channel.startsWith(`${area}:`)) as WindowChannel[];
    const methods = channels.map(channel => [
      channel.slice(area.length + 1),
      (...sent: unknown[]) => ask(channel, ...sent),
    ]);
    return Object.fromEntries(methods) as Record<
      WindowChannel extends infer C ? (C extends `${Area}:${infer Name}` ? Name : never) : never,
      (...sent: unknown[]) => Promise<object>
    >;
  }
  return {
    assistantMemory: face('assistantMemory'),
    personalAssistant: face('personalAssistant'),
    knowledgeBase: face('knowledgeBase'),
    foundation: (...asked: unknown[]) => ask('knowledgeFoundation:call', ...asked),
    sent,
    state,
    clock,
  };
}

test('what a page asks becomes one request, and only what Core may be asked', async () => {
  const { assistantMemory, personalAssistant, knowledgeBase, foundation, sent } = setUp();
  const veskId = `personal_agent_${hex}`;
  await assistantMemory.list({ status: 'active,rejected', q: 'a b', limit: '5' }, { veskId });
  await assistantMemory.create({ content: ' Tea ', scope: 'project', projectId: 'p1', conversationId: 'c1' });
  await assistantMemory.setSettings({ recallEnabled: false });
  await personalAssistant.editMemory(uuid(1), { expectedRevision: 2, content: 'Tea' }, { veskId: 'nobody' });
  await knowledgeBase.read({ maxTokens: '300', filePath: 'a b.md' });
  await foundation('graph.neighborhood', { focus: 'conversation:c1', depth: '3' }, { veskId });
  await foundation('wiki.diff', { pageId: `knowledge_source_${hex}` }, undefined);
  const named = { 'X-Vesk-Id': veskId };
  assert.deepEqual(sent, [
    ['GET', '/v1/memory?status=active%2Crejected&q=a+b&limit=5', undefined, named],
    ['POST', '/v1/memory', { content: ' Tea ', kind: 'fact', scope: 'project', projectId: 'p1' }],
    ['PUT', '/v1/memory/settings', { recallEnabled: false }],
    ['PATCH', `/v1/personal-agent/memories/${uuid(1)}`, { expectedRevision: 2, content: 'Tea' }],
    ['GET', '/v1/knowledge/read?filePath=a+b.md&maxTokens=300', undefined],
    ['GET', '/v1/knowledge-graph/neighborhood?focus=conversation%3Ac1&depth=3&limit=200', undefined, named],
    ['GET', `/v1/wiki/pages/knowledge_source_${hex}/diff`, undefined],
  ]);
  for (const [, path] of sent)
    assert.ok(isCoreKnowledgeMemoryPath(path) || isKnowledgeFoundationPath(path), String(path));
});

test('a bad input is named and never sent', async () => {
  const { assistantMemory: memory, personalAssistant: agent, knowledgeBase: base, foundation, sent } = setUp();
  const full = 'A'.repeat((8 * 1024 * 1024 * 4) / 3 + 4);
  const cases: [Promise<object>, string, number?][] = [
    [memory.list({ status: ['active'] }), 'Memory status filter is invalid.'],
    [memory.list({ status: 'active,new' }), 'Memory status filter is invalid.'],
    [memory.list({ limit: 201 }), 'Limit is invalid.'],
    [memory.list({ limit: [5] }), 'Limit is invalid.'],
    [memory.create({ content: 'x', colour: 1 }), 'Memory is invalid.'],
    [memory.create({ content: ' ' }), 'Memory content is invalid.'],
    [memory.create({ content: 'x', scope: 'project' }), 'Project id is invalid.'],
    [memory.decide({ decision: 'confirm', ids: [] }), 'Provide 1-50 distinct memory ids.'],
    [memory.decide({ decision: 'confirm', ids: [uuid(1), uuid(1)] }), 'Provide 1-50 distinct memory ids.'],
    [
      memory.decide({ decision: 'reject', ids: Array.from({ length: 51 }, (_, at) => uuid(at)) }),
      'Provide 1-50 distinct memory ids.',
    ],
    [memory.setSettings({}), 'Memory settings are invalid.'],
    [agent.updateProfile({ expectedRevision: 1 }), 'Profile update is invalid.'],
    [agent.updateProfile({ expectedRevision: 1, name: 'n'.repeat(81) }), 'Agent name is invalid.'],
    [agent.editMemory('..', { expectedRevision: 1, content: 'x' }), 'Memory id is invalid.'],
    [base.addText({ content: '' }), 'Knowledge source must be between 1 byte and 2 MiB of text.', 413],
    [
      base.addText({ content: `${'é'.repeat(1024 * 1024)}x` }),
      'Knowledge source must be between 1 byte and 2 MiB of text.',
      413,
    ],
    [
      base.addFile({ fileName: 'a', contentBase64: full.slice(0, full.length - (full.length % 4)) }),
      'Files above 8 MiB go through the attachment upload.',
      413,
    ],
    [base.addUrl({ url: 'file:///etc/passwd' }), 'URL is invalid.'],
    [base.graph({ focus: 'note:' }), 'Focus is invalid.'],
    [base.read({ maxTokens: 199 }), 'Max tokens is invalid.'],
  ];
  for (const [answer, error, status = 400] of cases) {
    const { code: _, ...given } = (await answer) as { code: string };
    assert.deepEqual(given, { success: false, error, status });
  }
  const focus = { focus: `node:kg_node_${hex.slice(1)}` };
  const refused = { ok: false, status: 400, code: 'knowledge_request_invalid', message: 'Graph focus is invalid.' };
  assert.deepEqual(await foundation('graph.neighborhood', focus, undefined), refused);
  assert.deepEqual(sent, []);
});

test('a change whose answer does not read may have been done', async () => {
  const { personalAssistant } = setUp({ ok: true, status: 200, data: { ok: true } });
  assert.deepEqual(await personalAssistant.updateProfile({ expectedRevision: 1, name: 'Ada' }), {
    success: false,
    error: 'personal_assistant_contract_invalid',
    unclear: true,
  });
});

test('a route that is away is left alone until the person opens its page, and a switched-off agent is never asked', async () => {
  const { personalAssistant, sent, state } = setUp({ ok: false, status: 503, data: { detail: 'Later' } });
  const refused = { success: false, error: 'Later', status: 503 };
  assert.deepEqual(await personalAssistant.tasks(), refused);
  assert.deepEqual(await personalAssistant.tasks(), { ...refused, retryAfterMs: 60_000, deferred: true });
  await personalAssistant.tasks({ fresh: true });
  assert.equal(sent.length, 2);
  state.owner = 'ada';
  await personalAssistant.tasks();
  assert.equal(sent.length, 3);
  state.enabled = false;
  const off = (await personalAssistant.memories()) as { code?: string; disabled?: boolean; reason?: string };
  assert.deepEqual([off.code, off.disabled, off.reason], ['personal_agent_disabled', true, 'plan']);
  assert.equal(sent.length, 3);
});

test('an answer that comes after the account has changed is dropped', async () => {
  const { assistantMemory, foundation, state } = setUp();
  const asked = [assistantMemory.list(), foundation('overview', {}, undefined)];
  state.owner = 'ada';
  for (const answer of await Promise.all(asked)) assert.doesNotMatch(JSON.stringify(answer), /said/);
});
