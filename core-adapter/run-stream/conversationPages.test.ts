import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { JsonRecord } from '../../shared/reading/read.ts';
import { pageOf, snapshotOf } from '../artifacts/testing/snapshots.ts';
import { reduceAssistantRunState } from './assistantRunReducer.ts';
import { presentAssistantRunMessage } from './presentMessage.ts';
import { type AssistantRunState, createAssistantRunState } from './state/runState.ts';
import { decision, event, runAfter } from './testing/recordedRun.ts';

const createdAt = '2026-01-01T00:00:00Z';
const empty = createAssistantRunState('c');

/** Each run has two messages, its question first. */
const runOf = (at: number): JsonRecord => ({
  runId: `r${at}`,
  conversationId: 'c',
  clientMessageId: `u${at}`,
  assistantMessageId: `m${at}`,
  status: 'succeeded',
  createdAt,
  updatedAt: createdAt,
  lastSeq: 6,
});
const messageAt = (conversationSeq: number): JsonRecord => {
  const at = conversationSeq >> 1;
  const isReply = conversationSeq % 2 === 1;
  return {
    messageId: `${isReply ? 'm' : 'u'}${at}`,
    conversationSeq,
    role: isReply ? 'assistant' : 'user',
    content: `Text ${conversationSeq}`,
    createdAt,
    runId: `r${at}`,
  };
};
/** The messages from one place up to, and without, another. */
function page(from: number, to: number, change: JsonRecord = {}): JsonRecord {
  const places = Array.from({ length: to - from }, (_, at) => from + at);
  const runs = [...new Set(places.map(seq => seq >> 1))].map(runOf);
  return {
    ok: true,
    conversationId: 'c',
    messages: places.map(messageAt),
    runs,
    routeDecisions: runs.map(({ runId }) => ({ runId, ...decision })),
    hasMoreMessages: from > 2,
    beforeConversationSeq: from > 2 ? from : null,
    limit: 50,
    ...change,
  };
}
const hydrated = (state: AssistantRunState, body: JsonRecord) =>
  reduceAssistantRunState(state, {
    type: 'hydrateResponse',
    body: {
      autoTitle: { value: 'Talk' },
      artifactPage: { ...pageOf([]), conversationId: 'c' },
      referencedArtifacts: [],
      ...body,
    },
  });
const older = (state: AssistantRunState, body: JsonRecord) =>
  reduceAssistantRunState(state, { type: 'historyResponse', body });
const seqs = ({ messages }: AssistantRunState) => messages.map(({ conversationSeq }) => conversationSeq);
const from = (first: number, last: number) => Array.from({ length: last - first }, (_, at) => first + at);

test('a conversation is opened with its newest messages, and grows at its beginning', () => {
  const first = hydrated(empty, page(20, 30));
  assert.deepEqual(seqs(first), from(20, 30));
  assert.deepEqual([first.historyCursor.beforeConversationSeq, first.autoTitle?.value], [20, 'Talk']);
  assert.deepEqual([first.runs.size, first.pendingRunIds], [5, []]);
  assert.equal(first.routeDecisionsByRunId.get('r10')?.route, 'chat_answer');
  assert.equal(hydrated(first, page(20, 30)), first);

  const more = older(first, page(10, 20));
  assert.deepEqual([seqs(more), more.historyCursor.beforeConversationSeq], [from(10, 30), 10]);
  const all = older(more, page(2, 10));
  assert.deepEqual(
    [seqs(all).length, all.historyCursor],
    [28, { beforeConversationSeq: null, hasMoreMessages: false }],
  );
  // Two readings of one page overlap, and the conversation is opened again.
  assert.equal(older(all, page(10, 20)), all);
  assert.equal(hydrated(all, page(20, 30)), all);

  // So much was said elsewhere that a page in between is missing.
  const later = hydrated(more, page(60, 70));
  assert.equal(later.historyCursor.beforeConversationSeq, 60);
});

test('a page that breaks its rules is refused whole', () => {
  const refused = (body: JsonRecord) =>
    assert.throws(() => hydrated(empty, body), { name: 'AssistantRunStateConflictError' }, JSON.stringify(body));
  refused(page(20, 30, { conversationId: 'other' }));
  refused(page(20, 30, { limit: 9 }));
  refused(page(20, 30, { beforeConversationSeq: null }));
  refused(page(20, 30, { beforeConversationSeq: 21 }));
  refused(page(20, 22, { messages: [messageAt(21), messageAt(20)] }));
  refused(page(20, 22, { runs: [] }));
  refused(page(20, 22, { messages: [{ ...messageAt(20), messageId: 'x' }] }));
  assert.throws(() => hydrated(empty, page(20, 22, { messages: [{ ...messageAt(20), content: 7 }] })), {
    name: 'ShapeError',
  });

  // An older Core sent history without its runs.
  assert.deepEqual(seqs(older(empty, page(20, 22, { runs: undefined, routeDecisions: undefined }))), [20, 21]);
});

