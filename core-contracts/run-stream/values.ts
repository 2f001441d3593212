/** `textStream`, `liveProgress`, `RUN_STREAM_COMMENT_EVERY_MS` and `RUN_CANCEL_CATEGORIES` are assumed. */

/** What a client asks of the stream of a run beyond its durable events, header by header. */
export const RUN_STREAM_HEADERS = {
  /** The saved thinking summaries of a run that ended. */
  thinkingSummary: { name: 'X-Vesk-Thinking-Summary', value: 'v1' },
  replySegments: { name: 'X-Vesk-Reply-Segments', value: 'v1' },
  uiStream: { name: 'X-Vesk-Ui-Stream', value: 'compile-v1' },
  toolOutput: { name: 'X-Vesk-Tool-Output', value: 'v1' },
  /** Up to 512 text segments in place of 64. */
  textSegments: { name: 'X-Vesk-Text-Segments', value: 'extended' },
  textStream: { name: 'X-Vesk-Text-Stream', value: 'text-v2' },
  liveProgress: { name: 'X-Vesk-Live-Progress', value: 'v1' },
} as const;

/** Core sends a comment at least this often while a stream has nothing to say. */
export const RUN_STREAM_COMMENT_EVERY_MS = 15_000;

export const TEXT_SEGMENT_PAGE = 64;

export const RUN_CANCEL_REASON = 'user_stopped_response';
/** Where a stop came from. `unspecified` is never sent. */
export const RUN_CANCEL_SOURCE = /^[a-z][a-z0-9_]{0,63}$/;
export const RUN_CANCEL_CATEGORIES = ['user', 'auth', 'data', 'system'] as const;
