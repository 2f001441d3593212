/** A run as Core brought it once, and a Core in memory that brings it again over lines that can be cut, for tests. */
import { runRoutes } from '../../../core-contracts/run-stream/routes.ts';
import { RUN_STREAM_HEADERS } from '../../../core-contracts/run-stream/values.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import type { Fetch } from '../../core-access/clientContractFetch.ts';

export const IDS = { runId: 'r', conversationId: 'c', clientMessageId: 'u', assistantMessageId: 'm' };
const { runId, assistantMessageId: messageId, conversationId } = IDS;
const at = (seq: number) => `2026-01-01T00:00:${String(seq).padStart(2, '0')}Z`;

export const event = (seq: number, type: string, payload: JsonRecord = {}) => ({
  eventId: `e${seq}`,
  seq,
  conversationId,
  runId,
  messageId,
  type,
  createdAt: at(seq),
  payload,
});
export const step = (seq: number, stepId: string, payload: JsonRecord = {}) =>
  event(seq, 'run_progress_step', { stepId, phase: 'provider', status: 'started', ...payload });
export const decision = {
  decisionId: 'r:route',
  route: 'chat_answer',
  operation: 'chat.answer',
  opensPreview: false,
  requiresSurface: false,
  artifactKind: null,
  model: 'm',
};
export const opening = [
  event(1, 'run_created'),
  step(2, 'route.started', { phase: 'routing' }),
  event(3, 'route_decision', decision),
  step(4, 'provider.chat_answer.started', {
    publicTitle: 'Started',
    publicDetail: 'It answers.',
    safeCode: 'started',
    modelProfileId: 'p',
    provider: 'v',
    order: 0,
    eventSeq: 0,
  }),
];

const text = (segmentSeq: number, kind: string, offset: number, delta: string) => ({
  type: 'assistant_text_segment',
  runId,
  messageId,
  segmentSeq,
  kind,
  afterSeq: 4,
  offset,
  delta,
  startedAt: at(4),
  endedAt: null,
});
export const REPLY = 'Grüße 😀 an alle. Bis bald!';

/** In the order in which Core brought it. */
export const RECORDED: readonly JsonRecord[] = [
  ...opening,
  text(1, 'thinking', 0, 'Wer?'),
  text(2, 'answer', 0, 'Grü'),
  text(2, 'answer', 3, 'ße 😀 an'),
  text(2, 'answer', 11, ' alle.'),
  step(5, 'galaxy.explored', { localizedTitle: { zh: '探索', en: 'Exploring' } }),
  text(3, 'answer', 0, ' Bis '),
  text(3, 'answer', 5, 'bald!'),
  event(6, 'assistant_content_done', { content: REPLY }),
  event(7, 'billing_usage_committed', { billingSummary: { credits: 3, effortTier: 'deep' } }),
  event(8, 'run_succeeded'),
];

const isEvent = (frame: JsonRecord): boolean => Object.hasOwn(frame, 'eventId');
const seqOf = (frame: JsonRecord) => frame.seq as number;

/** The run after the first so many frames. */
export function runAfter(frames: readonly JsonRecord[]): JsonRecord {
  const events = frames.filter(isEvent);
  const last = events.at(-1)!;
  const ends = last.type === 'run_succeeded';
  const lastSeq = seqOf(last);
  const status = ends
    ? 'succeeded'
    : (['queued', 'queued', 'route_deciding', 'routed', 'executing'][lastSeq] ?? 'executing');
  return {
    ...IDS,
    status,
    createdAt: at(1),
    updatedAt: at(lastSeq),
    lastSeq,
    ...(ends && { terminalEventType: last.type, terminalEventAt: at(lastSeq) }),
  };
}
export const CREATED = { ok: true, run: runAfter(RECORDED.slice(0, 1)), events: RECORDED.slice(0, 1) };

interface Segment extends JsonRecord {
  content: string;
}
function segmentsOf(frames: readonly JsonRecord[]): Segment[] {
  const segments = new Map<unknown, Segment>();
  for (const { type, delta, segmentSeq, ...frame } of frames) {
    if (type !== 'assistant_text_segment') continue;
    const held = segments.get(segmentSeq)?.content ?? '';
    segments.set(segmentSeq, { ...frame, segmentSeq, content: held + delta });
  }
  return [...segments.values()];
}
const answerOf = (frames: readonly JsonRecord[]) =>
  segmentsOf(frames).reduce((answer, { kind, content }) => (kind === 'answer' ? answer + content : answer), '');

