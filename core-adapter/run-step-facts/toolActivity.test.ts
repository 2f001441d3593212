import assert from 'node:assert/strict';
import { test } from 'node:test';
import { stepFeedback } from '../conversation-facts/testing/stepFeedback.ts';
import { assistantRunCommandOutcome, summarizeAssistantRunToolSteps } from './toolActivity.ts';

const command = (more: object = {}) => ({ mode: 'command', command: 'npm test', ...more });
const at = (second: number) => `2026-01-01T00:00:0${second}Z`;
const row = (call: number, status: string, payload: object = {}, event: object = {}) => ({
  type: 'run_progress_step',
  payload: {
    stepId: 'tool.project.run_command',
    phase: 'tool',
    status,
    toolCallId: `agent_tool_call_${String(call).padStart(32, '0')}`,
    ...payload,
  },
  ...event,
});

test('the facts of one call make one row, in whichever order they come', () => {
  const started = row(1, 'started', { command: command(), host: 'core' }, { seq: 4, createdAt: at(1) });
  const completed = row(1, 'completed', { command: null, resultCode: 'ok' }, { seq: 7, createdAt: at(3) });
  const orders = [
    [started, completed],
    [completed, started],
    [completed, started, started, completed],
    // Without their places in the run the settled fact still wins.
    [completed, { ...started, seq: null }],
  ];
  for (const events of orders) {
    const [call, ...others] = summarizeAssistantRunToolSteps('r', events);
    assert.deepEqual(others, []);
    assert.equal(call?.status, 'completed');
    assert.equal(call?.settled, true);
    assert.equal(call?.resultCode, 'ok');
    assert.equal(call?.command?.command, 'npm test');
    assert.equal(call?.host, 'core');
    assert.deepEqual([call?.startedAt, call?.updatedAt], [Date.parse(at(1)), Date.parse(at(3))]);
  }
});

test('a newer fact of a call does not take away the feedback on its files', () => {
  const stepId = 'tool.project.write_file';
  const events = [row(1, 'completed', { stepId, feedback: stepFeedback }), row(1, 'failed', { stepId })];
  const [call] = summarizeAssistantRunToolSteps(null, events);
  assert.deepEqual([call?.status, call?.feedback], ['failed', stepFeedback]);
});

test("Core's order decides which fact is the newest, then the status, then the place", () => {
  const winner = (...events: object[]) => summarizeAssistantRunToolSteps(null, events)[0]?.status;
  assert.equal(winner(row(1, 'failed', { order: 7 }), row(1, 'started', { order: 8 })), 'started');
  assert.equal(winner(row(1, 'failed', { order: 7 }), row(1, 'started', { order: 5 })), 'failed');
  assert.equal(winner(row(1, 'failed'), row(1, 'started', { order: 5 })), 'failed');
  assert.equal(winner(row(1, 'completed'), row(1, 'failed')), 'failed');
});

test('a device action becomes a command as soon as a newer fact says so', () => {
  const stepId = 'tool.device.request_action';
  const events = [row(1, 'started', { stepId, command: command() }), row(1, 'completed', { stepId })];
  assert.equal(summarizeAssistantRunToolSteps(null, events)[0]?.kind, 'command');
});

test('calls are listed by their first order, and those without one keep their places', () => {
  const events = [
    row(1, 'started', { order: 7 }),
    row(2, 'started'),
    row(3, 'started', { order: 6 }),
    row(4, 'started', {}, { runId: 'other' }),
  ];
  const numbers = (runId: string | null, ...more: object[]) =>
    summarizeAssistantRunToolSteps(runId, [...events, ...more]).map(({ toolCallId }) => Number(toolCallId.slice(-1)));
  assert.deepEqual(numbers('r'), [3, 2, 1]);
  assert.deepEqual(numbers(null, row(1, 'completed', { order: 5 })), [1, 2, 3, 4]);
});

test('a command that did not end well says how it ended', () => {
  const read = (resultCode: string, more: object = {}) => {
    const [call] = summarizeAssistantRunToolSteps(null, [row(1, 'failed', { resultCode, command: command(more) })]);
    return call && assistantRunCommandOutcome(call);
  };
  const ended = { exitCode: 124, signal: 'SIGTERM' };
  assert.deepEqual(read('command_timeout', ended), { code: 'command_timeout', ...ended });
  assert.deepEqual(read('command_exit_nonzero'), { code: 'command_exit_nonzero', exitCode: null, signal: null });
  assert.deepEqual(read('command_spawn_failed', ended), { code: 'command_spawn_failed', exitCode: null, signal: null });
  assert.equal(read('tool_failed', ended), null);
});
