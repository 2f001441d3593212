import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { JsonRecord } from '../../shared/reading/read.ts';
import { type AssistantRunAction, reduceAssistantRunState } from './assistantRunReducer.ts';
import { parseDurableEvent } from './state/assistantRunEventReader.ts';
import { type AssistantRunState, createAssistantRunState } from './state/runState.ts';
import { CREATED, decision, event, RECORDED, REPLY, runAfter, step } from './testing/recordedRun.ts';

const events = RECORDED.filter(frame => frame.eventId).map(parseDurableEvent);
const empty = createAssistantRunState('c');
const reduce = (state: AssistantRunState, ...actions: AssistantRunAction[]) =>
  actions.reduce(reduceAssistantRunState, state);
const ofStream = (...told: object[]) =>
  told.map(one => ({ type: 'streamFrame', frame: { kind: 'event', event: one } }) as AssistantRunAction);
const answer = (source: 'create' | 'cancel' | 'get', body: unknown): AssistantRunAction => ({
  type: 'runResponse',
  source,
  body,
});
const conflict = { name: 'AssistantRunStateConflictError' };
const created = reduce(empty, answer('create', CREATED));
const whole = reduce(created, ...ofStream(...events));

test('events lead to one state, whatever the order and however often they come', () => {
  assert.deepEqual(
    whole.messages.map(({ messageId, role, content }) => [messageId, role, content]),
    [['m', 'assistant', REPLY]],
  );
  const run = whole.runs.get('r')!;
  assert.deepEqual(
    [run.status, run.terminalEventType, run.pending, run.reconnectAfterSeq],
    ['succeeded', 'run_succeeded', false, 8],
  );
  assert.deepEqual([whole.pendingRunIds, created.pendingRunIds], [[], ['r']]);
  assert.equal(whole.routeDecisionsByRunId.get('r')?.route, 'chat_answer');
  assert.deepEqual(
    whole.progressStepsByRunId
      .get('r')
      ?.toArray()
      .map(({ seq }) => seq),
    [2, 4],
  );
  for (let at = 0; at < events.length; at++) {
    assert.equal(reduce(whole, ...ofStream(events[at]!)), whole);
    const shuffled = [...events.slice(at), ...events.slice(0, at).reverse()];
    assert.deepEqual(reduce(created, ...ofStream(...shuffled)), whole, `from event ${at + 1}`);
  }

  const gap = reduce(created, ...ofStream(events[1]!, events[3]!)).runs.get('r')!;
  assert.deepEqual([gap.reconnectAfterSeq, gap.replayNeededAfterSeq], [2, 2]);
});

test('an event that contradicts what is held changes nothing', () => {
  for (const bad of [
    { ...events[3], conversationId: 'other' },
    { ...events[3], eventId: 'other' },
    { ...events[3], seq: 9 },
    event(9, 'run_failed'),
    event(9, 'assistant_content_done', { content: 'x' }),
  ].map((one, at) => (at === 4 ? { ...one, messageId: 'other' } : one))) {
    assert.throws(() => reduce(whole, ...ofStream(bad)), conflict, JSON.stringify(bad));
  }
  // Facts may follow the end, and move nothing.
  const late = reduce(whole, ...ofStream(step(9, 'provider.chat_answer.started'), event(10, 'run_succeeded')));
  assert.deepEqual(
    [late.runs.get('r')?.events.length, late.runs.get('r')?.terminalEventAt, late.runs.get('r')?.status],
    [10, whole.runs.get('r')?.terminalEventAt, 'succeeded'],
  );
});

test('a run that was resumed answers again, and its newest answer holds', () => {
  const again = [
    event(9, 'assistant_content_done', { content: 'Better.' }),
    event(10, 'route_decision', { ...decision, route: 'web_search', operation: 'web.search' }),
  ];
  const resumed = reduce(created, ...ofStream(...again, ...events));
  assert.deepEqual(
    [resumed.messages[0]?.content, resumed.routeDecisionsByRunId.get('r')?.route],
    ['Better.', 'web_search'],
  );
});

test('a snapshot that is older only fills what was not known', () => {
  const get = (frames: number, change: object = {}) =>
    answer('get', { ok: true, run: { ...runAfter(RECORDED.slice(0, frames)), ...change } });
  const running = reduce(created, ...ofStream(...events.slice(0, 4)));
  assert.equal(reduce(running, get(2)).runs.get('r')?.status, 'executing');
  const known = reduce(running, get(4));
  assert.equal(reduce(known, get(4)), known);
  assert.equal(reduce(whole, get(4)).runs.get('r')?.status, 'succeeded');

  for (const change of [{ conversationId: 'x' }, { assistantMessageId: 'x' }, { clientMessageId: 'x' }]) {
    assert.throws(() => reduce(running, get(4, change)), conflict, JSON.stringify(change));
  }
  assert.throws(() => reduce(whole, get(RECORDED.length, { status: 'failed' })), conflict);

  // It knows of more than is here, so that has to be read.
  const ahead = reduce(running, get(RECORDED.length));
  assert.deepEqual([ahead.runs.get('r')?.pending, ahead.runs.get('r')?.replayNeededAfterSeq], [false, 4]);
});

