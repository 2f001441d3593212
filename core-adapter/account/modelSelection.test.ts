import assert from 'node:assert/strict';
import { test } from 'node:test';
import { VESKBRELL_USER_MODEL_OPTIONS_LIMIT } from '../../core-contracts/account/modelValues.ts';
import { modelRoutes } from '../../core-contracts/account/routes.ts';
import { createLocalCore } from '../../stand-ins/core/localCore.ts';
import { createTestDesktop } from '../../stand-ins/core/testDesktop.ts';
import { parseAvailability, parseEffortTierFacts, parseModelOptionExtras } from './modelFacts.ts';
import { modelRoutingRoute, parseVeskBrellModelRoutingResponse } from './modelRouting.ts';
import {
  buildVeskBrellModelSelectionCreateRequest,
  parseVeskBrellModelGroups,
  parseVeskBrellModelSelectionCreateResponse,
  parseVeskBrellModelSelectionOptionsResponse,
} from './modelSelection.ts';

const core = { modelId: 'maker/core', displayLabel: 'Core' };
const own = { modelId: 'maker/own', displayLabel: 'Own', source: 'user' };
const envelope = {
  product: 'veskbrell',
  productForm: 'veskbrell_desktop_shell',
  contextId: 'context_1',
  options: [core],
  autoOrchestrator: { modelId: 'auto', displayLabel: 'Auto', defaultEffortTier: 'deep' },
  mediaDelegates: [],
};
const read = (changes: object = {}, root: object = {}) =>
  parseVeskBrellModelSelectionOptionsResponse({ ok: true, modelSelection: { ...envelope, ...changes }, ...root });
const idsOf = (options: readonly { modelId: string }[]) => options.map(({ modelId }) => modelId);

test('the person’s own models follow Core’s, and one that does not read costs only itself', () => {
  const options = [
    own,
    { ...own, modelId: 7 },
    { ...core, features: ['tools', 'magic', 'tools'] },
    { ...own, ...core },
  ];
  const found = read({ options });
  assert.deepEqual(found.options, [{ ...core, features: ['tools'] }, own]);
  assert.deepEqual(found.mediaCatalog, []);
  assert.deepEqual(found.autoOrchestrator, { modelId: 'auto', displayLabel: 'Auto' });
  assert.deepEqual(idsOf(read({ options: [own], groups: [] }).options), ['maker/own']);
  const many = Array.from({ length: VESKBRELL_USER_MODEL_OPTIONS_LIMIT + 1 }, (_, at) => ({
    ...own,
    modelId: `m/${at}`,
  }));
  assert.equal(
    read({ options: [{ ...own, modelId: 7 }, ...many] }).options.length,
    VESKBRELL_USER_MODEL_OPTIONS_LIMIT - 1,
  );
  const { options: chosen } = read({ autoOrchestrator: 'auto', mediaDelegates: { image: 'a/1' } });
  assert.deepEqual(idsOf(chosen), ['maker/core'], 'what no page uses may have any form');
  assert.throws(() => read({ options: [{ ...core, modelId: 7 }] }), /modelSelection\.options\.0\.modelId/);
  assert.throws(() => read({ options: null }), /options/);
});

test('options count only for the session for which they were asked', () => {
  const refused = { message: 'Core model selection binding is invalid for VeskBrell.' };
  assert.throws(() => read({ product: 'veskline' }), refused);
  assert.throws(() => read({ productForm: 'veskbrell_ios' }), refused);
  const answer = { modelSelection: envelope };
  assert.throws(() => parseVeskBrellModelSelectionOptionsResponse(answer, 'context_2'), refused);
  assert.ok(parseVeskBrellModelSelectionOptionsResponse(answer, 'context_1'));
});

test('facts around the options are read where Core puts them', () => {
  const ofRoot = { selectionResetReason: 'plan_changed', groups: [{ kind: 'image', modelIds: ['a/1'] }] };
  const changes = {
    selectionResetReason: 'model_removed',
    groups: 7,
    modelPolicyModes: ['new'],
    mediaCatalog: [own, { ...core, category: 'video', free: 1 }],
  };
  const found = read(changes, ofRoot);
  assert.deepEqual(
    [found.selectionResetReason, found.groups, found.modelPolicyModes],
    ['plan_changed', ofRoot.groups, undefined],
  );
  assert.deepEqual(found.mediaCatalog, [{ ...core, category: 'video', free: false }]);
  assert.deepEqual(read({ groups: [] }, ofRoot).groups, []);
  assert.equal(read(changes).selectionResetReason, 'model_removed');
});

