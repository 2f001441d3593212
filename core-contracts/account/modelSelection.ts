/**
 * A model that a person picked for one run. Core issues the selection for a short time, and it is used up when the model
 * is called.
 */
import { asSent, exact, nullable, type Read, type Report, record, rules } from '../../shared/reading/read.ts';
import { canonical, id, is, like, oneOf, time } from '../../shared/reading/values.ts';
import { ID_FORMS } from '../ids.ts';
import { CATALOG_MODEL_ID, MODEL_ROLES } from './modelValues.ts';
import { ASSISTANT_PRODUCT_FORMS, PRODUCT } from './values.ts';

const runId = like(ID_FORMS.runId);
const modelId = like(CATALOG_MODEL_ID);
const ends = ['consumed', 'expired', 'rejected'] as const;
const picked = {
  requestedModelId: modelId,
  resolvedModelId: modelId,
};
/** Of Core's own rules: a newer one must not make a selection unreadable. */
const versions = {
  catalogVersion: canonical(),
  policyVersion: canonical(),
  routeVersion: canonical(),
  authorizationVersion: canonical(),
};
const lifetime = {
  lifecycle: oneOf(['issued', ...ends]),
  terminalDecision: nullable(oneOf(ends)),
  expiresAt: time,
  createdAt: time,
  consumedAt: nullable(time),
  receiptId: nullable(id('provider_receipt')),
};

interface Lifetime {
  lifecycle: string;
  terminalDecision: string | null;
  consumedAt: string | null;
  receiptId: string | null;
}

function endsOnce({ lifecycle, terminalDecision, consumedAt, receiptId }: Lifetime, report: Report): void {
  const consumed = lifecycle === 'consumed';
  if (terminalDecision !== (lifecycle === 'issued' ? null : lifecycle)) {
    report('Selection lifecycle and terminal decision must agree.', 'terminalDecision');
  }
  if (consumed !== (consumedAt !== null)) report('Consumed selections require one consumedAt fact.', 'consumedAt');
  if (receiptId !== null && !consumed) {
    report('Only consumed selections may reference a provider receipt.', 'receiptId');
  }
}

export const RuntimeModelSelectionBindingV1 = asSent(record({ runId }));

/** Of the maker's other product, for a run in its web workbench. */
export const RuntimeModelSelectionV1 = rules(
  exact({
    type: is('model_routing.selection.v1'),
    selectionId: id('model_selection'),
    contextId: id('context'),
    product: is('veskline'),
    productForm: is('veskline_web_workbench'),
    runtime: RuntimeModelSelectionBindingV1,
    ...picked,
    role: oneOf(MODEL_ROLES),
    decisionSource: is('user_picked'),
    ...versions,
    ...lifetime,
  }),
  endsOnce,
);

export const AssistantModelSelectionV1 = rules(
  exact({
    type: is('model_routing.assistant_selection.v1'),
    selectionId: id('model_selection'),
    contextId: id('context'),
    product: is(PRODUCT),
    productForm: oneOf(ASSISTANT_PRODUCT_FORMS),
    assistant: asSent(record({ conversationId: like(ID_FORMS.conversationId), runId })),
    ...picked,
    role: oneOf([...MODEL_ROLES, 'video']),
    decisionSource: is('user_picked'),
    ...versions,
    ...lifetime,
  }),
  endsOnce,
);
export type AssistantModelSelectionV1 = Read<typeof AssistantModelSelectionV1>;
