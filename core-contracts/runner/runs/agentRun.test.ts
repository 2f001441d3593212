import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  localAgentCheckSemanticsFacts,
  localAgentCommandLineOf,
  parseAgentCheckEquivalenceLine,
  readAgentCheckExpect,
} from './agentChecks.ts';
import {
  localAgentScreenshotOutcomes,
  readFsChangedChange,
  readRunnerDeviceDisplayName,
  sanitizeAgentCoreRejectionEvent,
  sanitizeRunnerActiveRuns,
} from './agentRunFacts.ts';
import {
  localRunnerClarificationBody,
  sanitizeAgentRunClarification,
  strictDeviceRunOpenClarification,
} from './clarification.ts';
import { sanitizeDeviceAgentRunStatus, sanitizeLocalAgentRun } from './deviceAgentRun.ts';
import * as texts from './deviceRunTexts.ts';
import { parseAgentPatchConflictContext } from './patchConflict.ts';
import { sanitizeAgentStepReflectedEvent, sanitizeLocalAgentReflectionRow } from './reflections.ts';
import { sanitizeDeviceRunDecisionResponse, strictDeviceRunDecisionQuote } from './runDecision.ts';

const hex = '0a'.repeat(16);
const digest = 'ab'.repeat(32);
const call = (at: number) => `agent_tool_call_${hex.slice(1)}${at}`;
const time = '2026-01-02T03:04:05Z';

test('every text has both languages, and unknown reasons still tell of the pause', () => {
  const tables = Object.values(texts).filter(value => typeof value === 'object' && !Array.isArray(value));
  for (const [key, pair] of tables.flatMap(table => Object.entries(table))) {
    if (typeof pair === 'object') assert.ok(pair.zh.trim() && pair.en.trim(), key);
  }
  assert.equal(texts.devicePauseText('constructor').zh, '设备上的运行已暂停（constructor）');
  const ends: [unknown, unknown, RegExp | null][] = [
    ['agent_task_step_failed', 'step_checks_unmet', /acceptance checks/],
    ['agent_task_step_failed', 'constructor', null],
    ['device_runner_folder_moved', null, /was moved/],
    ['device_runner_of_a_later_version', null, /did not take this run/],
    ['core_restarted', 'step_checks_unmet', null],
  ];
  for (const [terminalCode, failureCode, words] of ends) {
    const told = texts.deviceRunEndText(terminalCode, failureCode)?.en ?? null;
    if (words) assert.match(told ?? '', words);
    else assert.equal(told, null);
  }
  const counts = { usedForStep: 1, maxPerStep: 2, usedForRun: 3, maxPerRun: 4 };
  const cases: [texts.ReflectionCounts, string][] = [
    [{ ...counts, unlimited: true, ordinal: 7 }, 'Reflection 7'],
    [{ ...counts, unlimited: true, exhaustedBy: 'run' }, "The run's reflection limit is used up (3/4 for the run)"],
    [counts, 'Reflected 1/2 for this step (3/4 for the run)'],
  ];
  for (const [given, expected] of cases) assert.equal(texts.agentReflectionCountsText(given).en, expected);
  const nine = [' ', ...Array(9).fill('x'.repeat(301))];
  assert.equal(texts.agentTaskVerificationFailedText(nine).zh.split('；').length, 7);
  assert.equal(texts.agentTaskVerificationFailedText([' ']).en.includes('stay on the device'), true);
  assert.equal(
    texts.agentModelCoreRejectedText('Not A Code'),
    texts.AGENT_STEP_FAILURE_TEXT['agent_model_core_rejected'],
  );
});

test('names, runs and changes as the Runner reports them', () => {
  for (const name of ['Büro', '😀'.repeat(64)]) assert.equal(readRunnerDeviceDisplayName(name), name);
  for (const name of ['', 'a ', 'a\u202eb', '😀'.repeat(65)])
    assert.equal(readRunnerDeviceDisplayName(name), null, name);
  const run = { runId: 'r', attemptId: 'a', state: 'running' };
  assert.deepEqual(sanitizeRunnerActiveRuns([]), []);
  for (const bad of [Array(201).fill(run), [run, { ...run, extra: 1 }]])
    assert.equal(sanitizeRunnerActiveRuns(bad), null, JSON.stringify(bad));
  assert.equal(readFsChangedChange({ kind: 'modified' }), null);
  assert.equal(readFsChangedChange({ path: null, kind: 'touched', previousPath: 'b' })?.previousPath, null);
  assert.equal(readFsChangedChange({ path: 'a', kind: 'x'.repeat(40) })?.kind.length, 32);
});

test("Core's refusal of a model call is named only by its own safe code", () => {
  const cases: [unknown, unknown, string | null][] = [
    [null, { coreCode: 'device_proof_invalid' }, 'device_proof_invalid'],
    [{ failureCode: 'other' }, { coreCode: 'device_proof_invalid' }, null],
    [{ failureCode: 'agent_model_core_rejected' }, { coreCode: '<b>' }, null],
  ];
  for (const [core, local, code] of cases)
    assert.equal(sanitizeAgentCoreRejectionEvent(core, local)?.coreCode ?? null, code, JSON.stringify(core));
});

