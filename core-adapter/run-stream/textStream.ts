/** Whether Core brings a reply's text in segments, and the segments that it has written so far. */
import { runRoutes } from '../../core-contracts/run-stream/routes.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { type Deadline, deadlineIn, timeLeft } from '../../shared/deadline.ts';
import {
  ASSISTANT_RUN_TEXT_SEGMENT_STREAM,
  type AssistantRunTextSegment,
  assistantRunTextSegmentsPagePath,
  readAllTextSegments,
  readAssistantRunTextSegmentsResponse,
} from '../conversation-facts/progress/assistantRunTextSegments.ts';
import { type CoreReadOptions, readCoreJson } from '../core-access/readCoreJson.ts';

export const ASSISTANT_RUN_TEXT_STREAM_PROBE_TTL_MS = 10 * 60_000;
const PLAIN_TEXT_STREAM = 'text-v1';
/** New text waits for the answer. */
const TIMEOUT_MS = 5_000;
export type AssistantRunTextStream = typeof ASSISTANT_RUN_TEXT_SEGMENT_STREAM | typeof PLAIN_TEXT_STREAM;

export interface TextSegmentsOptions extends CoreReadOptions {
  baseUrl: string;
  runId: string;
}

const urlOf = ({ baseUrl, runId }: TextSegmentsOptions) => baseUrl + runRoutes.textSegments.path({ runId });

const read = (url: string, options: CoreReadOptions) => readCoreJson(url, { ...options, timeoutMs: TIMEOUT_MS });

/** Null when they could not be read. */
export async function readTextSegments(
  options: TextSegmentsOptions,
): Promise<readonly AssistantRunTextSegment[] | null> {
  const { baseUrl, runId } = options;
  return readAllTextSegments(runId, async after => {
    const path = after === null ? null : assistantRunTextSegmentsPagePath(runId, after);
    const answer = await read(path === null ? urlOf(options) : baseUrl + path, options);
    return answer?.ok ? answer.body : null;
  });
}

/** Until when Core's two kinds are known, by its address. */
const known = new Map<string, { stream: AssistantRunTextStream; until: Deadline }>();

/** Asks once which stream Core has; whatever goes wrong, the plain one always works. */
export async function assistantRunTextStreamFor(options: TextSegmentsOptions): Promise<AssistantRunTextStream> {
  const { baseUrl, clock = systemClock }: { baseUrl: string; clock?: Clock } = options;
  const found = known.get(baseUrl);
  if (found && timeLeft(clock, found.until) > 0) return found.stream;
  const remember = (stream: AssistantRunTextStream, forMs: number) => {
    known.set(baseUrl, { stream, until: deadlineIn(clock, forMs) });
    return stream;
  };
  const answer = await read(urlOf(options), options);
  if (answer?.ok && readAssistantRunTextSegmentsResponse(answer.body)) {
    return remember(ASSISTANT_RUN_TEXT_SEGMENT_STREAM, Number.POSITIVE_INFINITY);
  }
  return answer?.status === 404
    ? remember(PLAIN_TEXT_STREAM, ASSISTANT_RUN_TEXT_STREAM_PROBE_TTL_MS)
    : PLAIN_TEXT_STREAM;
}
