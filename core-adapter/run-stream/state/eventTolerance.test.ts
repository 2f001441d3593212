import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  AssistantRunCreateResponseV1,
  AssistantRunGetResponseV1,
} from '../../../core-contracts/assistant-run/answers.ts';
import { GrowingList } from '../../../shared/growingList.ts';
import { parse, ShapeError } from '../../../shared/reading/pinned.ts';
import { exact } from '../../../shared/reading/read.ts';
import { bool } from '../../../shared/reading/values.ts';
import {
  type AssistantRunDiagnostic,
  installAssistantRunDiagnosticsSink,
} from '../../fact-forms/assistantRunDiagnostics.ts';
import { AssistantRunStateConflictError } from '../../fact-forms/assistantRunErrors.ts';
import { parseDurableEvent } from './assistantRunEventReader.ts';
import { validateEventPage } from './assistantRunReplay.ts';
import { parseEventsWithHeartbeatCompat } from './eventsAnswer.ts';
import {
  advanceOverSkippedSeq,
  containsHeartbeat,
  contractParseFailureMessage,
  envelopeSchema,
  pinnedCanonicalEvent,
  tolerateAssistantRunReplayConflict,
  withholdSkippedEvents,
} from './eventTolerance.ts';
import { type AssistantRunRecord, type AssistantRunState, createAssistantRunState, emptyRun } from './runState.ts';

let last = 0;
const event = (type: string, payload: Record<string, unknown>, more: object = {}) => ({
  eventId: `e${++last}`,
  seq: last,
  conversationId: 'c',
  runId: 'r',
  messageId: 'm',
  type,
  createdAt: '2026-01-01T00:00:00Z',
  payload,
  ...more,
});
const step = (stepId: string, payload: Record<string, unknown> = {}) =>
  event('run_progress_step', { stepId, phase: 'provider', status: 'started', ...payload });
const decision = (more: object = {}) =>
  event('route_decision', {
    decisionId: 'r:route',
    route: 'chat_answer',
    operation: 'chat.answer',
    opensPreview: false,
    requiresSurface: false,
    artifactKind: null,
    model: 'm',
    ...more,
  });
const provider = (stepId: string, publicDetail: string) =>
  step(stepId, {
    publicTitle: 'Started',
    publicDetail,
    safeCode: 'started',
    modelProfileId: 'p',
    provider: 'v',
    order: 0,
    eventSeq: 0,
  });

/** What a piece of work reports, as long as nobody reported it before. */
function reported(work: () => void): AssistantRunDiagnostic[] {
  const heard: AssistantRunDiagnostic[] = [];
  const remove = installAssistantRunDiagnosticsSink(diagnostic => heard.push(diagnostic));
  try {
    work();
  } finally {
    remove();
  }
  return heard;
}

test('a fact that nobody reads keeps its place and is told once', () => {
  const unknown = step('galaxy.explored', { localizedTitle: { zh: '探索', en: 'Exploring' }, secret: 'words' });
  const heard = reported(() => {
    const kept = parseDurableEvent(unknown);
    assert.deepEqual(kept, {
      ...unknown,
      type: 'brell_ignored_event',
      payload: {
        originalType: 'run_progress_step',
        stepId: 'galaxy.explored',
        reason: 'unknown_progress_step',
        display: { zh: '执行中 · 探索', en: 'Working · Exploring' },
      },
    });
    assert.equal(parseDurableEvent(kept), kept);
    parseDurableEvent(step('galaxy.explored'));
  });
  assert.deepEqual(heard, [
    {
      code: 'assistant_run_fact_ignored',
      reason: 'unknown_progress_step',
      type: 'run_progress_step',
      stepId: 'galaxy.explored',
      runId: 'r',
    },
  ]);

  const reason = (input: object) => parseDurableEvent(input).payload.reason;
  assert.equal(reason(event('star_born', {})), 'unknown_event_type');
  assert.equal(reason(step('document.render')), 'unsupported_observation_step');
  assert.equal(reason(step('run.browser_plane', { phase: 'agent' })), 'unsupported_observation_step');
  assert.equal(reason(step('run.waiting_user', { phase: 'agent' })), 'unsupported_observation_step');
  assert.equal(reason(step('agent.dreamed')), 'unsupported_agent_step');
  assert.equal(reason(step('galaxy.explored', { phase: 'agent' })), 'unsupported_agent_step');
  for (const broken of [
    event('star_born', {}, { seq: 0 }),
    event('run_activity', {}),
    step('provider.document_generation.started'),
    step('route.started', { status: 7 }),
    decision({ route: 'teleport' }),
  ]) {
    assert.throws(() => parseDurableEvent(broken), ShapeError, JSON.stringify(broken));
  }
});

