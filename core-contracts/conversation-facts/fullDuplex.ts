/**
 * What the user says into a turn that is still running, and what it changes for the work that runs beside the chat.
 * All values here but `ASSISTANT_USER_INTERJECTION_EVENT_TYPE` and `INTERJECTION_PLACEMENTS` are assumed.
 */

export const ASSISTANT_USER_INTERJECTION_EVENT_TYPE = 'assistant_user_interjection';
export const INTERJECTION_ID = /^[A-Za-z0-9_.:-]{1,200}$/;
export const SCOPE_CHANGE_ID = /^[A-Za-z0-9_.:-]{1,200}$/;
export const ASSISTANT_FULL_DUPLEX_INTERJECTION_STATES = [
  'pending',
  'sent',
  'delivered',
  'consumed',
  'expired',
  'failed',
] as const;
/** Who takes it into the turn. */
export const INTERJECTION_PLACEMENTS = ['core', 'device'] as const;
export const ASSISTANT_FULL_DUPLEX_LIMITS = { textChars: 16_000, attachments: 32, scopeInterjections: 16 } as const;
