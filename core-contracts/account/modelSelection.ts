/**
 * A model that a person picked for one run. Core issues the selection for a short time, and it is used up when the model
 * is called.
 */
import { exact, nullable, type Read, type Report, rules } from '../../shared/reading/read.ts';
import { id, is, like, oneOf, time } from '../../shared/reading/values.ts';
import { ID_FORMS } from '../ids.ts';
import {
  ASSISTANT_CATALOG_VERSION,
  ASSISTANT_MODEL_SELECTION_V1_AUTHORIZATION_VERSION,
  ASSISTANT_MODEL_SELECTION_V1_ROUTE_VERSION,
  ASSISTANT_PROVIDER_POLICY_VERSION,
  CATALOG_MODEL_ID,
  MODEL_ROLES,
  MODEL_ROUTING_V2_CATALOG_VERSION,
  MODEL_ROUTING_V2_POLICY_VERSION,
  MODEL_SELECTION_V1_AUTHORIZATION_VERSION,
  MODEL_SELECTION_V1_ROUTE_VERSION,
} from './modelValues.ts';
import { ASSISTANT_PRODUCT_FORMS, PRODUCT } from './values.ts';

const runId = like(ID_FORMS.runId);
const modelId = like(CATALOG_MODEL_ID);
const ends = ['consumed', 'expired', 'rejected'] as const;
const picked = {
  requestedModelId: modelId,
  resolvedModelId: modelId,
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

/** Of the maker's other product, for a run in its web workbench. */
export const RuntimeModelSelectionV1 = rules(
  exact({
    type: is('model_routing.selection.v1'),
    selectionId: id('model_selection'),
    contextId: id('context'),
    product: is('veskline'),
    productForm: is('veskline_web_workbench'),
    runtime: exact({ runId }),
    ...picked,
    role: oneOf(MODEL_ROLES),
    decisionSource: is('user_picked'),
    catalogVersion: is(MODEL_ROUTING_V2_CATALOG_VERSION),
    policyVersion: is(MODEL_ROUTING_V2_POLICY_VERSION),
    routeVersion: is(MODEL_SELECTION_V1_ROUTE_VERSION),
    authorizationVersion: is(MODEL_SELECTION_V1_AUTHORIZATION_VERSION),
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
    assistant: exact({ conversationId: like(ID_FORMS.conversationId), runId }),
    ...picked,
    role: oneOf([...MODEL_ROLES, 'video']),
    decisionSource: is('user_picked'),
    catalogVersion: oneOf([ASSISTANT_CATALOG_VERSION]),
    policyVersion: oneOf([ASSISTANT_PROVIDER_POLICY_VERSION]),
    routeVersion: is(ASSISTANT_MODEL_SELECTION_V1_ROUTE_VERSION),
    authorizationVersion: is(ASSISTANT_MODEL_SELECTION_V1_AUTHORIZATION_VERSION),
    ...lifetime,
  }),
  endsOnce,
);
export type AssistantModelSelectionV1 = Read<typeof AssistantModelSelectionV1>;
