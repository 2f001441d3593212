import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ASSISTANT_RUN_KERNEL_READ_PLANE_LIMITS } from '../../../core-contracts/run-step-facts/kernel/kernelReadPlane.ts';
import {
  assistantRunKernelReadPlanePath,
  readAssistantRunKernelReadPlane,
  readAssistantRunKernelSystemLine,
} from './kernelReadPlane.ts';

const call = (at: number) => ({
  toolCallId: `agent_tool_call_${String(at).padStart(32, '0')}`,
  toolName: 'project.read_file',
});
const reminder = { kind: 'reminder_text', templateKey: 'kernel.reminder.budget', values: { percent: 80 } };
const answer = {
  ok: true,
  runId: 'r1',
  kernel: true,
  terminal: false,
  dataPolicy: 'strict_local',
  truncated: true,
  toolCalls: [call(1), {}, call(2)],
  reminders: [reminder, { ...reminder, kind: 'other' }],
  pause: { reason: 'budget' },
  closure: {},
  provenance: 'recorded',
  deviceRun: { state: 'paused', pauseReason: 'a b', localRunState: 'paused', more: 1 },
};

test('the records of a kernel run', () => {
  const read = readAssistantRunKernelReadPlane(answer);
  assert.deepEqual(
    { ...read, toolCalls: read?.toolCalls.map(one => one.toolCallId), pause: read?.pause?.reason },
    {
      runId: 'r1',
      kernel: true,
      terminal: false,
      dataPolicy: 'strict_local',
      toolCalls: [call(1).toolCallId, call(2).toolCallId],
      systemLines: [{ templateKey: reminder.templateKey, values: { percent: 80 }, createdAtMs: null, seq: null }],
      closure: null,
      pause: 'budget',
      deviceRun: { state: 'paused', pauseReason: null, localRunState: 'paused' },
      truncated: true,
      provenance: 'recorded',
    },
  );
  assert.deepEqual(readAssistantRunKernelReadPlane({ ...answer, kernel: false, dataPolicy: 'newer', truncated: 1 }), {
    runId: 'r1',
    kernel: false,
    terminal: false,
    dataPolicy: null,
    toolCalls: [],
    systemLines: [],
    closure: null,
    pause: null,
    deviceRun: null,
    truncated: false,
    provenance: 'recorded',
  });
  const { reminders: _, ...silent } = answer;
  assert.deepEqual(readAssistantRunKernelReadPlane(silent)?.systemLines, []);
  for (const more of [{ ok: false }, { runId: '' }, { kernel: 1 }, { toolCalls: undefined }]) {
    assert.equal(readAssistantRunKernelReadPlane({ ...answer, ...more }), null, JSON.stringify(more));
  }
});

test('only the first rows are looked at, whether or not they read', () => {
  const { toolCalls: most } = ASSISTANT_RUN_KERNEL_READ_PLANE_LIMITS;
  const rows = [null, call(1), ...Array(most - 2).fill(call(1)), call(2)];
  assert.equal(readAssistantRunKernelReadPlane({ ...answer, toolCalls: rows })?.toolCalls.length, 1);
});

test('a system line shows only what Core has words for', () => {
  const values = { percent: 80, ['x'.repeat(41)]: 1, list: [], text: 'x'.repeat(401), none: '' };
  const createdAt = '1970-01-01T00:00:01+00:00';
  assert.deepEqual(readAssistantRunKernelSystemLine({ ...reminder, values, createdAt, seq: 4 }), {
    templateKey: reminder.templateKey,
    values: { percent: 80, none: '' },
    createdAtMs: 1_000,
    seq: 4,
  });
  const templateKey = 'kernel.reminder.failure_redirect';
  assert.deepEqual(readAssistantRunKernelSystemLine({ ...reminder, templateKey })?.values, {});
  assert.equal(readAssistantRunKernelSystemLine({ ...reminder, templateKey: 'constructor' }), null);
});

test('only the id of a run leads to its records', () => {
  assert.equal(assistantRunKernelReadPlanePath('r1'), '/api/chat/runs/r1/kernel-tool-calls');
  for (const id of ['', '..', 'r/1', null]) assert.equal(assistantRunKernelReadPlanePath(id), null, JSON.stringify(id));
});
