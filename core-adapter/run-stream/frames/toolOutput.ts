/** New output of a command that a run has under way. Only a stream that asks for it carries it. */
import { RUN_FRAME_TYPES } from '../../../core-contracts/run-stream/frameTypes.ts';
import { RUN_STREAM_HEADERS } from '../../../core-contracts/run-stream/values.ts';
import { defaulted, list, nullable, type Read, record, to } from '../../../shared/reading/read.ts';
import { code, count, cut, is, text } from '../../../shared/reading/values.ts';
import { flag, tolerant } from '../../fact-forms/forms.ts';

export const ASSISTANT_RUN_TOOL_OUTPUT_FRAME_TYPE = RUN_FRAME_TYPES.toolOutput;
export const ASSISTANT_RUN_TOOL_OUTPUT_HEADER = RUN_STREAM_HEADERS.toolOutput;

const MAX_CHUNKS = 200;
const MAX_CHUNK_CHARS = 2_000;

const chunk = record({
  seq: count,
  text: to(text(Number.POSITIVE_INFINITY, 0), value => cut(value, MAX_CHUNK_CHARS)),
});

const frame = record({
  type: is(ASSISTANT_RUN_TOOL_OUTPUT_FRAME_TYPE),
  runId: text(512),
  toolCallId: code(128),
  tool: defaulted(nullable(text(128, 0)), () => null),
  chunks: list(chunk, MAX_CHUNKS),
  nextSeq: count,
  done: flag,
  afterSeq: count,
});
export type AssistantRunToolOutputFrame = Read<typeof frame>;
export const readAssistantRunToolOutputFrame = tolerant(frame);
