import assert from 'node:assert/strict';
import { test } from 'node:test';
import { issuePlace, type Reader, reasons } from '../../../shared/reading/read.ts';
import { DeviceNodeTaskV1 } from './deviceNodeTask.ts';
import { RuntimeModelInvocationResponseV1, RuntimeModelInvocationV1 } from './modelInvocation.ts';
import * as research from './researchGrounding.ts';

const id = (prefix: string) => `${prefix}_${'0'.repeat(32)}`;
const digest = '0'.repeat(64);
const time = '2026-01-01T00:00:00Z';

/** Each changed record is refused at the place that is named, or at none. */
function table(read: Reader<unknown>, good: object, cases: [change: object, at: string | null][]) {
  for (const [change, at] of [[{}, null] as const, ...cases]) {
    const told = reasons(read, { ...good, ...change }).map(issue => issue.message ?? issuePlace(issue));
    assert.deepStrictEqual(told, at === null ? [] : [at], JSON.stringify(change));
  }
}

test('work for devices, model calls and research', () => {
  const task = {
    type: 'device_node.task.v1',
    taskId: 't',
    operationId: 'o',
    contextId: id('context'),
    product: 'veskbrell',
    nodeId: 'n',
    capability: 'c',
    argumentsDigest: digest,
    authorizationVersion: 'device-authorization-v12',
    confirmationId: 'c',
    lifecycle: 'queued',
    generation: 0,
    fence: 0,
    expiresAt: time,
    receiptId: null,
    failureCode: null,
    createdAt: time,
    updatedAt: time,
    terminalAt: null,
  };
  table(DeviceNodeTaskV1, task, [
    [{ authorizationVersion: 'device-authorization-v' }, 'authorizationVersion'],
    [{ authorizationVersion: 'device-authorization-v1a' }, 'authorizationVersion'],
    [{ note: 1 }, 'note'],
  ]);

  const invocation = {
    type: 'runtime.model_invocation.v1',
    runtime: { runId: 'r:1' },
    lifecycle: 'succeeded',
    output: {},
    selectedModelId: 'maker/model',
    decisionSource: 'core_managed',
    receiptId: id('provider_receipt'),
    modelSelectionId: null,
  };
  const source = 'Runtime model selection and decision source are inconsistent.';
  table(RuntimeModelInvocationV1, invocation, [
    [{ modelSelectionId: id('model_selection') }, source],
    [{ decisionSource: 'user_picked' }, source],
  ]);
  table(RuntimeModelInvocationResponseV1, { ok: true, route: '/v1/runtime/runs/r%3A1/execute', invocation }, [
    [{ route: '/v1/runtime/runs/r:1/execute' }, 'Runtime model invocation route does not match its run.'],
  ]);

  const claim = {
    type: 'research_grounding.claim.v1',
    claimId: 'c',
    researchId: id('research'),
    ordinal: 1,
    statement: 's',
    confidence: 'high',
    citationIds: ['s'],
  };
  table(research.ResearchGroundingClaimV1, claim, [
    [{ citationIds: [] }, 'citationIds'],
    [{ ordinal: 0 }, 'ordinal'],
  ]);
  const found = {
    uri: 'https://a.example/',
    title: 't',
    publisher: '',
    retrievedAt: time,
    contentDigest: digest,
    excerpt: '',
  };
  table(
    research.ResearchGroundingSourceV1,
    { type: 'research_grounding.source.v1', sourceId: 's', researchId: id('research'), ...found },
    [[{ uri: 'a.example' }, 'uri']],
  );
  const report = {
    lifecycle: 'succeeded',
    leaseToken: 't'.repeat(32),
    sources: [found],
    claims: [],
    summaryDigest: null,
    failureCode: null,
  };
  table(research.ResearchGroundingWorkerCompleteRequestV1, report, [
    [{ leaseToken: 't'.repeat(31) }, 'leaseToken'],
    [{ lifecycle: 'cancelled' }, 'lifecycle'],
  ]);
});
