/** Where the prose of one call of the model lies in the text of a reply that is still being written. */

export const ASSISTANT_RUN_REPLY_SEGMENT_STATES = ['open', 'closed', 'failed'] as const;
/** The words that a call wrote before its component in the reply. */
export const ASSISTANT_RUN_REPLY_SEGMENT_PURPOSE_INLINE_UI = 'inline_ui';
/** Words before a tool call are commentary; the other three are shown as the reply. */
export const ASSISTANT_RUN_REPLY_SEGMENT_PURPOSES = [
  'pre_tool_prose',
  'final',
  'reply_to_interject',
  ASSISTANT_RUN_REPLY_SEGMENT_PURPOSE_INLINE_UI,
] as const;