test('what a newer Core adds to a page comes back to its place', () => {
  const artifactShare = { artifactId: 'a', artifactVersionId: 'v', sourceConversationId: 's' };
  const origin = { kind: 'interjection', clientMessageId: 'x', targetRunId: 'r10' };
  const provenance = { v: 1, segments: [{ kind: 'model', range: [0, 4] }] };
  const uiComponentStates = [
    {
      type: 'ui_component_state',
      runId: 'r10',
      componentId: 'x',
      revision: 0,
      state: null,
      byteLength: 0,
      updatedAt: null,
    },
  ];
  const state = hydrated(
    empty,
    page(20, 22, {
      weather: 'fine',
      messages: [
        { ...messageAt(20), metadata: { mood: 1 } },
        { ...messageAt(21), provenance, veskBrief: { briefId: 'b', targetConversationId: 'c' } },
        { ...messageAt(22), messageId: 'x', origin },
        { ...messageAt(23), messageId: 'y', runId: 'r10', artifactShare },
      ],
      runs: [{ ...runOf(10), status: 'executing', lastSeq: 4, attemptOf: 'r9', uiComponentStates, mood: 1 }],
      routeDecisions: [
        { runId: 'r10', ...decision, decisionId: 'r10:route', route: 'kernel', operation: 'kernel.run' },
      ],
    }),
  );
  const [question, reply, interjection, shared] = state.messages;
  assert.equal('metadata' in question!, false);
  assert.deepEqual(Object.keys(reply!).slice(-2), ['contentProvenance', 'veskBrief']);
  assert.deepEqual([interjection?.origin, shared?.artifactShare], [origin, artifactShare]);
  assert.deepEqual([state.runs.get('r10')?.attemptOf, state.pendingRunIds], ['r9', ['r10']]);
  assert.equal(state.routeDecisionsByRunId.get('r10')?.route, 'kernel');
  assert.equal(state.uiComponentStatesByRunId?.get('r10')?.length, 1);
});

/** Two of four show a version of one result. */
function messagesWithResults() {
  const card = (artifactVersionId: string) => ({ artifactCard: { artifactId: 'a1', artifactVersionId } });
  return [messageAt(20), { ...messageAt(21), ...card('v2') }, messageAt(22), { ...messageAt(23), ...card('v3') }];
}

test('what is new about a run, a decision, a title or a result hides none of the messages', () => {
  const version = (id: string, change: object = {}) => ({
    ...snapshotOf(id, { version: { conversationId: 'c' } }),
    ...change,
  });
  const messages = messagesWithResults();
  const state = hydrated(
    empty,
    page(20, 24, {
      messages,
      runs: [{ ...runOf(10), status: 'resting', waitingUser: { new: true } }, runOf(11)],
      routeDecisions: [
        { runId: 'r10', ...decision, route: 'hologram_create' },
        { runId: 'r11', ...decision },
      ],
      autoTitle: 'Talk',
      artifactPage: { ...pageOf([version('v2', { files: 7 }), version('v3')]), conversationId: 'c' },
    }),
  );
  assert.deepEqual(seqs(state), from(20, 24));
  assert.deepEqual([[...state.runs.keys()], [...state.routeDecisionsByRunId.keys()]], [['r11'], ['r11']]);
  const titles = state.messages.map(one => presentAssistantRunMessage(state, one).assistantArtifact?.title);
  assert.deepEqual([state.autoTitle, titles], [null, [undefined, undefined, undefined, 'Report']]);
});

test('a reply that arrived live is not lost to a page that was written before it', () => {
  const live = {
    ...runAfter([event(1, 'run_created')]),
    runId: 'r10',
    clientMessageId: 'u10',
    assistantMessageId: 'm10',
  };
  const body = { ok: true, run: live, events: [] };
  const created = reduceAssistantRunState(empty, { type: 'runResponse', source: 'create', body });
  const done = { ...event(2, 'assistant_content_done', { content: 'Whole' }), runId: 'r10', messageId: 'm10' };
  const answered = reduceAssistantRunState(created, { type: 'streamFrame', frame: { kind: 'event', event: done } });
  const before = { ...runOf(10), status: 'executing', lastSeq: 1 };

  const question = hydrated(answered, page(20, 21, { runs: [before] }));
  assert.deepEqual(
    question.messages.map(({ content }) => content),
    ['Text 20', 'Whole'],
  );
  const half = page(20, 22, { runs: [before], messages: [messageAt(20), { ...messageAt(21), content: 'Wh' }] });
  assert.equal(hydrated(answered, half).messages.at(-1)?.content, 'Whole');
  assert.equal(hydrated(answered, page(20, 22)).messages.at(-1)?.content, 'Text 21');
});

test('a page brings the versions that its cards name', () => {
  const version = (id: string) => snapshotOf(id, { version: { conversationId: 'c' } });
  const messages = messagesWithResults();
  const artifactPage = { ...pageOf([version('v2')]), conversationId: 'c' };
  const sent = page(20, 24, { messages, artifactPage, referencedArtifacts: [version('v3')] });
  const state = hydrated(empty, sent);
  const titles = ({ messages: all, ...rest }: AssistantRunState) =>
    all.map(one => presentAssistantRunMessage({ messages: all, ...rest }, one).assistantArtifact?.title);
  assert.deepEqual(titles(state), [undefined, 'Report', undefined, 'Report']);
  assert.equal(hydrated(state, structuredClone(sent)), state);
  const unknown = { name: 'AssistantRunStateConflictError', message: /precedes its committed version/ };
  assert.throws(() => hydrated(empty, { ...sent, referencedArtifacts: [] }), unknown);

  // An old card that nobody can read hides neither its message nor the others.
  const referencedArtifacts = [{ ...version('v2'), files: 7 }, version('v3')];
  const old = older(empty, { ...page(20, 24, { messages, referencedArtifacts }) });
  assert.deepEqual(titles(old), [undefined, undefined, undefined, 'Report']);
});