test('an event keeps the newer facts that read and Core’s own words', () => {
  const keep = (input: object, expected: object = input) => assert.deepEqual(parseDurableEvent(input), expected);
  const decider = { mode: 'shadow', primary: 'llm', fallbackReason: null, shadow: null };
  const routeRule = { rule: 'followup_resume', outcome: 'resume', reason: null };
  keep(decision({ decider, routeRule, routeSource: 'capability_hint' }));
  keep(decision({ route: 'kernel', operation: 'kernel.run', routeRule }));
  keep(provider('provider.chat_answer.started', 'VeskBrell is preparing an answer.'));
  keep(provider('provider.web_search.started', 'VeskBrell is retrieving public sources for a cited answer.'));
  keep(
    event('run_failed', {
      error: { code: 'c', provider: 'p' },
      reply: { messageId: 'm', length: 1, replyShape: 'text' },
    }),
  );
  keep(event('run_cancelled', { source: 'user_menu', delivery: { execution: 'x' } }));
  keep(event('billing_usage_committed', { billingSummary: { cost: 1, effortTier: 'deep' } }));
  keep(event('assistant_content_done', { content: 'Hi', followUps: [{ id: 'f', text: 'More?' }] }));
  const attachments = [{ attachmentId: `assistant_attachment_${'a'.repeat(32)}`, contentHash: 'b'.repeat(64) }];
  keep(event('assistant_content_done', { content: 'Hi', attachments }));

  const odd = decision({ decider: 'a coin' });
  const ninth = { ...odd, payload: { ...odd.payload, routeRule: 'none' }, weather: 'fine' };
  const heard = reported(() => keep(ninth, { ...odd, payload: decisionWithout(odd.payload) }));
  assert.deepEqual(
    heard.map(({ reason, key }) => [reason, key]),
    [
      ['unknown_keys_dropped', '$.weather'],
      ['invalid_route_decider', undefined],
      ['invalid_route_rule', undefined],
    ],
  );
  assert.throws(() => parseDurableEvent(decision({ routeSource: 'rumour' })), /Assistant route source is invalid/);
});
const decisionWithout = ({ decider: _, ...payload }: { decider?: unknown }) => payload;

test('the pinned contract is shown an event without additions, in its own words', () => {
  const plain = decision();
  const full = { ...plain, payload: { ...plain.payload, routeSource: 'capability_hint', routeRule: 'any' } };
  assert.deepEqual(pinnedCanonicalEvent(full), plain);
  const started = provider('provider.chat_answer.started', 'VeskBrell is on it.');
  assert.deepEqual(pinnedCanonicalEvent(started), {
    ...started,
    payload: { ...started.payload, publicDetail: 'Vesk Core is on it.' },
  });
});

test('an answer is read event by event as soon as one event needs it', () => {
  const plain = [event('run_created', {}), provider('provider.chat_answer.started', 'It works.'), decision()];
  assert.equal(containsHeartbeat({ events: plain }), false);
  for (const newer of [
    step('galaxy.explored'),
    { ...step('galaxy.explored'), ninth: 1 },
    provider('provider.chat_answer.started', 'VeskBrell works.'),
    decision({ routeRule: null }),
    event('billing_usage_committed', { billingSummary: { reasoningTokens: -1 } }),
    event('run_succeeded', { folderAutoCreate: {} }),
    event('run_succeeded', { runState: {} }),
    event('run_timed_out', { closure: 1 }),
  ]) {
    assert.equal(containsHeartbeat({ events: [...plain, newer] }), true, JSON.stringify(newer));
  }
  for (const body of [null, [], {}, { events: 'none' }])
    assert.equal(containsHeartbeat(body), false, JSON.stringify(body));
});

test('an answer gives its run and its events in order, whichever way it is read', () => {
  const history = (...newer: ReturnType<typeof event>[]) => {
    last = 0;
    const events = [event('run_created', {}), step('route.started'), decision(), ...newer];
    const started = provider('provider.chat_answer.started', 'It works.');
    const ended = event('run_succeeded', {});
    const run = {
      runId: 'r',
      conversationId: 'c',
      clientMessageId: 'u',
      assistantMessageId: 'm',
      status: 'succeeded',
      createdAt: '2026-01-01T00:00:00Z',
      updatedAt: '2026-01-01T00:00:00Z',
      lastSeq: last,
      mood: 'new here',
    };
    return { ok: true, run, events: [...events, started, ended].map((it, at) => ({ ...it, seq: at + 1 })) };
  };
  const read = (body: object) =>
    parseEventsWithHeartbeatCompat(AssistantRunCreateResponseV1, body, validateEventPage, 'create');
  for (const body of [history(), history(step('galaxy.explored'))]) {
    const { run, events } = read({ ...body, weather: 'fine' });
    assert.deepEqual(run, body.run);
    assert.deepEqual(
      events.map(({ eventId }) => eventId),
      body.events.map(({ eventId }) => eventId),
    );
  }

  const whole = history();
  const refused = (change: object, message: string) =>
    assert.throws(() => read({ ...whole, ...change }), { name: 'AssistantRunStateConflictError', message });
  const { run, events } = whole;
  refused({ run: { ...run, status: 'executing' } }, 'Assistant full replay does not project to its run status.');
  refused(
    { events: events.filter(({ seq }) => seq !== 2) },
    'Assistant full replay must cover its canonical timeline.',
  );
  refused(
    { events: events.map(it => (it.seq === 2 ? { ...events[2], seq: 2 } : it)) },
    'Assistant full replay contains an invalid state transition.',
  );
  // A page that begins later cannot be judged.
  read({ ...whole, events: events.slice(1), run: { ...run, status: 'failed' } });
});

