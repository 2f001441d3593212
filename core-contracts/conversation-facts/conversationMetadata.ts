/** Who began a conversation, and how a named agent that was sent into it fares. */

/** The kinds of today; others of the same form read too. */
export const CONVERSATION_CREATED_BY_KINDS = ['user', 'vesk', 'system'] as const;
export const CREATED_BY_KIND = /^[a-z][a-z0-9_]{0,63}$/;
export const CONVERSATION_VESK_DISPATCH_STATES = [
  'running',
  'done',
  'blocked',
  'needs_user',
  'failed',
  'cancelled',
] as const;
