import assert from 'node:assert/strict';
import { test } from 'node:test';
import { installAssistantRunDiagnosticsSink } from '../fact-forms/assistantRunDiagnostics.ts';
import { parseDurableEvent } from '../run-stream/state/assistantRunEventReader.ts';
import { stepEvent } from '../run-stream/testing/stepEvent.ts';
import {
  dedupeAssistantResearchCitations,
  dropInvalidResearchBrowserTaskIds,
  parseAssistantRunResearchEvent,
  readAssistantRunResearchStep,
  summarizeAssistantRunResearch,
} from './researchFacts.ts';

const browserTaskId = `browser_task_${'a'.repeat(32)}`;
const url = 'https://example.com/tides';
const step = (name: string, facts: object = {}) => ({
  stepId: `research.${name}`,
  phase: 'research',
  status: 'completed',
  ...facts,
});
const citation = (citationId: string, facts: object = {}) => ({
  citationId,
  url: `${url}/${citationId}`,
  title: 'Tides',
  quote: '',
  fetchedAt: null,
  browserTaskId: null,
  ...facts,
});

test('a research step keeps what reads of it', () => {
  const view = { status: 'completed', attemptGeneration: null };
  const nothing = { url: null, title: null, fetchedAt: null, httpStatus: null, engine: null, textChars: null };
  const unread = { order: null, ...nothing, failureCode: null, costMicroUsd: null, browserTaskId: null };
  const cases: [object, object | null][] = [
    [step('plan'), { stepId: 'research.plan', ...view, maxPages: null, candidates: [], selectedCount: null }],
    [step('read', { source: 7, order: 21 }), { stepId: 'research.read', ...view, ...unread }],
    [
      step('read', { order: 0, source: { url, title: '  ', httpStatus: 404, engine: 'http', textChars: 60_001 } }),
      { stepId: 'research.read', ...view, ...unread, order: 0, url, httpStatus: 404, engine: 'http' },
    ],
    [step('synthesize'), { stepId: 'research.synthesize', ...view, sourceCount: null, citations: [] }],
    [step('plan', { phase: 'agent' }), null],
    [step('plan', { status: 'dreaming' }), null],
    [step('dream'), null],
  ];
  for (const [payload, read] of cases)
    assert.deepEqual(readAssistantRunResearchStep(payload), read, JSON.stringify(payload));

  const found = [
    { url: 'ftp://example.com' },
    ...Array.from({ length: 10 }, (_, at) => ({ url: `${url}${at}`, title: ' ' })),
  ];
  const plan = readAssistantRunResearchStep(step('plan', { candidates: found }));
  assert.ok(plan?.stepId === 'research.plan');
  assert.deepEqual([plan.candidates.length, plan.candidates[0]?.title], [9, ' ']);
  const cited = [{ ...citation('a'), title: 'x'.repeat(501) }, citation('b', { url: 'file:///b' }), citation('a')];
  const answer = readAssistantRunResearchStep(step('synthesize', { citations: cited }));
  assert.deepEqual(answer?.stepId === 'research.synthesize' && answer.citations, [citation('a', { title: '' })]);
});

test('a page is cited once', () => {
  const same = ['https://Example.com/a', 'https://example.com/A/', 'https://example.com/a#there'];
  const cited = [
    ...same.map((one, at) => citation(`${at}`, { url: one })),
    citation('0', { url: 'https://example.com/b' }),
  ];
  assert.deepEqual(dedupeAssistantResearchCitations(cited), [cited[0]]);
});

test('a browser task that cannot be one costs only itself', t => {
  const read = stepEvent(step('read', { browserTaskId: null }));
  assert.deepEqual(dropInvalidResearchBrowserTaskIds(read), { event: stepEvent(step('read')), dropped: 1 });
  const good = stepEvent(step('read', { browserTaskId }));
  assert.equal(dropInvalidResearchBrowserTaskIds(good).event, good);

  const told: string[] = [];
  t.after(installAssistantRunDiagnosticsSink(({ reason, stepId }) => told.push(`${reason} ${stepId}`)));
  const { browserTaskId: _, ...bare } = citation('b');
  const citations = [citation('a', { browserTaskId }), citation('b', { browserTaskId: 'task' }), 7];
  const event = stepEvent(step('synthesize', { citations }));
  const kept = stepEvent(step('synthesize', { citations: [citations[0], bare, 7] }));
  assert.deepEqual(dropInvalidResearchBrowserTaskIds(event), { event: kept, dropped: 1 });
  assert.deepEqual(parseDurableEvent(event), kept);
  assert.deepEqual(told, ['invalid_research_browser_task_id research.synthesize']);
  assert.equal(parseAssistantRunResearchEvent(kept), kept);
});

test('a summary tells of the newest attempt only', () => {
  let seq = 0;
  const event = (name: string, facts: object = {}, more: object = {}) =>
    stepEvent(step(name, { attemptGeneration: 2, ...facts }), { seq: ++seq, ...more });
  const page = (order: number | undefined, facts: object = {}) => event('read', { order, ...facts });
  const events = [
    event('plan', { candidates: [{ url }], selectedCount: 1 }),
    event('plan', { attemptGeneration: 1, selectedCount: 8 }),
    event('plan', { attemptGeneration: undefined, selectedCount: 8 }),
    page(2, { status: 'started' }),
    page(1, { costMicroUsd: 5 }),
    page(2, { status: 'failed', costMicroUsd: 2 }),
    page(undefined),
    page(undefined),
    event('synthesize', { sourceCount: 2 }),
    event('synthesize', { status: 'started' }),
    event('plan', { selectedCount: 7 }, { runId: 'another' }),
  ];
  const summary = summarizeAssistantRunResearch('r', events);
  assert.deepEqual(summary?.plan, { status: 'completed', maxPages: null, candidateCount: 1, selectedCount: 1 });
  assert.deepEqual(
    summary.reads.map(read => [read.order, read.status]),
    [
      [null, 'completed'],
      [null, 'completed'],
      [1, 'completed'],
      [2, 'failed'],
    ],
  );
  assert.deepEqual([summary.readCompleted, summary.readFailed, summary.costMicroUsd], [3, 1, 7]);
  assert.deepEqual(summary.synthesize, { status: 'completed', sourceCount: 2, citations: [] });
  assert.deepEqual(summarizeAssistantRunResearch('r', events.toReversed()), summary);

  const failed = summarizeAssistantRunResearch('r', [...events, event('synthesize', { status: 'failed' })]);
  assert.equal(failed?.synthesize?.status, 'failed');
  assert.equal(summarizeAssistantRunResearch('r', [stepEvent({ stepId: 'document.render' })]), null);
});
