/**
 * What became of a memory that Core drew from a turn.
 * All values here are assumed.
 */
import { ASSISTANT_MEMORY_TRUST_SOURCES, MEMORY_KINDS, MEMORY_SCOPES } from '../knowledge/memory.ts';

/** All but the first and the last wait for the user. */
export const ASSISTANT_RUN_MEMORY_PROPOSAL_OUTCOMES = [
  'saved',
  'proposed',
  'pending_confirmation',
  'rejected',
] as const;
export const ASSISTANT_RUN_MEMORY_PROPOSAL_KINDS = MEMORY_KINDS;
export const ASSISTANT_RUN_MEMORY_PROPOSAL_SCOPES = MEMORY_SCOPES;
export const ASSISTANT_RUN_MEMORY_PROPOSAL_SOURCES = ASSISTANT_MEMORY_TRUST_SOURCES;
export const ASSISTANT_RUN_MEMORY_PROPOSAL_REASONS = [
  'user_asked',
  'stable_fact',
  'stated_preference',
  'correction',
  'repeated',
  'low_confidence',
  'sensitive',
  'untrusted_source',
  'duplicate',
  'conflict',
  'limit_reached',
] as const;
