/**
 * What Core remembers of the user beyond a conversation.
 * `MEMORY_KINDS`, `ASSISTANT_MEMORY_TRUST_SOURCES`, `SCOPE_ID` and `MEMORY_STATUSES` are assumed.
 */

export const MEMORY_KINDS = [
  'fact',
  'preference',
  'instruction',
  'profile',
  'relationship',
  'project',
  'goal',
  'decision',
  'event',
] as const;
/** Where a memory holds. */
export const MEMORY_SCOPES = ['user', 'project', 'conversation'] as const;
/** Where a memory comes from: what the user said weighs more than what an assistant came across. */
export const ASSISTANT_MEMORY_TRUST_SOURCES = [
  'user_stated',
  'user_confirmed',
  'assistant_inferred',
  'observed_content',
  'imported',
] as const;
/** What the user can say of memories that wait for them. */
export const ASSISTANT_MEMORY_BATCH_DECISIONS = ['confirm', 'reject'] as const;
export const MEMORY_DECISION_FAILED = 'memory_decision_failed';
/** A project, a conversation, a message or a run that a memory belongs to. */
export const SCOPE_ID = /^[A-Za-z0-9._:-]{1,512}$/;
/** Those that wait hold nowhere yet; the last two were given up. */
export const MEMORY_STATUSES = ['active', 'pending_confirmation', 'superseded', 'rejected', 'archived'] as const;
export const MEMORY_SENSITIVITIES = ['general', 'personal', 'sensitive'] as const;
export const MEMORY_CONTENT_MAX = 2_000;
/** How many memories the user can decide about at once. */
export const MEMORY_BATCH_DECISION_MAX = 50;
