import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  ASSISTANT_RUN_CONCLUSION_VERIFIED_STEP_ID,
  ASSISTANT_RUN_DOCUMENT_PARSED_KEYS,
  ASSISTANT_RUN_DOCUMENT_PARSED_STEP_ID,
  ASSISTANT_RUN_MODEL_SNAPSHOT_STEP_ID,
  ASSISTANT_RUN_MODEL_STEP_BLOCKED_STEP_ID,
  ASSISTANT_RUN_REQUEST_INCLUDED_SOURCES_STEP_ID,
  ASSISTANT_RUN_STEP_MODEL_USED_STEP_ID,
  isAssistantRunAt2StepId,
  keptAssistantRunAt2Payload,
  readAssistantRunAt2Fact,
  readAssistantRunModelPolicySnapshot,
} from './assistantRunAttachmentTaskFacts.ts';

const ids = (count: number, prefix = 'm') => Array.from({ length: count }, (_, at) => `${prefix}${at}`);

const snapshot = { source: 'user', mode: 'controlled_substitution', modelId: 'p/m' };
const readSnapshot = {
  source: 'user',
  modelId: 'p/m',
  effortTier: null,
  effortSupported: null,
  policy: { mode: 'controlled_substitution', policyRef: null, candidates: [], maxPricePerMillionUsd: null, data: null },
  capability: null,
  inheritedFromRunId: null,
  auxiliary: [],
};

test("a run's model policy", () => {
  const read = readAssistantRunModelPolicySnapshot;
  assert.deepEqual(
    read({ ...snapshot, candidates: 'm', maxPricePerMillionUsd: 0, effortSupported: true, effortTier: 'ultra' }),
    readSnapshot,
  );
  assert.equal(read({ ...snapshot, effortSupported: true, effortTier: 'deep' })?.effortSupported, true);
  assert.equal(read({ ...snapshot, source: 'core_auto', modelId: null })?.modelId, null);
  assert.deepEqual(
    read({ ...snapshot, candidates: ['two words', 7, ...ids(10)], maxPricePerMillionUsd: 0.5 })?.policy,
    { ...readSnapshot.policy, candidates: ids(8), maxPricePerMillionUsd: 0.5 },
  );
  assert.deepEqual(read({ ...snapshot, mode: 'fixed', candidates: ids(3) })?.policy.candidates, []);
  const auxiliary = [
    { kind: 'title', runsOn: 'moon' },
    ...ids(9).map(model => ({ kind: 'title', runsOn: 'core', model })),
  ];
  assert.deepEqual(read({ ...snapshot, auxiliary })?.auxiliary, auxiliary.slice(1, 9));
  const refused = [
    { ...snapshot, source: 'core_auto' },
    { ...snapshot, modelId: null },
    { ...snapshot, modelId: undefined, source: 'core_auto' },
    { ...snapshot, mode: 'constructor' },
  ];
  for (const value of refused) assert.equal(read(value), null, JSON.stringify(value));
});

const used = {
  stepId: ASSISTANT_RUN_STEP_MODEL_USED_STEP_ID,
  phase: 'agent',
  stepKey: 's1',
  used: 'p/m',
  requested: null,
  substituted: false,
  capability: 'unknown',
};
const blocked = {
  stepId: ASSISTANT_RUN_MODEL_STEP_BLOCKED_STEP_ID,
  model: 'p/m',
  reasonCode: 'context_too_small',
  mode: 'fixed',
  substitution: 'not_allowed',
};
const source = {
  sourceId: 's',
  documentVersion: 'v1',
  kind: 'pdf',
  parsedOn: 'device',
  strictLocal: false,
  localParse: true,
};
const parsed = { stepId: ASSISTANT_RUN_DOCUMENT_PARSED_STEP_ID, sources: [source] };
const included = {
  stepId: ASSISTANT_RUN_REQUEST_INCLUDED_SOURCES_STEP_ID,
  stepKey: 'verify',
  mode: 'full',
  sourceTextIncluded: true,
  contentStaysLocal: false,
};
const conclusion = {
  stepId: ASSISTANT_RUN_CONCLUSION_VERIFIED_STEP_ID,
  stage: 'final',
  taskKind: 'summary',
  verdict: 'verified',
};

