/**
 * All values here but `ASSISTANT_RUN_TERMINAL_REPLY_KEYS`, `ASSISTANT_RUN_THINKING_SUMMARIES_KEY` and
 * `ASSISTANT_RUN_THINKING_SUMMARY_BLOCK_SOURCES` are assumed.
 */

/** What a newer Core adds to the fact that ends a run. */

/** What the pinned contract knows of a failed run's error; Core's newer facts about the failure lie beside it. */
export const ASSISTANT_RUN_ERROR_KEYS = ['code', 'message', 'retryable'] as const;

export const ASSISTANT_RUN_TERMINAL_REPLY_KEYS = ['messageId', 'length', 'replyShape'] as const;
export const ASSISTANT_RUN_TERMINAL_REPLY_OPTIONAL_KEYS = ['replySource', 'contentDigest', 'truncated'] as const;
export const ASSISTANT_RUN_TERMINAL_REPLY_MAX_LENGTH = 2_000_000;
export const ASSISTANT_RUN_TERMINAL_REPLY_SHAPES = ['text', 'card', 'text_and_card', 'inline_ui'] as const;
export const ASSISTANT_RUN_TERMINAL_REPLY_SOURCES = ['model', 'device', 'system_template'] as const;

/** The work is done, is done in part, or is not done. */
export const ASSISTANT_RUN_CLOSURE_KINDS = ['completed', 'partial', 'not_completed'] as const;
export const ASSISTANT_RUN_CLOSURE_REASON = /^[a-z][a-z0-9_.:-]{0,119}$/;

export const ASSISTANT_RUN_THINKING_SUMMARIES_KEY = 'thinkingSummaries';
export const ASSISTANT_RUN_THINKING_SUMMARY_BLOCK_SOURCES = ['provider', 'extract', 'model'] as const;

/** How a device run ended whose summary came after the user's stop. */
export const ASSISTANT_RUN_DEVICE_SUMMARY_MAX_LENGTH = 4_000;
