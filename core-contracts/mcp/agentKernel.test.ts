import assert from 'node:assert/strict';
import { test } from 'node:test';
import { issuePlace, type Reader, reasons } from '../../shared/reading/read.ts';
import * as kernel from './agentKernel.ts';

const id = (prefix: string) => `${prefix}_${'0'.repeat(32)}`;
const digest = '0'.repeat(64);
const time = '2026-01-01T00:00:00Z';

const run = {
  type: 'agent_kernel.run.v1',
  runId: id('agent_run'),
  contextId: id('context'),
  domain: 'assistant',
  product: 'veskbrell',
  lifecycle: 'running',
  goalDigest: digest,
  requestedSkills: ['a'],
  requestedTools: [],
  latestEventSeq: 0,
  resultDigest: null,
  failureCode: null,
  createdAt: time,
  updatedAt: time,
  terminalAt: null,
};
const event = {
  type: 'agent_kernel.event.v1',
  eventId: id('agent_event'),
  runId: run.runId,
  seq: 1,
  eventType: 'run.created',
  facts: {},
  factsDigest: digest,
  occurredAt: time,
};
const publicRead = {
  type: 'agent_kernel.public_read.v1',
  readId: id('public_read'),
  runId: run.runId,
  url: 'https://a.example/',
  lifecycle: 'succeeded',
  requestDigest: digest,
  responseDigest: null,
  statusCode: null,
  contentType: 'text/html',
  failureCode: null,
  createdAt: time,
  updatedAt: time,
  completedAt: null,
};
const lease = { leaseId: 'l', leaseToken: 't'.repeat(32), generation: 0, fence: 0 };

test('records of a kernel run', () => {
  const ends = 'Terminal result and failure facts are inconsistent.';
  const waits = 'Waiting checkpoints require one bounded wait reason.';
  const endpoint = 'endpointId MCP invocation requires exactly one endpoint identifier.';
  const done = kernel.AgentKernelWorkerCompletionRequestV1;
  const saved = kernel.AgentKernelWorkerCheckpointRequestV1;
  const invoke = kernel.AgentKernelInvocationRequestV1;
  const rows: [Reader<unknown>, object, string | null][] = [
    [kernel.AgentKernelRunV1, run, null],
    [kernel.AgentKernelRunV1, { ...run, note: 1 }, 'note'],
    [kernel.AgentKernelRunV1, { ...run, runId: `agent_run_${'A'.repeat(32)}` }, 'runId'],
    [kernel.AgentKernelRunV1, { ...run, latestEventSeq: 1.5 }, 'latestEventSeq'],
    [kernel.AgentKernelRunV1, { ...run, requestedSkills: ['a', 'a'] }, 'requestedSkills'],
    [kernel.AgentKernelEventV1, event, null],
    [kernel.AgentKernelEventV1, { ...event, seq: 0 }, 'seq'],
    [kernel.AgentKernelEventV1, { ...event, eventType: 'run.started' }, 'eventType'],
    [kernel.AgentKernelPublicReadV1, publicRead, null],
    [kernel.AgentKernelPublicReadV1, { ...publicRead, statusCode: 600 }, 'statusCode'],
    [kernel.AgentKernelPublicReadV1, { ...publicRead, url: `https://a.example/${'x'.repeat(4_096)}` }, 'url'],
    [done, { ...lease, lifecycle: 'failed' }, ends],
    [done, { ...lease, lifecycle: 'succeeded', failureCode: 'x' }, ends],
    [done, { ...lease, lifecycle: 'cancelled', failureCode: 'x', result: {} }, null],
    [saved, { ...lease, lifecycle: 'waiting', checkpoint: {} }, waits],
    [saved, { ...lease, lifecycle: 'running', checkpoint: {}, waitReason: 'x' }, waits],
    [invoke, { kind: 'mcp', name: 'n' }, endpoint],
    [invoke, { kind: 'tool', name: 'n', endpointId: 'e' }, endpoint],
  ];
  for (const [read, value, expected] of rows) {
    const told = reasons(read, value).map(issue => `${issuePlace(issue)} ${issue.message ?? ''}`.trim());
    assert.deepStrictEqual(told, expected === null ? [] : [expected], JSON.stringify(value).slice(0, 200));
  }
});

test('what is left out of a request and a hydrate', () => {
  assert.deepStrictEqual(kernel.AgentKernelInvocationRequestV1({ kind: 'tool', name: 'n' })?.arguments, {});
  const hydrate = kernel.AgentKernelRunHydrateV1({ run, events: [event], invocations: [] });
  assert.deepStrictEqual([hydrate?.checkpoint, hydrate?.browserPublicReads], [null, []]);
});