test('a fact of a model is left out alone when it does not read', () => {
  const tiers = ['standard', 'deep'];
  const fact = { tier: 'deep', sampleCount: 3 };
  const pricing = {
    currency: 'USD',
    unit: 'tokens',
    inputPerMillion: 0.3,
    outputPerMillion: 'x',
    verifiedAt: '2026-07-01',
  };
  const { outputPerMillion: _, ...priced } = pricing;
  for (const [raw, expected] of [
    [{ effortTiers: tiers, defaultEffortTier: 'thinking', hidden: 'yes' }, { effortTiers: tiers }],
    [{ defaultEffortTier: 'deep', effortTierFacts: [fact] }, {}],
    [
      { effortTiers: tiers, effortTierFacts: [{ ...fact, costMultiplier: 0 }] },
      { effortTiers: tiers, effortTierFacts: [fact] },
    ],
    [{ pricing }, { pricing: priced }],
    [{ pricing: { ...pricing, currency: 'EUR' } }, {}],
    [
      { availability: { state: 'sleepy', latencyMs: 3_600_001 } },
      { availability: { state: 'unknown', latencyMs: null, checkedAt: null } },
    ],
    ['model', {}],
  ] as const) {
    assert.deepEqual(parseModelOptionExtras(raw), expected);
  }
  assert.equal(parseAvailability('available'), undefined);
  const facts = [null, { ...fact, sampleCount: 1 }, fact, { ...fact, tier: 'standard' }];
  assert.deepEqual(parseEffortTierFacts(facts, tiers), [{ ...fact, sampleCount: 1 }]);
});

test('a model stands in one group, and a group for each kind', () => {
  const groups = [
    { kind: 'chat', modelIds: ['a/1', 'a/1', 'nomaker'] },
    { kind: 'new', modelIds: ['a/2'] },
    { kind: 'image', modelIds: ['a/2'] },
    { kind: 'chat', modelIds: ['a/3'] },
    { kind: 'video' },
  ];
  assert.deepEqual(parseVeskBrellModelGroups(groups), [
    { kind: 'chat', modelIds: ['a/1', 'a/3'] },
    { kind: 'other', modelIds: ['a/2'] },
  ]);
  assert.equal(parseVeskBrellModelGroups({}), undefined);
});

test('the local Core offers models, and issues the one that was picked for a run', async t => {
  const localCore = await createLocalCore();
  t.after(localCore.close);
  const desktop = createTestDesktop(localCore);
  await desktop.login();
  const { select, options, current } = modelRoutes;
  const offered = parseVeskBrellModelSelectionOptionsResponse(
    (await desktop.ask(options, options.path({ catalog: 'v2', overrides: 'v1' }))).body,
  );
  assert.ok(offered.options.some(option => option.source === 'user'));
  const routing = parseVeskBrellModelRoutingResponse(
    (await desktop.ask(current, current.path())).body,
    offered.contextId,
  );
  assert.equal(modelRoutingRoute(routing, 'general')?.available, true);
  assert.equal(modelRoutingRoute(routing, 'cooking'), null);

  const requestedModelId = 'openai/gpt-6-luna';
  const picked = { requestedModelId, conversationId: 'c1', runId: 'r1' };
  const body = buildVeskBrellModelSelectionCreateRequest({ ...picked, effortTier: 'deep', freeAuto: 1 });
  const answer = (await desktop.ask(select, select.path(), { body })).body;
  const expected = { ...picked, contextId: offered.contextId, transport: 'text' };
  const selection = parseVeskBrellModelSelectionCreateResponse(answer, expected);
  assert.deepEqual([selection.resolvedModelId, selection.effortTier], [requestedModelId, 'deep']);

  const refused = { message: 'Core model selection Assistant binding is invalid.' };
  const changed = (changes: object) => ({ ...answer, selection: { ...answer.selection, ...changes } });
  assert.equal(
    parseVeskBrellModelSelectionCreateResponse(changed({ effortTier: 'x' }), expected).effortTier,
    undefined,
  );
  const used = { lifecycle: 'consumed', terminalDecision: 'consumed', consumedAt: answer.selection.createdAt };
  for (const [sent, wanted] of [
    [answer, { ...expected, runId: 'r2' }],
    [answer, { ...expected, transport: 'video' }],
    [changed({ role: 'video' }), expected],
    [changed(used), expected],
  ] as const) {
    assert.throws(() => parseVeskBrellModelSelectionCreateResponse(sent, wanted), refused, JSON.stringify(sent));
  }
  assert.throws(
    () => parseVeskBrellModelSelectionCreateResponse(answer, { ...expected, contextId: 'context_2' }),
    /VeskBrell/,
  );
});

test('a routing may be that of any client of the product', () => {
  const answer = (productForm: string, product = 'veskbrell') => ({
    modelRouting: { product, productForm, contextId: 'c', routes: [] },
  });
  const refused = { message: 'Core model routing binding is invalid for VeskBrell.' };
  assert.ok(parseVeskBrellModelRoutingResponse(answer('veskbrell_browser_extension')));
  assert.throws(() => parseVeskBrellModelRoutingResponse(answer('veskbrell_web', 'veskline')), refused);
  assert.throws(() => parseVeskBrellModelRoutingResponse(answer('veskbrell_web'), 'd'), refused);
});
