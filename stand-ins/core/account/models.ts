import {
  ASSISTANT_CATALOG_VERSION,
  ASSISTANT_MODEL_SELECTION_V1_AUTHORIZATION_VERSION,
  ASSISTANT_MODEL_SELECTION_V1_ROUTE_VERSION,
  ASSISTANT_PROVIDER_POLICY_VERSION,
  VESKBRELL_CATALOG_SEARCH_TYPE,
  VESKBRELL_MODEL_CATALOG_SCHEMA_VERSION,
  VESKBRELL_USER_MODEL_AVAILABILITY_TYPE,
  VESKBRELL_USER_MODEL_LIMITS,
  VESKBRELL_USER_MODELS_TYPE,
} from '../../../core-contracts/account/modelValues.ts';
import { modelRoutes } from '../../../core-contracts/account/routes.ts';
import { PRODUCT } from '../../../core-contracts/account/values.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import { type AskedByUser, hex, iso } from '../server/accounts.ts';
import { ok, Reply, refuse, serve } from '../server/handlers.ts';

export const MODELS = [
  { modelId: 'deepseek/deepseek-v4.1-flash', displayLabel: 'DeepSeek V4.1 Flash', category: 'chat' },
  { modelId: 'openai/gpt-6-luna', displayLabel: 'GPT-6 Luna', category: 'reasoning' },
  { modelId: 'openai/gpt-6-luna-pro', displayLabel: 'GPT-6 Luna Pro', category: 'reasoning' },
  { modelId: 'xiaomi/mimo-v2.6-flash', displayLabel: 'MiMo V2.6 Flash', category: 'chat' },
] as const;

const PRICES = {
  chat: { inputPerMillion: 0.14, outputPerMillion: 0.28 },
  reasoning: { inputPerMillion: 2, outputPerMillion: 8 },
} as const;
const EFFORT_FACTS = [
  { tier: 'standard', sampleCount: 900, latencyClass: 'fast', costMultiplier: 1 },
  { tier: 'thinking', sampleCount: 400, latencyClass: 'medium', costMultiplier: 2.5 },
  { tier: 'deep', sampleCount: 90, latencyClass: 'slow', costMultiplier: 6 },
] as const;

export const IMAGE_MODELS = [
  { modelId: 'openai/gpt-image-3', displayLabel: 'GPT Image 3', category: 'image' },
  { modelId: 'google/picasso-2', displayLabel: 'Picasso 2', category: 'image' },
] as const;

/** An outside catalog from which a person adds models of their own. */
const CATALOG = Array.from({ length: 60 }, (_, at) => ({
  modelId: `studio-${at % 6}/model-${at + 1}`,
  name: `Studio ${at % 6} Model ${at + 1}`,
  provider: `studio-${at % 6}`,
  contextWindow: 32_000 * ((at % 4) + 1),
  modalities: ['text'],
  kind: 'chat',
  origin: 'catalog',
}));

interface Preference {
  modelId: string;
  freeAuto?: true;
  effortTier?: string;
  revision: number;
  updatedAt: string;
  available: boolean;
  unavailableReason: string | null;
}
interface Delegation {
  subtaskModel: string | null;
  subtaskEffort: string | null;
  revision: number;
}

const NO_DELEGATION: Delegation = { subtaskModel: null, subtaskEffort: null, revision: 0 };

