import assert from 'node:assert/strict';
import { test } from 'node:test';
import * as steps from '../../core-contracts/conversation-facts/stepIds.ts';
import {
  ASSISTANT_RUN_PREVIEW_SERVICE_DIRECT_REASONS,
  ASSISTANT_RUN_PREVIEW_SERVICE_NOT_NEEDED_STEP_ID,
  ASSISTANT_RUN_PREVIEW_SERVICE_STATIC_ENTRIES,
} from '../../core-contracts/run-step-facts/previewService.ts';
import { isRecord } from '../../shared/reading/read.ts';
import { cloudParseQuestion } from '../conversation-facts/testing/cloudParseQuestion.ts';
import { stepEvent } from '../run-stream/testing/stepEvent.ts';
import {
  ASSISTANT_RUN_PROGRESS_STALL_LIMITS,
  ASSISTANT_RUN_PROTECTED_PATH_REPEATS,
  ASSISTANT_RUN_RECOVERY_LINK_BASES,
  ASSISTANT_RUN_TOOL_NEXT_ACTION_KINDS,
  ASSISTANT_RUN_WAITING_USER_CLEARED_RESOLUTIONS,
  parseAssistantRunTruthfulProgressEvent,
  readAssistantRunToolNextAction,
} from './truthfulProgress.ts';

const parse = (payload: object, more?: object) => parseAssistantRunTruthfulProgressEvent(stepEvent(payload, more));

const hex = 'a'.repeat(32);
const taskId = `agent_run_${hex}`;
const callId = `agent_tool_call_${hex}`;
const limits = ASSISTANT_RUN_PROGRESS_STALL_LIMITS;
const since = '2026-01-01T00:00:00.000Z';

const stalled = {
  stepId: steps.ASSISTANT_RUN_PROGRESS_STALLED_STEP_ID,
  phase: 'agent',
  stepKey: 's1',
  attempt: 1,
  reason: 'same_call_repeat',
  resource: { tool: 'project.read_file' },
  attempts: limits.repeats,
};
const recovered = {
  stepId: steps.ASSISTANT_RUN_RECOVERY_LINKED_STEP_ID,
  phase: 'agent',
  failedEventId: 'e1',
  recoveredByEventId: 'e2',
  basis: ASSISTANT_RUN_RECOVERY_LINK_BASES[0],
  stepKey: 's1',
};
const substituted = {
  stepId: steps.ASSISTANT_RUN_MODEL_SUBSTITUTED_STEP_ID,
  phase: 'provider',
  requested: 'a/b',
  used: 'c/d',
  status: 'completed',
  reasonCode: 'model_unavailable',
};
const takeover = { stepId: steps.ASSISTANT_RUN_WAITING_USER_STEP_ID, reason: 'browser_takeover', since };
const handedBack = {
  ...takeover,
  stepId: steps.ASSISTANT_RUN_WAITING_USER_CLEARED_STEP_ID,
  phase: 'tool',
  resolution: ASSISTANT_RUN_WAITING_USER_CLEARED_RESOLUTIONS[0],
};
const retried = {
  stepId: steps.ASSISTANT_RUN_MODEL_CALL_RETRIED_STEP_ID,
  phase: 'agent',
  taskId,
  stepKey: 's1',
  stepAttempt: 1,
  toolRound: null,
  attempt: 2,
  reasonCode: 'timeout',
  waitedMs: 10,
};
const controlled = {
  stepId: steps.ASSISTANT_RUN_BACKGROUND_TASK_CONTROL_STEP_ID,
  phase: 'context',
  status: 'failed',
  action: 'stop',
  taskId,
  outcome: 'refused',
  resultCode: null,
};
const answered = {
  stepId: steps.ASSISTANT_RUN_STEP_MODEL_USED_STEP_ID,
  phase: 'provider',
  used: 'a/b',
  requested: null,
  substituted: false,
  capability: 'verified',
};
const included = {
  stepId: steps.ASSISTANT_RUN_REQUEST_INCLUDED_SOURCES_STEP_ID,
  phase: 'context',
  status: 'waiting',
  stepKey: 's1',
  mode: 'full',
  sourceTextIncluded: true,
  contentStaysLocal: false,
};
const direct = {
  stepId: ASSISTANT_RUN_PREVIEW_SERVICE_NOT_NEEDED_STEP_ID,
  phase: 'agent',
  reason: ASSISTANT_RUN_PREVIEW_SERVICE_DIRECT_REASONS[0],
  entry: ASSISTANT_RUN_PREVIEW_SERVICE_STATIC_ENTRIES[0],
  openCheck: { method: 'structural', state: 'passed', issues: [] },
};

