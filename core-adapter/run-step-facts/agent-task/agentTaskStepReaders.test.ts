import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ASSISTANT_AGENT_CHECKS_REPLACED_LIMITS } from '../../../core-contracts/run-step-facts/agent-task/agentTaskSteps.ts';
import { AGENT_TASK_TOOL_RESULT_CODES } from '../../../core-contracts/run-step-facts/agent-task/agentToolResults.ts';
import {
  isAssistantAgentPlanProgress,
  isClarification,
  isReflectionCounters,
  isStepRef,
  readAssistantAgentChecksReplaced,
  readAssistantAgentModelRetry,
  readAssistantAgentPlanProgress,
  readAssistantAgentReflectionObservation,
  readAssistantAgentStepCheckRef,
  readAssistantAgentStepToolStats,
  readAssistantAgentTaskVerification,
  readLocalizedPairLenient,
  validNoQuotaField,
} from './agentTaskStepReaders.ts';

const digest = 'a'.repeat(64);
const step = { stepKey: 'execute.1', kind: 'execute', ordinal: 1, attempt: 1, title: 'Write' };
const question = { question: 'Which?', questionDigest: digest, expectedAnswer: 'choice', choices: [] };
const counts = { usedForStep: 16, maxPerStep: 3, usedForRun: 64, maxPerRun: 0 };
const budget = { used: 1, maxPerReflection: 2, bytes: 10, maxBytes: 20, usedForRun: 1, maxPerRun: 4 };

test('the strict parts of a fact', () => {
  const checks: [(value: unknown) => boolean, object, boolean][] = [
    [isStepRef, step, true],
    [isStepRef, { ...step, ordinal: 10_001, titleDigest: digest }, true],
    [isStepRef, { ...step, ordinal: 10_002 }, false],
    [isStepRef, { ...step, attempt: 0 }, false],
    [isStepRef, { ...step, titleDigest: 'short' }, false],
    [isStepRef, { ...step, newer: 1 }, false],
    [isClarification, question, true],
    [isClarification, { ...question, question: null, questionDigest: `dlr1:${digest}` }, true],
    [isClarification, { ...question, question: '' }, false],
    [isClarification, { ...question, choices: Array(7).fill('a') }, false],
    [isReflectionCounters, counts, true],
    [isReflectionCounters, { ...counts, observations: budget, exhaustedBy: 'run', unlimited: true }, true],
    [isReflectionCounters, { ...counts, observations: { ...budget, newer: 1 } }, false],
    [isReflectionCounters, { ...counts, unlimited: false }, false],
    [isReflectionCounters, { ...counts, usedForRun: 65 }, false],
  ];
  for (const [check, value, passes] of checks) assert.equal(check(value), passes, JSON.stringify(value));
  assert.ok(validNoQuotaField('ordinal', 1));
  assert.ok(!validNoQuotaField('budgetNotice', false));
  assert.ok(!validNoQuotaField('constructor', true));
  assert.equal(new Set(AGENT_TASK_TOOL_RESULT_CODES).size, 49);
});

test('a plan keeps its counts when its places do not fit', () => {
  const plan = { plannedSteps: 4, completedSteps: 0, remainingSteps: null };
  const cases: [object, object | null, boolean][] = [
    [plan, plan, true],
    [{ ...plan, currentStep: 2, totalSteps: 4 }, { ...plan, currentStep: 2, totalSteps: 4 }, true],
    [{ ...plan, currentStep: 5, totalSteps: 4 }, plan, false],
    [{ ...plan, currentStep: 'two', totalSteps: 4 }, { ...plan, totalSteps: 4 }, false],
    [{ ...plan, newer: 1 }, null, false],
    [{ plannedSteps: 4, completedSteps: 0 }, null, false],
    [{ ...plan, completedSteps: 100 }, null, false],
  ];
  for (const [value, read, isExact] of cases) {
    assert.deepEqual(readAssistantAgentPlanProgress(value), read, JSON.stringify(value));
    assert.equal(isAssistantAgentPlanProgress(value), isExact, JSON.stringify(value));
  }
});

test('checks that replace others', () => {
  const check = { command: 'npm test', expectExit: 0 };
  assert.deepEqual(readAssistantAgentStepCheckRef({ command: null, cwd: '', expectExit: 255 }), {
    command: null,
    expectExit: 255,
  });
  assert.equal(readAssistantAgentStepCheckRef({ expectExit: 0 }), null);
  assert.deepEqual(readAssistantAgentChecksReplaced({ from: 'none', to: [null, check] }), { from: [], to: [check] });
  assert.equal(readAssistantAgentChecksReplaced({ from: [check], to: [] }), null);
  assert.equal(readAssistantAgentChecksReplaced({ from: [check] }), null);
  const many = readAssistantAgentChecksReplaced({ to: [...Array(15).fill(null), check, check] });
  assert.equal(many?.to.length, 1, 'only the first 16 are looked at');
  const full = readAssistantAgentChecksReplaced({ to: Array(20).fill(check) });
  assert.equal(full?.to.length, ASSISTANT_AGENT_CHECKS_REPLACED_LIMITS.checks);
});

test('a retry tells when it comes, or that it was the last', () => {
  const retry = { retry: 1, maxRetries: 3, retryInMs: 1_000, cause: 'timeout', exhausted: false };
  assert.deepEqual(readAssistantAgentModelRetry(retry), retry);
  const last = { ...retry, retry: 3, retryInMs: null, exhausted: true };
  assert.deepEqual(readAssistantAgentModelRetry(last), last);
  for (const more of [{ retryInMs: null }, { exhausted: true }, { retry: 4 }, { retry: 0 }, { newer: 1 }]) {
    assert.equal(readAssistantAgentModelRetry({ ...retry, ...more }), null, JSON.stringify(more));
  }
});

test('small facts lose what is not theirs', () => {
  const stats = { toolTransport: 'text', modelRounds: 64, nativeRounds: 0, textRounds: 64, toolCalls: 2 };
  assert.deepEqual(readAssistantAgentStepToolStats({ ...stats, argumentErrors: 0, newer: 1 }), {
    ...stats,
    argumentErrors: 0,
  });
  assert.equal(readAssistantAgentStepToolStats(stats), null);
  const look = { tool: 'project.read', bytes: 0, resultCode: 'a_later_code' };
  assert.deepEqual(readAssistantAgentReflectionObservation({ ...look, count: -1 }), look);
  assert.deepEqual(readLocalizedPairLenient({ zh: ' 一 ', en: 'one' }, 3), { zh: '一', en: 'one' });
  assert.equal(readLocalizedPairLenient({ zh: '一', en: ' ' }, 3), null);
  assert.equal(readLocalizedPairLenient({ zh: '一', en: 'o\nn' }, 3), null);
  assert.deepEqual(
    readAssistantAgentTaskVerification({
      safeCode: 'agent_task_verification_failed',
      verificationGaps: [' no  tests\nran '],
      localizedTitle: { zh: '未通过', en: 'Not proven' },
    }),
    { failed: true, gaps: ['no tests ran'], title: { zh: '未通过', en: 'Not proven' }, detail: null },
  );
  assert.equal(readAssistantAgentTaskVerification({ safeCode: 'ok', verificationGaps: ['one'] }), null);
});
