import assert from 'node:assert/strict';
import { test } from 'node:test';
import { stepEvent } from '../../run-stream/testing/stepEvent.ts';
import { parseAssistantRunGroundingEvent, summarizeAssistantRunGrounding } from './grounding.ts';

const memory = { memoryId: '0a0a0a0a-0000-4000-8000-0a0a0a0a0a0a', kind: 'fact', scope: 'user' };
const used = { ...memory, channel: 'pinned', score: 0.5 };
const citation = { citationId: 'c1', sourceId: 's1', chunkId: 'k1', ordinal: 0, channel: 'keyword', score: 12.5 };
const memories = { recallEnabled: true, used: [used], saved: [memory] };
const retrieval = { mode: 'hybrid', fallbackReason: null, citations: [citation] };
const grounding = {
  stepId: 'context.grounding',
  phase: 'context',
  status: 'completed',
  publicTitle: 'Memory and sources',
  publicDetail: 'VeskBrell recalled memories and retrieved knowledge for this answer.',
  safeCode: 'context_grounding',
  modelProfileId: 'general',
  provider: 'vesk_core',
  order: 0,
  eventSeq: 0,
  attemptGeneration: 1,
  memory: memories,
  retrieval,
};

test('a step about grounding is sound as a whole, and only citations of a new channel are left out', () => {
  const event = stepEvent(grounding);
  assert.equal(parseAssistantRunGroundingEvent(event), event);
  const legacy = 'Vesk Core recalled memories and retrieved knowledge for this answer.';
  assert.equal(
    parseAssistantRunGroundingEvent(stepEvent({ ...grounding, publicDetail: legacy }))?.payload.publicDetail,
    legacy,
  );

  const telepathy = { ...citation, channel: 'telepathy' };
  const mixed = stepEvent({ ...grounding, retrieval: { ...retrieval, citations: [telepathy, citation, telepathy] } });
  assert.deepEqual(parseAssistantRunGroundingEvent(mixed), event);

  const many = <T>(one: T, count: number) => Array.from({ length: count }, () => one);
  const refused: object[] = [
    { memory: { ...memories, used: many(used, 33) } },
    { memory: { ...memories, saved: many(memory, 5) } },
    { memory: { ...memories, used: [{ ...used, channel: 'telepathy' }] } },
    { retrieval: { ...retrieval, citations: many(citation, 33) } },
    { retrieval: { ...retrieval, citations: [{ ...citation, channel: 'Tele pathy' }] } },
    { retrieval: { ...retrieval, mode: 'vector' } },
    { publicDetail: 'It went well.' },
    { weather: 'fine' },
  ];
  for (const more of refused)
    assert.equal(parseAssistantRunGroundingEvent(stepEvent({ ...grounding, ...more })), null, JSON.stringify(more));
  assert.equal(parseAssistantRunGroundingEvent({ ...event, ninth: 1 }), null);
});

test('a run stands on what its newest attempt had', () => {
  const attempt = (attemptGeneration: number, seq: number, mode: string, more: object = {}) =>
    stepEvent({ ...grounding, attemptGeneration, retrieval: { ...retrieval, mode } }, { seq, ...more });
  const events = [
    attempt(2, 3, 'keyword'),
    attempt(2, 4, 'none'),
    attempt(1, 9, 'hybrid'),
    attempt(3, 1, 'hybrid', { runId: 'other' }),
  ];
  assert.deepEqual(summarizeAssistantRunGrounding('r', events), {
    runId: 'r',
    recallEnabled: true,
    memoriesUsed: [used],
    memoriesSaved: [memory],
    citations: [citation],
    retrievalMode: 'none',
    fallbackReason: null,
  });
  assert.equal(summarizeAssistantRunGrounding('nobody', events), null);
});
