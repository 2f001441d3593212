import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  AGENT_RUN_PLAN_STEPS_LIMITS,
  RUN_TIMELINE_FILE_OPS,
  RUN_TIMELINE_LINE_LIMIT,
  RUN_TIMELINE_SOURCE_SEQ_SPACES,
  RUN_TIMELINE_TARGET_KINDS,
} from '../../../core-contracts/factValues.ts';
import { stepEvent } from '../../run-stream/testing/stepEvent.ts';
import {
  readAgentRunCheckResult,
  readAgentRunPlanSteps,
  readRunTimelineApprovalDecision,
  readRunTimelineCommandOutput,
  readRunTimelineConfirmationLink,
  readRunTimelineFileFacts,
  readRunTimelineOrder,
  readRunTimelinePort,
  readRunTimelineTarget,
  readRunTimelineWebPage,
  validEnvelope,
} from './runTimelineFacts.ts';

const hex = 'a'.repeat(32);
const sha = 'b'.repeat(64);
const at = '2026-03-01T10:00:00+08:00';
const op = RUN_TIMELINE_FILE_OPS[0];
const space = RUN_TIMELINE_SOURCE_SEQ_SPACES[0];
const kind = RUN_TIMELINE_TARGET_KINDS[0];
const noPage = { title: null, finalUrl: null, action: null, totalMs: null };
const target = { kind, label: 'src' };
const link = { kind: null, toolCallId: `agent_tool_call_${hex}`, toolStepId: null, confirmationId: null };
const check = {
  stepKey: 's1',
  command: null,
  cwd: null,
  expectExit: null,
  met: false,
  ran: false,
  exitCode: null,
  timedOut: false,
  durationMs: null,
};
const file = { op, bytes: null, addedLines: null, removedLines: null, patchDigest: null, outsideRoot: false };

const cases: [name: string, read: (value: unknown) => unknown, input: unknown, expected: unknown][] = [
  [
    'an unlisted sequence space',
    readRunTimelineOrder,
    { occurredAt: at, startedAt: at, sourceSeq: { space: 'elsewhere', seq: 1 } },
    { occurredAt: at, startedAt: at, sourceSeq: null },
  ],
  [
    'a whole order',
    readRunTimelineOrder,
    { occurredAt: at, sourceSeq: { space, seq: 4, more: 1 } },
    { occurredAt: at, startedAt: null, sourceSeq: { space, seq: 4 } },
  ],
  ['an order without its zone', readRunTimelineOrder, { occurredAt: '2026-03-01T10:00:00' }, null],
  [
    'too many added lines',
    readRunTimelineFileFacts,
    { op, bytes: 3, addedLines: RUN_TIMELINE_LINE_LIMIT + 1, removedLines: 0, patchDigest: sha, outsideRoot: 1 },
    { ...file, bytes: 3, removedLines: 0, patchDigest: sha },
  ],
  ['affectsRun false', readRunTimelineFileFacts, { op, affectsRun: false }, { ...file, affectsRun: false }],
  ['affectsRun as text', readRunTimelineFileFacts, { op, affectsRun: 'no' }, file],
  ['an unknown file operation', readRunTimelineFileFacts, { op: 'toString' }, null],
  ['only a truncation', readRunTimelineCommandOutput, { outputTruncated: true }, null],
  [
    'command output',
    readRunTimelineCommandOutput,
    { outputLines: 0, outputBytes: -1, outputTruncated: true, lines: 9 },
    { lines: 0, bytes: null, truncated: true, processId: null },
  ],
  ['a bare port', readRunTimelinePort, 5173, { port: 5173, processId: null, previewId: null }],
  [
    'a port with its process',
    readRunTimelinePort,
    { port: 3000, processId: `runner_process_${hex}` },
    { port: 3000, processId: `runner_process_${hex}`, previewId: null },
  ],
  ['port 0', readRunTimelinePort, { port: 0 }, null],
  [
    'a decision from an unknown surface',
    readRunTimelineApprovalDecision,
    { approvalId: `runner_approval_${hex}`, result: 'approved', surface: 'fridge', at },
    { approvalId: `runner_approval_${hex}`, result: 'approved', surface: null, at },
  ],
  ['a decision without its result', readRunTimelineApprovalDecision, { approvalId: `runner_approval_${hex}` }, null],
  ['exit code -1', readAgentRunCheckResult, { ...check, exitCode: -1 }, { ...check, exitCode: -1 }],
  ['exit code 256', readAgentRunCheckResult, { ...check, exitCode: 256, ran: 'yes' }, check],
  ['a check without an outcome', readAgentRunCheckResult, { stepKey: 's1' }, null],
  [
    'a page under another scheme',
    readRunTimelineWebPage,
    { title: 'Home', finalUrl: 'file:///etc/passwd' },
    { ...noPage, title: 'Home' },
  ],
  ['a page in capitals', readRunTimelineWebPage, { finalUrl: 'HTTPS://x' }, { ...noPage, finalUrl: 'HTTPS://x' }],
  ['a page without any fact', readRunTimelineWebPage, { title: ' ' }, null],
  ['a target without a digest', readRunTimelineTarget, target, { ...target, labelDigest: null }],
  [
    'a digest of neither form',
    readRunTimelineTarget,
    { ...target, labelDigest: 'x' },
    { ...target, labelDigest: null, labelDigestUnread: true },
  ],
  [
    'a device-local reference',
    readRunTimelineTarget,
    { ...target, labelDigest: `dlr1:${sha}` },
    { ...target, labelDigest: `dlr1:${sha}` },
  ],
  ['a tool step id without a name', readRunTimelineConfirmationLink, { ...link, toolStepId: 'tool.' }, link],
  ['a link without its call', readRunTimelineConfirmationLink, { ...link, toolCallId: null }, null],
  ['no plan steps that read', readAgentRunPlanSteps, [{ stepKey: 'a b', title: 'x' }, null], null],
  [
    'the first of equal plan steps',
    readAgentRunPlanSteps,
    [
      { stepKey: 'a', title: ' x' },
      { stepKey: 'a', title: 'first', titleDigest: sha },
      { stepKey: 'a', title: 'second' },
      { stepKey: 'b', title: 'third', titleDigest: 'x' },
    ],
    [
      { stepKey: 'a', title: 'first', titleDigest: sha },
      { stepKey: 'b', title: 'third' },
    ],
  ],
];

for (const [name, read, input, expected] of cases) {
  test(name, () => assert.deepEqual(read(input), expected));
}

test('a plan keeps its first steps up to the limit, and looks at no more than twice as many', () => {
  const { steps } = AGENT_RUN_PLAN_STEPS_LIMITS;
  const many = Array.from({ length: 2 * steps }, (_, at) => ({ stepKey: `s${at}`, title: 'x' }));
  assert.deepEqual(readAgentRunPlanSteps(many), many.slice(0, steps));
  assert.equal(readAgentRunPlanSteps([...Array(2 * steps).fill(null), ...many]), null);
});

test('the event of a step has exactly its eight keys', () => {
  const event = stepEvent({});
  const { payload: _, ...bare } = event;
  assert.equal(validEnvelope(event), true);
  for (const bad of [{ ...event, ninth: 1 }, bare, { ...event, type: 'run_created' }, { ...event, seq: 0 }]) {
    assert.equal(validEnvelope(bad), false, JSON.stringify(bad));
  }
});
