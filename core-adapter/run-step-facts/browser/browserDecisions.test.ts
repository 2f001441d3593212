import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  readAssistantRunBrowserDecisionFact,
  readAssistantRunBrowserDecisionFacts,
  readBrowserDecisionSettingsView,
  summarizeBrowserDecisions,
} from './browserDecisions.ts';

const fact = {
  step: 1,
  modelId: 'maker/small',
  resolvedModel: null,
  choice: 'o3',
  confidence: 0.9,
  top3: [{ option: 'o3', probability: 0.9 }],
  latencyMs: 100,
  costMicroUsd: 12,
  outcome: 'chosen',
  optionCount: 7,
  snapshotIncluded: true,
};

test('a decision reads whole, and a list of them without its bad entries', () => {
  const tool = 'browser.click';
  assert.deepEqual(readAssistantRunBrowserDecisionFact({ ...fact, tool }), { ...fact, tool });
  const refused: object[] = [
    { step: 0 },
    { top3: Array(4).fill(fact.top3[0]) },
    { top3: [{ option: 'o3', probability: 2 }] },
    { modelId: undefined },
    { tool: null },
    { prompt: 'x' },
  ];
  for (const more of refused)
    assert.equal(readAssistantRunBrowserDecisionFact({ ...fact, ...more }), null, JSON.stringify(more));
  assert.deepEqual(readAssistantRunBrowserDecisionFacts([fact, null]), [fact]);
  assert.equal(readAssistantRunBrowserDecisionFacts([null]), null);
});

test('decisions sum up by the model that decided most often', () => {
  const by = (resolvedModel: string | null, latencyMs = 100) => ({ ...fact, resolvedModel, latencyMs });
  assert.deepEqual(summarizeBrowserDecisions([[fact], []]), {
    modelId: 'maker/small',
    steps: 1,
    avgLatencyMs: 100,
    fallbacks: 0,
    acts: 1,
  });
  const late = { ...by('b', 2), outcome: 'timeout' };
  assert.deepEqual(
    summarizeBrowserDecisions([
      [by('b', 1), by('a', 1)],
      [by('a', 2), late],
    ]),
    {
      modelId: 'b',
      steps: 4,
      avgLatencyMs: 2,
      fallbacks: 1,
      acts: 2,
    },
  );
  assert.equal(summarizeBrowserDecisions([[{ ...fact, modelId: null }]])?.modelId, null);
  assert.equal(summarizeBrowserDecisions([[], []]), null);
});

test('the settings read when every model of theirs is one', () => {
  const effective = { modelId: null, source: 'none', threshold: 0.5, timeoutMs: 600_000 };
  const view = { effective, laneOn: false, selectableModelIds: ['maker/small'] };
  const answer = { ok: true, settings: { browserDecisionModelId: null, other: 1 }, ...view, other: 1 };
  assert.deepEqual(readBrowserDecisionSettingsView(answer), { browserDecisionModelId: null, ...view });
  const refused: object[] = [
    { selectableModelIds: ['maker/small', ''] },
    { effective: { ...effective, timeoutMs: 600_001 } },
    { settings: {} },
    { ok: 1 },
  ];
  for (const more of refused)
    assert.equal(readBrowserDecisionSettingsView({ ...answer, ...more }), null, JSON.stringify(more));
});
