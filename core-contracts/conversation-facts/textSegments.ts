/**
 * The text that a run writes, in numbered segments: its reply, the model's thinking, and words between its steps.
 * `ASSISTANT_RUN_TEXT_SEGMENT_KINDS`, `deltaChars`, `contentBytes` and `ASSISTANT_RUN_THINKING_SUMMARY_LIMITS` are
 * assumed.
 */
import { ASSISTANT_RUN_THINKING_SUMMARY_BLOCK_SOURCES } from '../assistant-run/terminal.ts';
import { runRoutes } from '../run-stream/routes.ts';
import { RUN_STREAM_HEADERS, TEXT_SEGMENT_PAGE } from '../run-stream/values.ts';

/** `answer` is the reply that the chat shows; the others stay with the run's timeline. */
export const ASSISTANT_RUN_TEXT_SEGMENT_KINDS = ['answer', 'thinking', 'interim'] as const;

export const ASSISTANT_RUN_TEXT_SEGMENT_LIMITS = {
  /** How many segments a stream carries that does not ask for more. */
  segments: 64,
  deltaChars: 65_536,
  contentBytes: 16 * 1024 * 1024,
} as const;
export const ASSISTANT_RUN_TEXT_SEGMENT_EXTENDED_LIMITS = { segments: 512, pageSize: TEXT_SEGMENT_PAGE } as const;
export const ASSISTANT_RUN_TEXT_SEGMENTS_EXTENDED_HEADER = RUN_STREAM_HEADERS.textSegments;
/** The name of the stream that carries segments; the other one is "text-v1". */
export const ASSISTANT_RUN_TEXT_SEGMENT_STREAM = RUN_STREAM_HEADERS.textStream.value;

export const ASSISTANT_RUN_TEXT_SEGMENTS_ROUTES = { bff: runRoutes.textSegments.template } as const;

export const ASSISTANT_RUN_THINKING_SUMMARY_LIMITS = { text: 4_800 } as const;
export const ASSISTANT_RUN_THINKING_SUMMARY_SOURCES = ASSISTANT_RUN_THINKING_SUMMARY_BLOCK_SOURCES;