export interface MemoryCore {
  fetch: Fetch;
  /** Each request's path, without the run's own part of it. */
  asked: string[];
  /** How many frames have happened. */
  position(): number;
}

/**
 * Brings the recorded frames one by one, as they are read. The first line is cut after so many bytes, and the run goes
 * on for `missed` frames before the next one can be opened.
 */
export function memoryCore(of: {
  frames?: readonly JsonRecord[];
  cutAfter?: number;
  missed?: number;
  inSegments?: boolean;
  /** Events that no longer match Core's contract: only a page of events names them. */
  leftOut?: readonly number[];
  /** Events that no line brings, though Core has them. */
  lost?: readonly number[];
  /** Answers in place of Core's own. */
  answer?: (path: string) => Response | null;
}): MemoryCore {
  const { frames = RECORDED, cutAfter = Number.POSITIVE_INFINITY, missed = 0, inSegments = true } = of;
  const { leftOut = [], lost = [], answer } = of;
  let position = 1;
  let left = cutAfter;
  const asked: string[] = [];
  const encoder = new TextEncoder();
  const line = (frame: JsonRecord) => encoder.encode(`data: ${JSON.stringify(frame)}\n\n`);
  const delta = (content: unknown) => ({ type: 'assistant_delta', runId, messageId, delta: content });

  const eventsAfter = (happened: readonly JsonRecord[], afterSeq: number) =>
    happened.filter(frame => isEvent(frame) && seqOf(frame) > afterSeq && !leftOut.includes(seqOf(frame)));

  function stream(afterSeq: number, wantsSegments: boolean): Response {
    const happened = frames.slice(0, position);
    const queue = eventsAfter(happened, afterSeq).filter(frame => !lost.includes(seqOf(frame)));
    const written = answerOf(happened);
    if (!wantsSegments && written) queue.push(delta(written));
    const next = (): JsonRecord | undefined => {
      if (queue.length > 0) return queue.shift();
      const frame = frames[position++];
      if (frame && [...leftOut, ...lost].includes(seqOf(frame))) return next();
      if (wantsSegments || frame?.type !== 'assistant_text_segment') return frame;
      return frame.kind === 'answer' ? delta(frame.delta) : next();
    };
    const body = new ReadableStream<Uint8Array>(
      {
        pull(controller) {
          const frame = left > 0 ? next() : undefined;
          if (!frame) {
            if (left <= 0) position += missed;
            left = Number.POSITIVE_INFINITY;
            position = Math.min(position, frames.length);
            return controller.close();
          }
          const bytes = line(frame);
          controller.enqueue(bytes.subarray(0, Math.min(left, bytes.length)));
          left -= bytes.length;
        },
      },
      { highWaterMark: 0 },
    );
    return new Response(body, { headers: { 'content-type': 'text/event-stream' } });
  }

  const fetch: Fetch = async (input, init) => {
    const url = new URL(String(input));
    const path = url.pathname + url.search;
    asked.push(path.replace(`/api/chat/runs/${runId}/`, ''));
    const other = answer?.(asked.at(-1)!);
    if (other) return other;
    const wanted = runRoutes.stream.read(path);
    if (wanted) {
      const { name, value } = RUN_STREAM_HEADERS.textStream;
      return stream(Number(wanted.afterSeq), new Headers(init?.headers).get(name) === value);
    }
    const happened = frames.slice(0, position);
    if (runRoutes.textSegments.accepts(path)) {
      if (!inSegments) return Response.json({ ok: false }, { status: 404 });
      return Response.json({ ok: true, runId, segments: segmentsOf(happened), terminal: false });
    }
    const afterSeq = Number(runRoutes.events.read(path)!.afterSeq);
    const run = runAfter(happened);
    const skipped = leftOut.filter(seq => seq > afterSeq && seq <= seqOf({ seq: run.lastSeq }));
    return Response.json({
      ok: true,
      run,
      events: eventsAfter(happened, afterSeq),
      ...(skipped.length > 0 && { skippedEvents: skipped.map(seq => ({ seq, reason: 'event_contract_mismatch' })) }),
    });
  };
  return { fetch, asked, position: () => position };
}