test('the events that Core left out are named in full or the page is refused', () => {
  const page = (skippedEvents: unknown) => withholdSkippedEvents({ ok: true, skippedEvents });
  const entry = { seq: 3, reason: 'event_contract_mismatch' };
  assert.deepEqual(page([entry, { ...entry, seq: 2 }]), { body: { ok: true }, skipped: new Set([3, 2]) });
  const plain = { ok: true };
  assert.equal(withholdSkippedEvents(plain).body, plain);
  const many = Array.from({ length: 1_001 }, (_, at) => ({ ...entry, seq: at + 1 }));
  for (const bad of [[], many, [{ ...entry, more: 1 }], [{ ...entry, seq: 0 }], [{ seq: 1 }], [entry, entry], null]) {
    assert.throws(() => page(bad), { message: 'Assistant event page skippedEvents is invalid.' }, JSON.stringify(bad));
  }
});

test('the cursor moves over a skipped event when it stands right before it', () => {
  const held = [1, 2, 3, 4, 6, 7].map(seq => event('run_created', {}, { seq }));
  const run = {
    ...emptyRun('r', 'c'),
    events: new GrowingList(held),
    lastContiguousSeq: 4,
    lastSnapshotSeq: 7,
    replayNeededAfterSeq: 4,
  };
  const state = (change: Partial<AssistantRunRecord> = {}): AssistantRunState => ({
    ...createAssistantRunState('c'),
    runs: new Map([['r', { ...run, ...change }]]),
  });
  const after = (change: Partial<AssistantRunRecord>, ...skipped: number[]) => {
    const next = skipped.reduce((it, seq) => advanceOverSkippedSeq(it, 'r', seq), state(change)).runs.get('r');
    return [next?.lastContiguousSeq, next?.reconnectAfterSeq, next?.replayNeededAfterSeq];
  };
  assert.deepEqual(after({}, 5), [7, 7, null]);
  assert.deepEqual(after({ lastSnapshotSeq: 9 }, 5), [7, 7, 7]);
  assert.deepEqual(after({ lastSnapshotSeq: 9 }, 5, 8, 9), [9, 9, null]);
  const same = state();
  assert.equal(advanceOverSkippedSeq(same, 'r', 6), same);
  assert.equal(advanceOverSkippedSeq(same, 'other', 5), same);
});

test('a contradiction is told by codes and places, and anything else is thrown on', () => {
  const shape = exact({ a: bool });
  const failure = () => parse(shape, { a: 'secret' });
  const told: string[] = [];
  const hear = (text: string) => {
    told.push(text);
    throw new Error('The log is full.');
  };
  assert.equal(
    tolerateAssistantRunReplayConflict(() => 7, hear),
    7,
  );
  assert.equal(tolerateAssistantRunReplayConflict(failure, hear), null);
  const conflict = () => {
    throw new AssistantRunStateConflictError('No.');
  };
  assert.equal(tolerateAssistantRunReplayConflict(conflict, hear), null);
  assert.deepEqual(told, ['Assistant run contract parse failed (invalid at a)', 'No.']);
  const bug = () => {
    throw new TypeError('bug');
  };
  assert.throws(() => tolerateAssistantRunReplayConflict(bug, hear), TypeError);

  const issues = [{ code: 'a', path: [1, 'b', null] }, { path: [] }, null, {}, {}, {}, {}];
  assert.equal(
    contractParseFailureMessage({ name: 'ShapeError', issues }),
    'Assistant run contract parse failed (a at 1.b.?; issue; issue; issue; issue; …)',
  );
  assert.equal(
    contractParseFailureMessage({ name: 'ShapeError', issues: [] }),
    'Assistant run contract parse failed ()',
  );
  assert.throws(
    () => envelopeSchema(AssistantRunGetResponseV1),
    /Assistant response contract has no envelope schema\./,
  );
});