test('pictures that the run took of its preview', () => {
  const shot = (at: number, result_summary: string, lifecycle = 'succeeded') => ({
    tool_name: 'app.preview.screenshot',
    tool_call_id: call(at),
    lifecycle,
    result_summary,
  });
  const rows = [
    shot(1, 'Screenshot: captured true · reason host_timeout'),
    shot(2, 'captured false · reason host_timeout'),
    shot(3, 'captured false · reason gone_fishing'),
    shot(4, 'captured maybe'),
    shot(5, `${'x'.repeat(500)} captured true`),
    shot(6, 'captured true', 'failed'),
  ];
  assert.deepEqual(
    localAgentScreenshotOutcomes(rows).map(({ captured, reason }) => [captured, reason]),
    [
      [true, null],
      [false, 'host_timeout'],
      [false, 'other'],
    ],
  );
});

test('a reflection from the ledger, and from an event whose words stay here', () => {
  const base = {
    stepKey: 's1',
    attempt: '2',
    trigger: 'step_failed',
    decision: 'ask_user',
    reasonCode: 'needs_information',
  };
  const row = sanitizeLocalAgentReflectionRow({
    ...base,
    question: 'Which\nport?',
    expectedAnswer: 'choice',
    choices: [' '],
    answer: '',
  });
  assert.deepEqual(
    [row?.attempt, row?.question, row?.expectedAnswer, row?.choices, row?.answered],
    [2, 'Which port?', 'text', [], false],
  );
  assert.equal(sanitizeLocalAgentReflectionRow({ ...base, attempt: 10_000 }), null);

  const counters = { usedForRun: 3, maxPerRun: 8, usedForStep: 1, maxPerStep: 2 };
  const event = (reflections: object, core: object = {}) =>
    sanitizeAgentStepReflectedEvent({ ...base, reflections, ...core }, { reason: 'kept here' });
  assert.deepEqual(event({ ...counters, exhaustedBy: 'task', unlimited: true })?.budget, {
    usedForRun: 3,
    maxPerRun: 8,
  });
  assert.deepEqual(event({ ...counters, exhaustedBy: 'run' })?.reflection.exhausted, {
    ...counters,
    exhaustedBy: 'run',
  });
  assert.equal(event({ usedForRun: 65, maxPerRun: 8 })?.budget, null);
  assert.equal(event({})?.reflection.reason, 'kept here');
  assert.equal(
    event({}, { checksReplaced: { from: [], to: [{ command: null }] } })?.reflection.checksReplaced?.to.length,
    1,
  );
  assert.equal(sanitizeAgentStepReflectedEvent(null, base), null);
});

test('a question is never lost for a detail, but a status of Core is exact', () => {
  const local = { question: 'Port?', expectedAnswer: 'other', questionDigest: `dlr1:${digest}` };
  assert.deepEqual(sanitizeAgentRunClarification(local, 's1'), {
    stepKey: 's1',
    question: 'Port?',
    expectedAnswer: 'text',
    choices: [],
    questionDigest: `dlr1:${digest}`,
  });
  const open = { question: null, questionDigest: digest, expectedAnswer: 'choice', choices: ['a'], stepKey: 's1' };
  assert.deepEqual(strictDeviceRunOpenClarification(open), open);
  for (const bad of [
    { more: 1 },
    { question: '' },
    { choices: Array(7).fill('a') },
    { questionDigest: `dlr1:${digest}` },
  ]) {
    assert.equal(strictDeviceRunOpenClarification({ ...open, ...bad }), null, JSON.stringify(bad));
  }
  assert.deepEqual(localRunnerClarificationBody('s1', ` ${'😀'.repeat(4_000)} `)?.answer.length, 8_000);
  for (const answer of [' ', '😀'.repeat(4_001), null])
    assert.equal(localRunnerClarificationBody('s1', answer), null, JSON.stringify(answer));
  const status = { runId: 'r1', nodeId: `device_node_${hex}`, phase: 'paused', clarification: open };
  assert.equal(sanitizeDeviceAgentRunStatus(status)?.clarification?.stepKey, 's1');
  assert.equal(sanitizeDeviceAgentRunStatus({ ...status, clarification: { ...open, more: 1 } }), null);
});

test('money is decided on only when its numbers agree', () => {
  const budget = { currency: 'USD', currentLimitMicroUsd: 5, nextLimitMicroUsd: 15, increaseMicroUsd: 10 };
  const quote = {
    quoteId: 'q1',
    runId: 'r1',
    attempt: 1,
    revision: 0,
    decision: 'confirm_budget',
    expiresAt: time,
    budget,
  };
  assert.deepEqual(strictDeviceRunDecisionQuote(quote), quote);
  const bad = [
    { budget: null },
    { decision: 'resume' },
    { attempt: 0 },
    { budget: { ...budget, increaseMicroUsd: 9 } },
    { budget: { ...budget, currency: 'EUR' } },
  ];
  for (const change of bad)
    assert.equal(strictDeviceRunDecisionQuote({ ...quote, ...change }), null, JSON.stringify(change));
  const receipt = {
    runId: 'r1',
    assistantRunId: 'a1',
    runKind: 'agent',
    decision: 'resume',
    attempt: 1,
    attemptId: 'x',
    commandId: `command_${hex}`,
    budget: null,
    decidedAt: time,
  };
  assert.deepEqual(sanitizeDeviceRunDecisionResponse({ ok: true, receipt }), receipt);
  assert.equal(sanitizeDeviceRunDecisionResponse({ ok: true, receipt, extra: 1 }), null);
});