const since = '2026-01-01T00:00:05.000Z';
const wait = { reason: 'clarification', since, stepKey: 's' };
const waitingStep = (seq: number, cleared = false) =>
  step(seq, cleared ? 'run.waiting_user.cleared' : 'run.waiting_user', {
    phase: 'agent',
    status: cleared ? 'completed' : 'running',
    ...wait,
    ...(cleared && { resolution: 'answered' }),
  });

test('whether a run waits is what the newest fact says, and a snapshot has the last word', () => {
  const waits = (state: AssistantRunState) =>
    state.waitingUserByRunId?.get('r')?.reason ?? state.waitingUserByRunId?.get('r');
  const running = reduce(created, ...ofStream(...events.slice(0, 4)));
  const asked = reduce(running, ...ofStream(waitingStep(5)));
  assert.equal(waits(asked), 'clarification');
  assert.equal(waits(reduce(asked, ...ofStream(waitingStep(7, true), waitingStep(6)))), null);

  const run = { ...runAfter(RECORDED.slice(0, 4)), lastSeq: 5 };
  const get = (more: object) => answer('get', { ok: true, run: { ...run, ...more } });
  assert.equal(waits(reduce(asked, get({}))), null);
  assert.equal(waits(reduce(asked, get({ waitingUser: 'soon' }))), 'clarification');
  assert.equal(waits(reduce(running, get({}))), undefined);
  const told = reduce(running, get({ waitingUser: wait }));
  assert.equal(reduce(told, get({ waitingUser: { ...wait } })), told);

  const body = { ok: true, run: { ...run, waitingUser: wait }, events: [...events.slice(0, 4), waitingStep(5, true)] };
  assert.equal(waits(reduce(empty, answer('create', body))), 'clarification');
  const ended = reduce(asked, ...ofStream(event(6, 'run_cancelled')));
  assert.equal(ended.waitingUserByRunId?.size, 0);
  assert.equal(waits(reduce(ended, get({ waitingUser: wait }))), undefined);
});

test('what a newer Core tells beside a run is kept, each thing by its own rule', () => {
  const get = (more: JsonRecord) => answer('get', { ok: true, run: { ...runAfter(RECORDED.slice(0, 4)), ...more } });
  const modelPolicy = { source: 'user', mode: 'fixed', modelId: 'p/m', later: 1 };
  const provenance = [{ eventId: 'e', provenance: { kind: 'model' } }];
  const deviceSummaryAfterStop = { text: 'Half done.', state: 'stopped', terminalCode: null, reportedAt: since };
  const activity = { lastContactAt: since };
  const facts = {
    provenance,
    deviceSummaryAfterStop,
    activity,
    documentCoverage: ['odd'],
    modelPolicy,
    supersededByRunId: 'r2',
  };
  const state = reduce(created, get(facts));
  assert.equal(state.provenanceByRunId?.get('r')?.length, 1);
  assert.deepEqual(state.deviceSummaryAfterStopByRunId?.get('r'), deviceSummaryAfterStop);
  assert.equal(state.activityByRunId?.get('r')?.lastContactAt, since);
  assert.deepEqual(state.documentCoverageByRunId?.get('r'), []);
  assert.equal(state.runs.get('r')?.supersededByRunId, 'r2');
  assert.equal(reduce(state, get(structuredClone(facts))), state);
  const next = reduce(state, get({ activity: null, modelPolicy: { ...modelPolicy, modelId: 'p/n' } }));
  assert.equal(next.provenanceByRunId, state.provenanceByRunId);
  assert.deepEqual(next.modelPolicyByRunId?.get('r'), modelPolicy);
});

test('a page of events names what Core left out of it', () => {
  const page = (change: object = {}) => ({
    type: 'eventsPage' as const,
    body: { ok: true, run: runAfter(RECORDED), events: events.filter(({ seq }) => seq !== 5), ...change },
  });
  const skippedEvents = [{ seq: 5, reason: 'event_contract_mismatch' }];
  const state = reduce(created, page({ skippedEvents }));
  assert.deepEqual([state.runs.get('r')?.reconnectAfterSeq, state.messages[0]?.content], [8, REPLY]);
  assert.equal(reduce(state, page({ skippedEvents })), state);
  assert.throws(() => reduce(created, page()), conflict);
  assert.throws(() => reduce(created, page({ skippedEvents: [] })), conflict);
  assert.throws(() => reduce(created, page({ events: [{ ...events[0], runId: 'x' }] })), /another run/);
});
