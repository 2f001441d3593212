/** The words, versions and limits of the model area. Core's contract, all of it. */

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

/** What a selection for one run was decided by. */
export const ASSISTANT_CATALOG_VERSION = 'assistant_catalog.v1';
export const ASSISTANT_PROVIDER_POLICY_VERSION = 'assistant_provider_policy.v1';
export const ASSISTANT_MODEL_SELECTION_V1_ROUTE_VERSION = 'assistant_model_selection_route.v1';
export const ASSISTANT_MODEL_SELECTION_V1_AUTHORIZATION_VERSION = 'assistant_model_selection_authorization.v1';