export function modelHandlers({ accounts, clock, records }: Core) {
  const preferences = records.listed<Preference>('model-preferences');
  const delegations = records.listed<Delegation>('model-delegation');
  const orders = records.listed<string[]>('model-orders');
  const labels = records.listed<string>('model-labels');

  const binding = ({ account, session }: AskedByUser) => ({
    product: PRODUCT,
    productForm: session.productForm,
    contextId: account.contextId,
  });
  const available = () => ({ state: 'available', latencyMs: 420, checkedAt: iso(clock.now()) });
  const labelKey = (userId: string, modelId: string) => `${userId} ${modelId}`;
  const userModels = (userId: string) =>
    (orders.get(userId) ?? CATALOG.slice(0, 3).map(one => one.modelId)).flatMap(modelId => {
      const found = CATALOG.find(one => one.modelId === modelId);
      return found ? [{ ...found, displayLabel: labels.get(labelKey(userId, modelId)) ?? found.name }] : [];
    });

  const toldUserModels = ({ account }: AskedByUser) =>
    new Reply(200, {
      type: VESKBRELL_USER_MODELS_TYPE,
      items: userModels(account.userId).map(({ modelId, displayLabel, kind, origin, ...metadata }) => ({
        modelId,
        displayLabel,
        metadata,
        createdAt: account.createdAt,
        kind,
        origin,
      })),
    });

  const preferenceKey = ({ account }: AskedByUser, conversationId = '') => `${account.userId} ${conversationId}`;
  function prefer(request: AskedByUser, conversationId?: string): Preference | Reply {
    const { modelId, freeAuto, effortTier } = request.body;
    if (!MODELS.some(one => one.modelId === modelId)) return refuse(400, 'model_id_invalid', 'There is no such model.');
    const key = preferenceKey(request, conversationId);
    const preference: Preference = {
      modelId: String(modelId),
      ...(freeAuto === true ? { freeAuto } : {}),
      ...(typeof effortTier === 'string' ? { effortTier } : {}),
      revision: (preferences.get(key)?.revision ?? 0) + 1,
      updatedAt: iso(clock.now()),
      available: true,
      unavailableReason: null,
    };
    preferences.put(key, preference);
    return preference;
  }
  const toldDefault = (request: AskedByUser) =>
    new Reply(200, {
      type: 'model_routing.preferences.v1',
      newChatDefault: preferences.get(preferenceKey(request)) ?? null,
    });
  const toldOfConversation = (request: AskedByUser, conversationId: string) =>
    new Reply(200, {
      type: 'model_routing.conversation_preference.v1',
      conversationId,
      preference: preferences.get(preferenceKey(request, conversationId)) ?? null,
    });

  function toldDelegation(request: AskedByUser, conversationId?: string) {
    const account = delegations.get(preferenceKey(request)) ?? NO_DELEGATION;
    const conversation = conversationId ? delegations.get(preferenceKey(request, conversationId)) : undefined;
    const from = (key: 'subtaskModel' | 'subtaskEffort', otherwise: string) =>
      conversation?.[key] ? 'conversation' : account[key] ? 'account' : otherwise;
    return ok({
      type: 'settings.delegation.v1',
      conversationId: conversationId ?? null,
      account: { ...account, modelAvailable: true },
      conversation: conversation ? { ...conversation, modelAvailable: true } : null,
      effective: {
        subtaskModel: conversation?.subtaskModel ?? account.subtaskModel,
        subtaskEffort: conversation?.subtaskEffort ?? account.subtaskEffort ?? 'medium',
        modelSource: from('subtaskModel', 'main'),
        effortSource: from('subtaskEffort', 'default'),
      },
    });
  }
  function delegate(request: AskedByUser, conversationId?: string) {
    const key = preferenceKey(request, conversationId);
    const held = delegations.get(key) ?? NO_DELEGATION;
    const { expectedRevision, ...changes } = request.body as JsonRecord & Partial<Delegation>;
    if (expectedRevision !== undefined && expectedRevision !== held.revision) {
      return refuse(409, 'delegation_revision_conflict', 'The settings were changed elsewhere.');
    }
    delegations.put(key, { ...held, ...changes, revision: held.revision + 1 });
    return toldDelegation(request, conversationId);
  }

  return serve(modelRoutes, accounts.signedIn, {
    current(request) {
      const [first, ...others] = MODELS.map(one => one.modelId);
      const route = (role: string) => ({ role, available: true, selectedModelId: first, fallbackModelIds: others });
      return ok({ modelRouting: { ...binding(request), routes: [route('general'), route('code')] } });
    },
    options(request) {
      const effortTiers = ['standard', 'thinking', 'deep'];
      const options = MODELS.map(one => ({
        ...one,
        effortTiers,
        defaultEffortTier: 'standard',
        effortTierFacts: EFFORT_FACTS,
        pricing: { currency: 'USD', unit: 'tokens', ...PRICES[one.category] },
        availability: available(),
      }));
      const own = userModels(request.account.userId).map(({ modelId, displayLabel }) => ({
        modelId,
        displayLabel,
        category: 'chat',
        source: 'user',
      }));
      return ok({
        modelSelection: {
          ...binding(request),
          options: [...options, ...own],
          autoOrchestrator: { modelId: 'auto', displayLabel: 'Auto', effortTiers, defaultEffortTier: 'standard' },
          mediaDelegates: [],
          mediaCatalog: IMAGE_MODELS,
          catalogSchemaVersion: VESKBRELL_MODEL_CATALOG_SCHEMA_VERSION,
        },
      });
    },
    availability: ({ values }) =>
      ok({
        models: MODELS.slice(0, Number(values.limit ?? 50)).map(({ modelId, displayLabel }) => ({
          modelId,
          displayLabel,
          availability: available(),
        })),
      }),
    select(request) {
      const { requestedModelId, assistant, effortTier } = request.body;
      if (!MODELS.some(one => one.modelId === requestedModelId)) {
        return refuse(404, 'model_unavailable', 'There is no such model.');
      }
      return ok({
        selection: {
          type: 'model_routing.assistant_selection.v1',
          selectionId: hex('model_selection'),
          ...binding(request),
          assistant,
          requestedModelId,
          resolvedModelId: requestedModelId,
          role: 'general',
          decisionSource: 'user_picked',
          catalogVersion: ASSISTANT_CATALOG_VERSION,
          policyVersion: ASSISTANT_PROVIDER_POLICY_VERSION,
          routeVersion: ASSISTANT_MODEL_SELECTION_V1_ROUTE_VERSION,
          authorizationVersion: ASSISTANT_MODEL_SELECTION_V1_AUTHORIZATION_VERSION,
          lifecycle: 'issued',
          terminalDecision: null,
          expiresAt: iso(clock.now() + 10 * 60_000),
          createdAt: iso(clock.now()),
          consumedAt: null,
          receiptId: null,
          ...(effortTier ? { effortTier } : {}),
        },
      });
    },

    userModels: toldUserModels,
    userModel: {
      PUT(request) {
        const { userId } = request.account;
        const { modelId } = request.values;
        const held = userModels(userId).map(one => one.modelId);
        if (!CATALOG.some(one => one.modelId === modelId)) {
          return refuse(404, 'model_unavailable', 'The catalog has no such model.');
        }
        if (!held.includes(modelId)) {
          if (held.length >= VESKBRELL_USER_MODEL_LIMITS.myModels) {
            return refuse(409, 'user_model_limit', 'The account has as many models as it can have.');
          }
          orders.put(userId, [...held, modelId]);
        }
        const { displayLabel } = request.body;
        if (typeof displayLabel === 'string') labels.put(labelKey(userId, modelId), displayLabel);
        return toldUserModels(request);
      },
      DELETE(request) {
        const { userId } = request.account;
        const { modelId } = request.values;
        const held = userModels(userId).map(one => one.modelId);
        if (!held.includes(modelId)) return refuse(404, 'model_unavailable', 'The account has no such model.');
        orders.put(
          userId,
          held.filter(one => one !== modelId),
        );
        labels.delete(labelKey(userId, modelId));
        return toldUserModels(request);
      },
    },
    userModelAvailability: ({ values }) =>
      new Reply(200, {
        type: VESKBRELL_USER_MODEL_AVAILABILITY_TYPE,
        modelId: values.modelId,
        availability: available(),
        probeQueued: false,
      }),
    userModelOrder({ account, body }) {
      const { modelIds } = body;
      const held = userModels(account.userId).map(one => one.modelId);
      if (!Array.isArray(modelIds) || [...modelIds].sort().join() !== [...held].sort().join()) {
        return refuse(400, 'model_id_invalid', 'The order names other models than the account has.');
      }
      orders.put(account.userId, modelIds);
      return ok({ modelIds });
    },
    catalogSearch({ account, values }) {
      const q = (values.q ?? '').toLowerCase();
      const { searchLimitDefault, searchLimitMax } = VESKBRELL_USER_MODEL_LIMITS;
      const limit = Math.min(Number(values.limit ?? searchLimitDefault), searchLimitMax);
      const from = Number(values.cursor ?? 0) || 0;
      const added = new Set(userModels(account.userId).map(one => one.modelId));
      const found = CATALOG.filter(one => one.name.toLowerCase().includes(q));
      return new Reply(200, {
        type: VESKBRELL_CATALOG_SEARCH_TYPE,
        items: found.slice(from, from + limit).map(one => ({ ...one, added: added.has(one.modelId) })),
        nextCursor: found.length > from + limit ? String(from + limit) : null,
      });
    },

    preferences: toldDefault,
    newChatDefault: {
      PUT(request) {
        const made = prefer(request);
        return made instanceof Reply ? made : toldDefault(request);
      },
      DELETE(request) {
        preferences.delete(preferenceKey(request));
        return toldDefault(request);
      },
    },
    conversationPreference: {
      GET: request => toldOfConversation(request, request.values.conversationId),
      PUT(request) {
        const { conversationId } = request.values;
        const made = prefer(request, conversationId);
        return made instanceof Reply ? made : toldOfConversation(request, conversationId);
      },
      DELETE(request) {
        const { conversationId } = request.values;
        preferences.delete(preferenceKey(request, conversationId));
        return toldOfConversation(request, conversationId);
      },
    },
    delegation: { GET: request => toldDelegation(request), PUT: request => delegate(request) },
    conversationDelegation: {
      GET: request => toldDelegation(request, request.values.conversationId),
      PUT: request => delegate(request, request.values.conversationId),
      DELETE(request) {
        delegations.delete(preferenceKey(request, request.values.conversationId));
        return toldDelegation(request, request.values.conversationId);
      },
    },
  });
}