test('what a check expects', () => {
  assert.deepEqual(readAgentCheckExpect({ exitCode: [0, 0, 1], negate: false }), { exitCode: [0, 1] });
  for (const nothing of [undefined, {}, { negate: false }])
    assert.equal(readAgentCheckExpect(nothing), undefined, JSON.stringify(nothing));
  for (const bad of [
    [],
    { exitCode: 256 },
    { exitCode: [] },
    { stdoutMatches: '(' },
    { stdoutMatches: '(a+)+' },
    { foo: 1 },
  ]) {
    assert.equal(readAgentCheckExpect(bad), null, JSON.stringify(bad));
  }
});

test('how steps were proved, from the ledger of a run', () => {
  const summary = (index: unknown, receipt: number) =>
    `check_equivalence ${JSON.stringify({ checks: [{ index, command: 'npm test', receipt, reason: 'same' }] })}`;
  const row = (at: number, more: object) => ({
    step_key: 's1',
    call_ordinal: at,
    tool_call_id: call(at % 10),
    ...more,
  });
  const conflict = `x\nClosest current lines (10-12 of 40):\n 10| a\n 11|  b\nend\nsha256: ${digest}`;
  const facts = localAgentCheckSemanticsFacts(
    [
      { step_key: 's1', attempt: 2, failure_code: 'agent_task_step_stalled' },
      { step_key: 's1', attempt: 3 },
    ],
    [
      row(12, { result_code: 'check_equivalence', result_summary: summary(0, 3) }),
      row(9, { result_code: 'check_equivalence', result_summary: summary(1, 4) }),
      row(3, {
        attempt: '2',
        tool_name: 'project.run_command',
        arguments_summary: 'project.run_command {"argv":["npm","test"],"cwd":"a very lo',
      }),
      row(5, {
        tool_name: 'project.propose_patch',
        result_code: 'patch_conflict',
        result_text: conflict,
        result_summary: 'repeated_conflict',
      }),
    ],
  );
  assert.deepEqual(facts?.equivalences, [
    {
      index: 0,
      command: 'npm test',
      receipt: 3,
      reason: 'same',
      stepKey: 's1',
      receiptToolCallId: call(3),
      receiptAttempt: 2,
    },
  ]);
  assert.deepEqual(facts?.attempts, [{ stepKey: 's1', attempt: 2, code: 'agent_task_step_stalled' }]);
  assert.deepEqual(facts?.commandLines, [{ toolCallId: call(3), line: 'npm test' }]);
  assert.deepEqual(facts?.patchConflicts, [
    {
      toolCallId: call(5),
      from: 10,
      to: 12,
      total: 40,
      lines: [
        { number: 10, text: 'a' },
        { number: 11, text: ' b' },
      ],
      sha256: digest,
      repeated: true,
      advice: 'reread',
    },
  ]);
  assert.equal(localAgentCheckSemanticsFacts([], []), null);
  assert.equal(parseAgentPatchConflictContext('Closest current lines (10-9 of 40):\n 10| a', ''), null);
  assert.equal(localAgentCommandLineOf('project.run_command', 'project.run_command {"argv":["a",1]}'), null);
  assert.deepEqual(parseAgentCheckEquivalenceLine('- 检查 1 `npm test` 由回执 #3（第 2 次尝试） 等价证明：same'), {
    index: 1,
    command: 'npm test',
    receipt: 3,
    reason: 'same',
    attempt: 2,
  });
});

test('a run reads from a list and from its own answer', () => {
  const listed = sanitizeLocalAgentRun({ runId: 'r1', rootId: 'local_root_1', state: 'active', updatedAt: 5 });
  const own = sanitizeLocalAgentRun({
    run: {
      run_id: 'r1',
      root_id: 'local_root_1',
      state: 'paused',
      pause_reason: 'clarification_required',
      updated_at: time,
      parent_run_id: 'p1',
      step_key: 's1',
      clarification: { question: 'Port?' },
    },
    steps: [{ step_key: 's1', title: 'Start', lifecycle: 'running', attempt: 1 }],
    toolCalls: [],
  });
  assert.deepEqual([listed?.updatedAt, listed?.rootId, 'conversationId' in listed!], [5, 'local_root_1', false]);
  assert.deepEqual(
    [own?.pauseReason, own?.updatedAt, own?.parentRunId, own?.clarification?.question],
    ['clarification_required', Date.parse(time), 'p1', 'Port?'],
  );
  assert.deepEqual(own?.steps, [{ stepKey: 's1', title: 'Start', attempt: 1, state: 'running', failureCode: null }]);
  assert.equal(sanitizeLocalAgentRun({ run: { state: 'active' } }), null);
});
