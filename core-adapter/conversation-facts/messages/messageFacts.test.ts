import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  parseAssistantMessageAnyOrigin,
  restoreConversationMessageOrigins,
  withholdConversationMessageOrigins,
} from './assistantRunMessageOrigin.ts';
import {
  readArtifactCardEditedBy,
  readAssistantMessageVeskList,
  readSurfaceSelectionLabel,
  restoreConversationMessageVeskFacts,
  withholdConversationMessageVeskFacts,
} from './assistantRunMessageVesk.ts';

const hex = 'a'.repeat(32);

test('the origin of a message is one of four, or none', () => {
  const vesk = {
    kind: 'vesk',
    veskId: `personal_agent_${hex}`,
    delegationId: `vx_${'a'.repeat(24)}`,
    mode: 'open',
    runId: 'r',
  };
  const good = [
    { kind: 'agent', runId: 'r', sourceUnavailable: true },
    { kind: 'agent', runId: 'r', conversationId: 'c', tool: 'app.chat.send' },
    { kind: 'interjection', clientMessageId: 'u', targetRunId: 'r' },
    { ...vesk, veskName: null },
    { kind: 'vesk_source', sourceId: `vsrc_${hex}`, decisionId: `vadm_${hex}` },
  ];
  for (const origin of good) {
    assert.deepEqual(parseAssistantMessageAnyOrigin(origin), origin, JSON.stringify(origin));
    assert.equal(parseAssistantMessageAnyOrigin({ ...origin, extra: 1 }), null, JSON.stringify(origin));
  }
  for (const bad of [
    { kind: 'agent', runId: 'r' },
    { kind: 'agent', runId: 'r', conversationId: 'c', sourceUnavailable: false },
    { kind: 'agent', runId: 'r', conversationId: 'c', mode: 'shout' },
    { ...vesk, veskName: 'x'.repeat(65) },
    { ...vesk, delegationId: `vx_${hex}` },
    null,
  ]) {
    assert.equal(parseAssistantMessageAnyOrigin(bad), null, JSON.stringify(bad));
  }
});

test('messages get their origins and share cards back', () => {
  const origin = { kind: 'agent', runId: 'r', conversationId: 'c' };
  const artifactShare = { artifactId: 'a', artifactVersionId: 'v', sourceConversationId: 's' };
  const body = {
    messages: [
      { messageId: 'one', role: 'assistant', origin, artifactShare },
      { messageId: 'two', role: 'user', origin: null, artifactShare },
      { messageId: 'three', role: 'assistant', artifactShare: { ...artifactShare, title: 'x'.repeat(121) } },
      { messageId: 'four', role: 'user' },
    ],
  };
  const withheld = withholdConversationMessageOrigins(body);
  assert.equal(withheld.dropped, 3);
  assert.deepEqual(restoreConversationMessageOrigins(withheld.body.messages, withheld), [
    body.messages[0],
    { messageId: 'two', role: 'user' },
    { messageId: 'three', role: 'assistant' },
    { messageId: 'four', role: 'user' },
  ]);
  const plain = { messages: [body.messages[3]] };
  assert.equal(withholdConversationMessageOrigins(plain).body, plain);
});

test('the facts of named agents are carried unread, as long as they are small and plain', () => {
  const entry = (more: object = {}) => ({ delegationId: 'd', conversationId: 'c', ...more });
  const read = (...entries: unknown[]) => readAssistantMessageVeskList(entries, ['delegationId', 'conversationId']);
  const deep = entry({ a: { b: { c: 1 } } });
  assert.deepEqual(read(entry(), deep), [entry(), deep]);
  for (const bad of [
    { delegationId: 'd' },
    entry({ a: { b: { c: { d: 1 } } } }),
    entry({ a: Array(65).fill(0) }),
    entry({ a: Object.fromEntries(Array.from({ length: 33 }, (_, at) => [`k${at}`, 0])) }),
    entry({ a: Number.NaN }),
  ]) {
    assert.equal(read(entry(), bad), null, JSON.stringify(bad));
  }
  assert.equal(read(...Array(33).fill(entry())), null);

  assert.deepEqual(readSurfaceSelectionLabel({ zh: ' 按钮 ', en: 'Button ', x: 1 }), { zh: '按钮', en: 'Button' });
  assert.equal(readSurfaceSelectionLabel({ zh: '按钮', en: 'Button\n' }), null);
  const editor = { kind: 'vesk', veskDeleted: false };
  assert.deepEqual(readArtifactCardEditedBy(editor), { ...editor, veskId: null, veskName: null });
  for (const change of [{ kind: 'user' }, { veskDeleted: undefined }, { more: 1 }, { veskName: ' ' }]) {
    assert.equal(readArtifactCardEditedBy({ ...editor, ...change }), null, JSON.stringify(change));
  }
});

test('messages get the facts of named agents back, each on its own side of the talk', () => {
  const delegations = [{ delegationId: 'd', conversationId: 'c' }];
  const references = [{ kind: 'file', id: 1 }];
  const body = {
    messages: [
      { messageId: 'a', role: 'assistant', delegations, artifactResults: [], references },
      { messageId: 'u', role: 'user', references, delegations },
      { role: 'user', references },
      { messageId: 'v', role: 'user', references: [{ kind: 'File' }] },
    ],
  };
  const withheld = withholdConversationMessageVeskFacts(body);
  assert.equal(withheld.dropped, 4);
  const parsed = withheld.body.messages as { messageId: string }[];
  assert.deepEqual(restoreConversationMessageVeskFacts(parsed, withheld), [
    { messageId: 'a', role: 'assistant', delegations },
    { messageId: 'u', role: 'user', references },
    { role: 'user' },
    { messageId: 'v', role: 'user' },
  ]);
});
