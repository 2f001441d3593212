import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  readAssistantRunDeviceSummaryAfterStop,
  withholdAssistantRunResponseRelation,
} from './assistantRunRelation.ts';

test('what a newer Core adds to a run comes off its record', () => {
  const run = { runId: 'r', status: 'failed' };
  const summary = { blockIndex: 0, callIndex: 0, attemptGeneration: 1, text: 'thought', source: 'model' };
  const sent = { ...run, attemptOf: 'r0', supersedesRunId: 'r', cancelSource: 7, thinkingSummaries: [summary, null] };
  const { body, relation } = withholdAssistantRunResponseRelation({ ok: true, run: sent });
  assert.deepEqual(body, { ok: true, run });
  assert.equal(relation?.attemptOf, 'r0');
  assert.equal(relation?.thinkingSummaries?.length, 1);
  assert.deepEqual(Object.keys(relation ?? {}), ['attemptOf', 'thinkingSummaries']);

  for (const plain of [{ ok: true, run }, { run: [] }, null]) {
    assert.deepEqual(
      withholdAssistantRunResponseRelation(plain),
      { body: plain, relation: null },
      JSON.stringify(plain),
    );
    assert.equal(withholdAssistantRunResponseRelation(plain).body, plain);
  }
});

test('documents on a device are told with a run', () => {
  const document = (digit: string) => ({ refId: `device_local_ref_${digit.repeat(32)}`, format: 'pdf', byteLength: 1 });
  const told = (...deviceLocalAttachments: unknown[]) =>
    withholdAssistantRunResponseRelation({ run: { runId: 'r', deviceLocalAttachments } }).relation;
  const unread = [
    { ...document('1'), path: '/x' },
    { ...document('1'), byteLength: 0 },
    { ...document('1'), format: 'exe' },
  ];
  assert.deepEqual(told(...unread, document('2')), { deviceLocalAttachments: [document('2')] });
  assert.equal(told(...unread), null);
  assert.equal(told(...Array(32).fill(null), document('2')), null);
});

test('the late summary of a stopped device run is read whole or not at all', () => {
  const summary = { text: null, state: 'stopped', terminalCode: null, reportedAt: '2026-01-01T00:00:00Z' };
  assert.deepEqual(readAssistantRunDeviceSummaryAfterStop(summary), summary);
  for (const change of [{ text: '' }, { more: 1 }, { reportedAt: 'now' }, { terminalCode: 'no code!' }]) {
    assert.equal(readAssistantRunDeviceSummaryAfterStop({ ...summary, ...change }), null, JSON.stringify(change));
  }
});
