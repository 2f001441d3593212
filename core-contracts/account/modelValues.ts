/** The words, versions and limits of the model area. */ // assumed

export const VESKBRELL_MODEL_CATEGORIES = ['chat', 'reasoning', 'code', 'image', 'video', 'audio'] as const;
export const VESKBRELL_MODEL_INPUT_MODALITIES = ['text', 'image', 'audio', 'video', 'file'] as const;
export const VESKBRELL_MODEL_OUTPUT_MODALITIES = ['text', 'image', 'audio', 'video'] as const;
export const VESKBRELL_MODEL_FEATURES = ['tools', 'vision', 'web_search', 'long_context', 'structured_output'] as const;
export const VESKBRELL_PRICING_TIERS = ['free', 'low', 'medium', 'high'] as const;
export const VESKBRELL_MODEL_PRICING_UNITS = ['tokens', 'image', 'second', 'request'] as const;
export const VESKBRELL_MODEL_PROVIDER_PREFERENCES = ['default', 'fast', 'cheap', 'private'] as const;
export const VESKBRELL_MODEL_AVAILABILITY_STATES = ['available', 'degraded', 'unavailable', 'unknown'] as const;
export const VESKBRELL_EFFORT_LATENCY_CLASSES = ['fast', 'medium', 'slow'] as const;
export const VESKBRELL_MODEL_OPTION_SOURCES = ['core', 'user'] as const;
export const VESKBRELL_SELECTION_RESET_REASONS = ['model_removed', 'plan_changed', 'policy_changed'] as const;
export const VESKBRELL_MODEL_POLICY_MODES = ['fixed', 'controlled_substitution'] as const;
export const VESKBRELL_MODEL_KINDS = ['chat', 'image', 'video', 'audio', 'embedding'] as const;
export const VESKBRELL_USER_MODEL_ORIGINS = ['catalog', 'custom'] as const;

export const VESKBRELL_MODEL_CATALOG_SCHEMA_VERSION = 'model_catalog.v2';
export const VESKBRELL_CATALOG_SEARCH_TYPE = 'model_routing.catalog_search.v1';
export const VESKBRELL_USER_MODELS_TYPE = 'model_routing.user_models.v1';
export const VESKBRELL_USER_MODEL_AVAILABILITY_TYPE = 'model_routing.user_model_availability.v1';

export const VESKBRELL_USER_MODEL_LIMITS = {
  query: 120,
  searchLimitDefault: 20,
  searchLimitMax: 50,
  cursor: 512,
  items: 200,
  displayLabel: 160,
  myModels: 50,
} as const;
export const VESKBRELL_USER_MODEL_OPTIONS_LIMIT = VESKBRELL_USER_MODEL_LIMITS.items;
export const MEDIA_CATALOG_LIMIT = 200;

/** A model of Core's: `maker/model`, or a single word for one that Core chooses itself. */
export const CATALOG_MODEL_ID = /^[A-Za-z0-9][A-Za-z0-9_.:@/-]{0,159}$/;
/** A model that the person added: always `maker/model`. */
export const USER_MODEL_ID = /^(?=.{3,160}$)[A-Za-z0-9][A-Za-z0-9_.:@-]*\/[A-Za-z0-9][A-Za-z0-9_.:@/-]*$/;

/** What a model is chosen for. A chat may also choose one for `video`. */
export const MODEL_ROLES = ['general', 'reasoning', 'code', 'vision', 'image'] as const;

/** How much a subtask may think. */
export const SUBTASK_EFFORT_LEVELS = ['low', 'medium', 'high'] as const;
export const MODEL_ROUTING_PREFERENCE_UNAVAILABLE_REASONS = [
  'model_removed',
  'model_hidden',
  'model_unavailable',
  'plan_tier_required',
  'policy_changed',
] as const;

/** What a selection for one run was decided by. */
export const ASSISTANT_CATALOG_VERSION = 'assistant_catalog.v1';
export const ASSISTANT_PROVIDER_POLICY_VERSION = 'assistant_provider_policy.v1';
export const ASSISTANT_MODEL_SELECTION_V1_ROUTE_VERSION = 'assistant_model_selection_route.v1';
export const ASSISTANT_MODEL_SELECTION_V1_AUTHORIZATION_VERSION = 'assistant_model_selection_authorization.v1';
