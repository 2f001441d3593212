/** The models that a person prefers: for new chats, for one chat, and for the subtasks that an agent hands off. */
import type { EffortTier } from '../../core-contracts/account/effortTiers.ts';
import {
  MODEL_ROUTING_PREFERENCE_UNAVAILABLE_REASONS,
  SUBTASK_EFFORT_LEVELS,
} from '../../core-contracts/account/modelValues.ts';
import { modelRoutes } from '../../core-contracts/account/routes.ts';
import { ID_FORMS } from '../../core-contracts/ids.ts';
import type { AnyRoute, Method } from '../../core-contracts/routes.ts';
import {
  defaulted,
  exact,
  isRecord,
  nullable,
  optional,
  orNull,
  own,
  type Read,
  record,
  where,
} from '../../shared/reading/read.ts';
import { bool, count, int, is, like, oneOf, text } from '../../shared/reading/values.ts';
import { catalogModelId, effortTier } from './modelFacts.ts';

const conversationId = like(ID_FORMS.conversationId);
const subtaskEffort = oneOf(SUBTASK_EFFORT_LEVELS);

const modelPreference = where(
  exact({
    modelId: catalogModelId,
    freeAuto: defaulted<boolean>(is(true), () => false),
    effortTier: defaulted<EffortTier | null>(effortTier, () => null),
    revision: int(1),
    updatedAt: where(text(), sent => !Number.isNaN(Date.parse(sent))),
    available: bool,
    unavailableReason: nullable(oneOf(MODEL_ROUTING_PREFERENCE_UNAVAILABLE_REASONS)),
  }),
  ({ available, unavailableReason }) => available === (unavailableReason === null),
);
export type ModelPreference = Read<typeof modelPreference>;

const preferences = exact({ type: is('model_routing.preferences.v1'), newChatDefault: nullable(modelPreference) });
const conversationPreference = exact({
  type: is('model_routing.conversation_preference.v1'),
  conversationId,
  preference: nullable(modelPreference),
});

const layer = record({
  subtaskModel: nullable(catalogModelId),
  subtaskEffort: nullable(subtaskEffort),
  revision: count,
  modelAvailable: bool,
});
const delegation = record({
  ok: is(true),
  type: is('settings.delegation.v1'),
  conversationId: defaulted(nullable(conversationId), () => null),
  account: layer,
  /** What one chat does otherwise. */
  conversation: defaulted(nullable(layer), () => null),
  effective: record({
    subtaskModel: nullable(catalogModelId),
    subtaskEffort,
    modelSource: oneOf(['main', 'account', 'conversation']),
    effortSource: oneOf(['default', 'account', 'conversation']),
  }),
});
export type DelegationSettings = Read<typeof delegation>;

export const readModelRoutingModelPreference = orNull(modelPreference);
export const readModelRoutingPreferences = orNull(preferences);
export const delegationLayer = orNull(layer);
export const readDelegationSettings = orNull(delegation);

export function readModelRoutingConversationPreference(answer: unknown, expectedConversationId?: string) {
  const read = conversationPreference(answer);
  const other = expectedConversationId !== undefined && read?.conversationId !== expectedConversationId;
  return read && !other ? read : null;
}

export interface ModelPreferenceInput {
  modelId?: unknown;
  freeAuto?: unknown;
  effortTier?: unknown;
}

/** Null for what is no preference. */
export function buildModelRoutingPreferencePut({ modelId: sent, freeAuto, effortTier: tier }: ModelPreferenceInput) {
  const modelId = catalogModelId(sent);
  const read = tier ? effortTier(tier) : null;
  if (modelId === undefined || read === undefined) return null;
  return { modelId, ...(freeAuto === true && { freeAuto }), ...(read && { effortTier: read }) };
}

const delegationChange = where(
  exact({
    /** Null goes back to what holds without it. */
    subtaskModel: optional(nullable(catalogModelId)),
    subtaskEffort: optional(nullable(subtaskEffort)),
    /** Of the settings that the person saw when they changed them. */
    expectedRevision: optional(count),
  }),
  change => change.subtaskModel !== undefined || change.subtaskEffort !== undefined,
);
export const delegationSettingsPutBody = orNull(delegationChange);

/** A request about models, as it goes to Core. */
export interface ModelRoutingCall {
  method: Method;
  /** At the BFF. */
  path: string;
  body?: object;
}

const { preferences: all, newChatDefault, conversationPreference: ofChat, delegation: subtasks } = modelRoutes;

/** What the window asks about preferences, as the request that Core takes; null for anything else. */
export function modelRoutingPreferenceBffRequest(request: unknown): ModelRoutingCall | null {
  if (!isRecord(request)) return null;
  const { method, scope, body } = request;
  const ids = { conversationId: own(request, 'conversationId') };
  switch (scope) {
    case 'all':
      return call(all, {}, method, null);
    case 'new_chat_default':
      return call(newChatDefault, {}, method, preferenceIn(body));
    case 'conversation':
      return call(ofChat, ids, method, preferenceIn(body));
    case 'subtask': {
      if (method !== 'PUT' && body !== undefined && body !== null) return null;
      const route = ids.conversationId === undefined ? subtasks : modelRoutes.conversationDelegation;
      return call(route, ids, method, delegationSettingsPutBody(body));
    }
    default:
      return null;
  }
}

function preferenceIn(body: unknown) {
  if (!isRecord(body)) return null;
  const tier = own(body, 'effortTier');
  return buildModelRoutingPreferencePut({
    modelId: own(body, 'modelId'),
    freeAuto: own(body, 'freeAuto'),
    effortTier: typeof tier === 'string' ? tier : null,
  });
}

/** Only a PUT has a body, and none goes without. */
function call(route: AnyRoute, ids: object, sent: unknown, body: object | null): ModelRoutingCall | null {
  const method = route.methods.find(one => one === sent);
  const path = route.pathOrNull({ ...ids });
  if (!method || path === null || (method === 'PUT' && !body)) return null;
  return { method, path, ...(method === 'PUT' && body && { body }) };
}