const read: [name: string, payload: object, phase: string, status: string, safeCode?: string][] = [
  ['stalled progress', stalled, 'agent', 'waiting', 'run_progress_stalled'],
  ['a failure made good', recovered, 'agent', 'completed', 'recovery_linked'],
  ['a wait', takeover, 'tool', 'waiting', 'run_waiting_user'],
  ['the end of a wait', handedBack, 'tool', 'completed', 'run_waiting_user_cleared'],
  ['a question', cloudParseQuestion, 'tool', 'waiting', 'attachment_cloud_parse_consent_required'],
  ['another model for the answer', substituted, 'provider', 'completed', 'run_model_substituted'],
  ['another model for a step', { ...substituted, phase: 'tool' }, 'agent', 'completed', 'run_model_substituted'],
  ['a retried model call', retried, 'agent', 'completed', 'model_call_retried'],
  ['a controlled task', controlled, 'context', 'failed', 'background_task_control'],
  ["the answer's model", answered, 'provider', 'completed'],
  ["a step's model", { ...answered, phase: 'tool', stepKey: 's1' }, 'tool', 'completed'],
  ['included sources', included, 'agent', 'waiting'],
  ['no preview service', direct, 'tool', 'completed'],
];
for (const [name, payload, phase, status, safeCode] of read) {
  test(name, () => {
    const parsed = parse(payload, { ninth: 1 });
    const { phase: _, status: __, ...fact } = payload as Record<string, unknown>;
    assert.partialDeepStrictEqual(parsed?.payload, { ...fact, phase, status, ...(safeCode && { safeCode }) });
    assert.deepEqual(Object.keys(parsed ?? {}), Object.keys(stepEvent({})));
    // What a run's state holds is read again, by the state itself and by the window.
    assert.deepEqual(parseAssistantRunTruthfulProgressEvent(parsed), parsed);
  });
}

const hostile = [null, 7, '', 'constructor', [], [null, {}], {}, { toString: null }, JSON.parse('{"__proto__": []}')];
/** The record with each of its members, at any depth, replaced by something else. */
function* spoilt(good: Record<string, unknown>): Generator<Record<string, unknown>> {
  for (const [key, member] of Object.entries(good)) {
    for (const value of hostile) yield { ...good, [key]: value };
    if (isRecord(member)) for (const value of spoilt(member)) yield { ...good, [key]: value };
  }
}

test('whatever stands in place of a member, reading does not throw', () => {
  for (const [name, payload] of read) {
    for (const bad of spoilt(stepEvent(payload))) {
      assert.doesNotThrow(() => parseAssistantRunTruthfulProgressEvent(bad), `${name} ${JSON.stringify(bad)}`);
    }
  }
});

const refused: [name: string, payload: object][] = [
  ['a stall of a tool', { ...stalled, phase: 'tool' }],
  ['too few repeats', { ...stalled, attempts: limits.repeats - 1 }],
  ['more repeats than can be', { ...stalled, attempts: limits.attempts + 1 }],
  ['a stall without its resource', { ...stalled, resource: {} }],
  ['a failure made good by itself', { ...recovered, recoveredByEventId: 'e1' }],
  ['a failed substitution with a model', { ...substituted, status: 'failed' }],
  ['a substitution without a model', { ...substituted, used: null }],
  ['a model in place of itself', { ...substituted, used: 'a/b' }],
  ['a take-over with a null list', { ...takeover, attachmentIds: null }],
  ['a step of another family', { ...stalled, stepId: steps.ASSISTANT_RUN_MODEL_CALL_STEP_ID }],
];
for (const [name, payload] of refused) test(`refused: ${name}`, () => assert.equal(parse(payload), null));

test('the event around a step', () => {
  for (const more of [{ seq: 0 }, { createdAt: '2026-01-01T00:00Z' }, { type: 'run_created' }, { runId: ' r' }]) {
    assert.equal(parse(stalled, more), null, JSON.stringify(more));
  }
});

test('a protected path counts as stalled sooner, and calls that do not read take no place', () => {
  const toolCallIds = ['x', ...Array(limits.toolCallIds + 1).fill(callId)];
  const payload = parse({
    ...stalled,
    reason: 'protected_path_repeat',
    attempts: ASSISTANT_RUN_PROTECTED_PATH_REPEATS,
    toolCallIds,
  })?.payload;
  assert.deepEqual(payload?.toolCallIds, Array(limits.toolCallIds).fill(callId));
});

test('what the steps carry besides their facts', () => {
  const timeline = { occurredAt: since, startedAt: null, sourceSeq: null };
  const good = { modelProfileId: 'm', provider: 'p', order: 3, eventSeq: 0, taskId, timeline };
  assert.partialDeepStrictEqual(parse({ ...stalled, ...good })?.payload, good);
  const bad = { modelProfileId: 'a b', provider: 'p'.repeat(81), order: 0, eventSeq: 1, taskId: 'x', timeline: {} };
  const payload = parse({ ...stalled, ...bad })?.payload ?? {};
  assert.deepEqual(
    Object.keys(bad).filter(key => key in payload),
    [],
  );
  const orders = (order: number) => parse({ ...controlled, order, eventSeq: order })?.payload;
  assert.partialDeepStrictEqual(orders(0), { order: 0, eventSeq: 0 });
  assert.equal('order' in (orders(1) ?? {}), false);
});

test('the next action of a tool call', () => {
  const [kind] = ASSISTANT_RUN_TOOL_NEXT_ACTION_KINDS;
  const proposalId = `protected_proposal_${hex}`;
  assert.deepEqual(readAssistantRunToolNextAction({ kind, proposalId, path: '/etc/passwd', reason: 'a b' }), {
    kind,
    proposalId,
    path: null,
    reason: null,
  });
  assert.equal(readAssistantRunToolNextAction({ kind: 'format_disk' }), null);
});
