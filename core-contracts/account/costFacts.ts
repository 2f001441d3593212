/** The cost facts that Core keeps of one call of a model, version 1. */ // assumed
export const COST_FACTS_V1_ACCESS_PATHS = ['core_gateway', 'provider_direct', 'user_key', 'runner_local'] as const;
export const COST_FACTS_V1_UPSTREAM_SOURCES = ['response', 'header', 'route', 'generation_record'] as const;
export const COST_FACTS_V1_CACHE_WRITE_TTLS = ['5m', '1h', '24h'] as const;
export const COST_FACTS_V1_COMPLETENESS = ['complete', 'partial', 'unknown'] as const;
/** Ends the name of a field that the provider never sends because it charges nothing for it. */
export const COST_FACTS_V1_BY_SPEC_SUFFIX = '_by_spec';
export const COST_FACTS_V1_FIELDS_MAX = 32;

/** A call of a model by an agent, or for the answer in a chat. */
export const MODEL_CALL_ID = /^(?:agent_|chat_)?model_call_[a-f0-9]{32}$/;
export const COST_FACTS_V1_UPSTREAM_PROVIDER = /^[A-Za-z0-9][A-Za-z0-9 _./:-]{0,119}$/;
export const COST_FACTS_V1_MODEL = /^[A-Za-z0-9_.:/@-]{1,200}$/;
export const COST_FACTS_V1_PRICE_VERSION = /^[A-Za-z0-9_.:-]{1,120}$/;
export const COST_FACTS_V1_FIELD = /^[A-Za-z0-9_.]{1,120}$/;