const cases: [name: string, payload: unknown, expected: object | null][] = [
  [
    'the model snapshot',
    { stepId: ASSISTANT_RUN_MODEL_SNAPSHOT_STEP_ID, snapshot, localizedDetail: { zh: '模型', en: 'Model' } },
    { safeCode: 'run_model_snapshot', ...readSnapshot, localizedDetail: { zh: '模型', en: 'Model' } },
  ],
  ['a snapshot that does not read', { stepId: ASSISTANT_RUN_MODEL_SNAPSHOT_STEP_ID, snapshot: {} }, null],
  [
    'the model of an agent step',
    { ...used, role: 'none' },
    { safeCode: 'step_model_used', stepKey: 's1', role: 'execute' },
  ],
  ['the model of a verifying step', { ...used, stepKey: 'verify' }, { role: 'verify' }],
  ['the model of the answer', { ...used, phase: 'provider', stepKey: null }, { stepKey: null, role: 'answer' }],
  ['an answer within a task', { ...used, phase: 'provider', taskId: 'agent_run_1' }, null],
  ['an agent step without its key', { ...used, stepKey: null }, null],
  ['an agent step of no task', { ...used, taskId: null }, null],
  ['a substitution without its rule', { ...used, substituted: true, policyRef: '' }, null],
  ['a substitution', { ...used, substituted: true, policyRef: 'rule:1' }, { substituted: true, policyRef: 'rule:1' }],
  [
    'a blocked step',
    {
      ...blocked,
      required: {
        inputModalities: ['Text', 'image', 'a'.repeat(17), 'text'],
        contextTokens: 5,
        contextWindowTokens: 6,
      },
      actual: { contextTokens: 5, contextWindowTokens: 6, tools: true },
    },
    {
      safeCode: 'run_model_step_blocked',
      stepKey: null,
      role: null,
      required: { inputModalities: ['image', 'text'], contextTokens: 5, tools: null, structuredOutput: null },
      actual: { inputModalities: null, contextTokens: 6, tools: true, structuredOutput: null },
    },
  ],
  ['a fixed model that could be replaced', { ...blocked, substitution: 'no_candidate' }, null],
  ['a replaceable model that may not be', { ...blocked, mode: 'controlled_substitution' }, null],
  ['no parsed source', { ...parsed, sources: [] }, null],
  ['17 parsed sources', { ...parsed, sources: Array(17).fill(source) }, null],
  ['one bad source among good ones', { ...parsed, sources: [source, { ...source, localParse: 1 }] }, null],
  [
    'included sources',
    { ...included, blocks: -1, priority: { cited: 2 }, evidenceIds: ['a b', ...ids(30)] },
    {
      safeCode: 'request_included_sources',
      role: 'verify',
      blocks: null,
      priority: { cited: 2, conditions: null, overview: null },
      evidenceIds: ids(24),
    },
  ],
  ['included sources of no step', { ...included, stepKey: undefined }, null],
  [
    'a conclusion',
    {
      ...conclusion,
      counts: [],
      codes: ['a b', ...ids(20)],
      failedEvidence: [
        { code: 'late', evidenceIds: [...Array(12).fill(''), 'e13'] },
        { code: 'wrong', evidenceIds: ['', 'e2'] },
        { code: 'none' },
        ...Array(13).fill(null),
        { code: 'seventeenth', evidenceIds: ['e'] },
      ],
      subgoals: [{ verdict: 'verified' }, ...ids(5).map(kind => ({ kind, verdict: 'perhaps' }))],
    },
    {
      safeCode: 'conclusion_verified_against_source',
      counts: {
        citations: null,
        verified: null,
        invalid: null,
        partial: null,
        unverified: null,
        system: null,
        delivery: null,
      },
      codes: ids(16),
      failedEvidence: [{ code: 'wrong', evidenceIds: ['e2'] }],
      subgoals: ids(4).map(kind => ({ kind, verdict: null })),
    },
  ],
  ['a conclusion at another stage', { ...conclusion, stage: 'draft' }, null],
  ['another step', { stepId: 'toString' }, null],
];

for (const [name, payload, expected] of cases) {
  test(name, () => {
    const fact = readAssistantRunAt2Fact(payload);
    if (expected) assert.partialDeepStrictEqual(fact, expected);
    else assert.deepEqual([fact, keptAssistantRunAt2Payload(payload)], [null, null]);
  });
}

test('a parsed source', () => {
  const read = (more: object) => {
    const fact = readAssistantRunAt2Fact({ ...parsed, sources: [{ ...source, ...more }] });
    return fact && 'sources' in fact ? fact.sources[0] : undefined;
  };
  const runs = [[5, 3, 1], [3, 3, 1], [1, 2], ...Array(197).fill([1, 1, 1]), [9, 9, 9]];
  assert.deepEqual(read({ blockPages: runs })?.blockPages, [[3, 3, 1], ...Array(197).fill([1, 1, 1])]);
  assert.deepEqual(read({ totalPages: null, pages: { total: 4 } })?.pages, {
    total: null,
    failed: null,
    imageOnly: null,
  });
  assert.deepEqual(read({ pages: { total: 4, failed: 0 } })?.pages, { total: 4, failed: 0, imageOnly: null });
  assert.deepEqual([read({})?.pages, read({})?.blockPages], [null, []]);
  assert.deepEqual(read({ charts: { pending: 1 } })?.charts, null);
});

test("the run's state keeps Core's own values of the listed keys", () => {
  const sources = [{ ...source, fileName: ' a.pdf', newer: 1 }];
  const kept = keptAssistantRunAt2Payload({ newer: 1, sources, taskId: null, publicTitle: 'x', stepId: parsed.stepId });
  assert.deepEqual(kept, { stepId: parsed.stepId, taskId: null, sources });
  assert.deepEqual(
    Object.keys(kept ?? {}),
    ASSISTANT_RUN_DOCUMENT_PARSED_KEYS.filter(key => key in (kept ?? {})),
  );
  assert.deepEqual([isAssistantRunAt2StepId(parsed.stepId), isAssistantRunAt2StepId('constructor')], [true, false]);
});
