/** The thinking summaries that Core keeps of a run that ended. They are plain text to be shown, and no fact of the run. */
import {
  ASSISTANT_RUN_THINKING_SUMMARIES_KEY,
  ASSISTANT_RUN_THINKING_SUMMARY_BLOCK_SOURCES,
} from '../../../core-contracts/assistant-run/terminal.ts';
import { RUN_STREAM_HEADERS } from '../../../core-contracts/run-stream/values.ts';
import { or, orNull, type Read, readable, record, to } from '../../../shared/reading/read.ts';
import { count, oneOf, text } from '../../../shared/reading/values.ts';
import { flag } from '../../fact-forms/forms.ts';

export { ASSISTANT_RUN_THINKING_SUMMARIES_KEY, ASSISTANT_RUN_THINKING_SUMMARY_BLOCK_SOURCES };
/** Only a request that carries it is answered with summaries. */
export const ASSISTANT_RUN_THINKING_SUMMARY_HEADER = RUN_STREAM_HEADERS.thinkingSummary;

const MAX_BLOCKS = 64;
/** 1,200 code points, and no code point of Core's summaries takes more than four units. */
const MAX_TEXT = 4_800;

const block = record({
  blockIndex: count,
  callIndex: count,
  attemptGeneration: count,
  text: to(text(), value => {
    const trimmed = value.trim();
    return trimmed === '' || trimmed.length > MAX_TEXT ? undefined : trimmed;
  }),
  source: oneOf(ASSISTANT_RUN_THINKING_SUMMARY_BLOCK_SOURCES),
  chars: or(count, 0),
  truncated: flag,
  redacted: flag,
  durationMs: orNull(count),
});
export type AssistantRunThinkingSummary = Read<typeof block>;

/** The blocks in Core's order, or null when none is usable. */
export const readAssistantRunThinkingSummaries = orNull(
  to(readable(block, { look: MAX_BLOCKS, by: it => it.blockIndex }), blocks =>
    blocks.length === 0 ? undefined : blocks.sort((a, b) => a.blockIndex - b.blockIndex),
  ),
);
