import assert from 'node:assert/strict';
import { test } from 'node:test';
import { authScopeKey } from './authScopeKey.ts';
import {
  applyChatSessionProjection,
  beginChatSessionProjectionRequest,
  clearChatSessionProjection,
  emptyChatSessionProjection,
  windowStableChatMessages,
} from './messageStability.ts';
import { adaptLegacyChatMessageProjection } from './messageStabilityMigration.ts';

const page = (...seqs: number[]) => seqs.map(conversationSeq => ({ conversationSeq }));
const seqs = (messages: readonly object[] | null) => messages?.map(message => Object(message).conversationSeq);

test('every part of the newest answer is merged, and no other answer', () => {
  const old = beginChatSessionProjectionRequest(emptyChatSessionProjection, 'a');
  const { state, request } = beginChatSessionProjectionRequest(old.state, 'a');
  assert.deepEqual(applyChatSessionProjection(state, 'a', old.request, page(1)), {
    state,
    applied: false,
    targetMessages: [],
    activeMessages: [],
  });
  const empty = applyChatSessionProjection(state, 'b', request, []);
  assert.equal(empty.state, state);
  assert.deepEqual([empty.applied, empty.activeMessages], [true, null]);

  const first = applyChatSessionProjection(state, 'a', request, page(3, 4));
  const second = applyChatSessionProjection(first.state, 'b', request, page(1, 2));
  assert.deepEqual(seqs(first.activeMessages), [3, 4]);
  assert.deepEqual(seqs(second.targetMessages), [1, 2, 3, 4]);
  assert.equal(second.activeMessages, null);
  assert.deepEqual(emptyChatSessionProjection.factsBySession.size + state.factsBySession.size, 0);

  const cleared = clearChatSessionProjection(second.state, 'a');
  const late = applyChatSessionProjection(cleared, 'a', request, page(9));
  assert.deepEqual([late.state, late.applied, late.activeMessages], [cleared, false, []]);
  const next = beginChatSessionProjectionRequest(cleared, 'a');
  assert.deepEqual(next.request, { sessionId: 'a', generation: 4, clearEpoch: 1 });
  assert.equal(applyChatSessionProjection(next.state, 'a', next.request, page(9)).applied, true);
});

test('a long list shows its end', () => {
  const shown = (count: number) => {
    const { visible, hiddenCount, startIndex } = windowStableChatMessages(['a', 'b', 'c'], count);
    assert.equal(hiddenCount, startIndex);
    return [visible.join(''), startIndex];
  };
  assert.deepEqual(shown(2.7), ['bc', 1]);
  assert.deepEqual(shown(7), ['abc', 0]);
  for (const none of [0, -1, Number.NaN, Number.POSITIVE_INFINITY])
    assert.deepEqual(shown(none), ['', 3], JSON.stringify(none));
});

test('older names of fields give way to those of today', () => {
  const message = { message_id: 'm', messageId: null, run_id: 'old', runId: 'new', created_at: 7 };
  assert.deepEqual(adaptLegacyChatMessageProjection(message), {
    ...message,
    messageId: 'm',
    conversationSeq: undefined,
    clientMessageId: undefined,
    createdAt: 7,
  });
});

test('a key stands for a user in a product context', () => {
  const productContext = {
    contextId: `context_${'a'.repeat(32)}`,
    product: 'veskbrell',
    productForm: 'veskbrell_desktop_shell',
    sessionGeneration: 1,
    organizationId: 'o',
    policyVersion: 3,
  };
  const signedIn = { user: { id: 'u' }, productContext };
  const key = authScopeKey(signedIn);
  assert.deepEqual(JSON.parse(key ?? ''), [
    ...['u', JSON.stringify([productContext.contextId, 1, 'o', null]), 'o', null, null],
    ...['veskbrell', 'veskbrell_desktop_shell', 3],
  ]);
  assert.equal(authScopeKey({ ...signedIn, productContextFacts: { capabilities: [] } }), key);
  assert.notEqual(authScopeKey({ ...signedIn, user: { id: 'v' } }), key);
  const unknown: unknown[] = [
    null,
    { productContext },
    { ...signedIn, user: { id: '' } },
    { ...signedIn, productContext: null },
    { ...signedIn, productContext: { ...productContext, product: 'other' } },
  ];
  for (const state of unknown) assert.equal(authScopeKey(state), null, JSON.stringify(state));
});
