import assert from 'node:assert/strict';
import { test } from 'node:test';
import { reasons } from '../../shared/reading/read.ts';
import { AssistantModelSelectionV1, RuntimeModelSelectionV1 } from './modelSelection.ts';

const hex = 'a'.repeat(32);
const at = '2026-07-01T00:00:00Z';
const issued = {
  selectionId: `model_selection_${hex}`,
  contextId: `context_${hex}`,
  requestedModelId: 'maker/model',
  resolvedModelId: 'maker/model',
  role: 'general',
  decisionSource: 'user_picked',
  lifecycle: 'issued',
  terminalDecision: null,
  expiresAt: at,
  createdAt: at,
  consumedAt: null,
  receiptId: null,
};
const runtime = {
  ...issued,
  type: 'model_routing.selection.v1',
  product: 'veskline',
  productForm: 'veskline_web_workbench',
  runtime: { runId: 'r1', later: 'kept' },
  catalogVersion: 'model_catalog.v2',
  policyVersion: 'model_policy.v2',
  routeVersion: 'model_selection_route.v1',
  authorizationVersion: 'model_selection_authorization.v1',
};
const assistant = {
  ...issued,
  type: 'model_routing.assistant_selection.v1',
  product: 'veskbrell',
  productForm: 'veskbrell_desktop_macos',
  assistant: { conversationId: 'c1', runId: 'r1', later: 'kept' },
  catalogVersion: 'assistant_catalog.v1',
  policyVersion: 'assistant_provider_policy.v1',
  routeVersion: 'assistant_model_selection_route.v1',
  authorizationVersion: 'assistant_model_selection_authorization.v1',
};

const consumed = { lifecycle: 'consumed', terminalDecision: 'consumed', consumedAt: at };
const receipt = { receiptId: `provider_receipt_${hex}` };
const expired = { lifecycle: 'expired', terminalDecision: 'expired' };
for (const [name, changes, places] of [
  ['just issued', {}, []],
  ['decided by newer rules', { policyVersion: 'p9', routeVersion: 'r9' }, []],
  ['used', consumed, []],
  ['used, with a receipt', { ...consumed, ...receipt }, []],
  ['expired', expired, []],
  ['used at no time', { ...consumed, consumedAt: null }, ['consumedAt']],
  ['expired as used', { ...expired, terminalDecision: 'consumed' }, ['terminalDecision']],
  ['expired with a receipt', { ...expired, ...receipt }, ['receiptId']],
  [
    'issued and over',
    { terminalDecision: 'expired', consumedAt: at, ...receipt },
    ['terminalDecision', 'consumedAt', 'receiptId'],
  ],
  ['an id in capitals', { selectionId: `model_selection_${hex.toUpperCase()}` }, ['selectionId']],
  ['an id too long', { selectionId: `model_selection_${hex}a` }, ['selectionId']],
  ['a further key', { note: 1 }, ['']],
] as const) {
  test(`a selection that is ${name}`, () => {
    for (const [shape, selection] of [
      [RuntimeModelSelectionV1, runtime],
      [AssistantModelSelectionV1, assistant],
    ] as const) {
      const changed = { ...selection, ...changes };
      assert.deepEqual(
        places.length === 0 ? [] : reasons(shape, changed).map(({ path }) => path.join('.')),
        [...places],
        String(shape),
      );
      assert.deepEqual(shape(changed), places.length === 0 ? changed : undefined, String(shape));
    }
  });
}

test('only a chat picks a model for a video', () => {
  assert.ok(AssistantModelSelectionV1({ ...assistant, role: 'video' }));
  assert.equal(RuntimeModelSelectionV1({ ...runtime, role: 'video' }), undefined);
});
