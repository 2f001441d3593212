/**
 * Which memories and which pieces of the user's knowledge Core put into the context of a turn.
 * All values here but `ASSISTANT_GROUNDING_LIMITS`, `ASSISTANT_GROUNDING_RETRIEVAL_MODES` and
 * `ASSISTANT_GROUNDING_MEMORY_CHANNELS` are assumed.
 */

export const ASSISTANT_GROUNDING_LIMITS = {
  used: 32,
  saved: 4,
  citations: 32,
  ordinal: 100_000,
  /** Text search counts matches, so a score may go far beyond 1. */
  score: 1_000_000, // assumed
} as const;
export const ASSISTANT_GROUNDING_RETRIEVAL_MODES = ['hybrid', 'keyword', 'none'] as const;
/** Why Core looked for words alone, or for nothing. */
export const ASSISTANT_GROUNDING_FALLBACK_REASONS = [
  'embedding_unavailable',
  'embedding_timeout',
  'vector_index_unavailable',
  'vector_index_building',
  'reranker_unavailable',
  'query_too_short',
  'no_sources',
  'disabled',
  'failed',
] as const;
export const ASSISTANT_GROUNDING_MEMORY_CHANNELS = ['pinned', 'keyword', 'vector', 'hybrid'] as const;
/** How a chunk was found, as far as this build can say it; a citation of any other channel is left out. */
export const ASSISTANT_GROUNDING_CITATION_CHANNELS = ['keyword', 'vector', 'hybrid', 'graph'] as const;
export const GROUNDING_CHANNEL = /^[a-z][a-z0-9_]{0,63}$/;
/** A citation, its source, or the chunk of it. */
export const GROUNDING_ID = /^[A-Za-z0-9_.:-]{1,200}$/;
