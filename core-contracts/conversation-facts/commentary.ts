/**
 * What the assistant says beside its reply while a run goes on.
 * All values here but `ASSISTANT_RUN_COMMENTARY_EVENT_TYPE`, `ASSISTANT_RUN_REPLY_TO_INTERJECT_PURPOSE` and
 * `assistantRunCommentaryTextChars` are assumed.
 */

export const ASSISTANT_RUN_COMMENTARY_EVENT_TYPE = 'assistant_commentary';

/** Answers a message that the user sent into the running turn. */
export const ASSISTANT_RUN_REPLY_TO_INTERJECT_PURPOSE = 'reply_to_interject';
/** A purpose that is new to this build is taken for a finding. */
export const ASSISTANT_RUN_COMMENTARY_PURPOSES = [
  'finding',
  'plan',
  'progress',
  'next_step',
  'question',
  ASSISTANT_RUN_REPLY_TO_INTERJECT_PURPOSE,
] as const;
export type AssistantRunCommentaryPurpose = (typeof ASSISTANT_RUN_COMMENTARY_PURPOSES)[number];

export const ASSISTANT_RUN_COMMENTARY_LIMITS = {
  /** The longest piece of a commentary that is still being written. */
  textChars: 16_000,
  evidenceRefs: 16,
  refChars: 512,
  attempt: 9_999,
} as const;

const NOTE_CHARS = 4_000;
const REPLY_CHARS = 16_000;
/** The longest commentary of a purpose. An answer to the user may be as long as the message that it answers. */
export const assistantRunCommentaryTextChars = (purpose: unknown): number =>
  purpose === ASSISTANT_RUN_REPLY_TO_INTERJECT_PURPOSE ? REPLY_CHARS : NOTE_CHARS;

export const ASSISTANT_RUN_COMMENTARY_EVIDENCE_KINDS = [
  'event',
  'tool_call',
  'file',
  'document_range',
  'receipt',
  'url',
] as const;
export const COMMENTARY_SEGMENT_ID = /^[A-Za-z0-9_.:-]{1,200}$/;
