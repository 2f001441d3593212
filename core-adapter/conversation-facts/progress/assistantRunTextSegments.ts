/** The text of a run in segments: read live from its stream and later from Core, and put together. */
import {
  ASSISTANT_RUN_TEXT_SEGMENT_EXTENDED_LIMITS,
  ASSISTANT_RUN_TEXT_SEGMENT_KINDS,
  ASSISTANT_RUN_TEXT_SEGMENT_LIMITS,
  ASSISTANT_RUN_TEXT_SEGMENT_STREAM,
  ASSISTANT_RUN_TEXT_SEGMENTS_EXTENDED_HEADER,
  ASSISTANT_RUN_TEXT_SEGMENTS_ROUTES,
  ASSISTANT_RUN_THINKING_SUMMARY_LIMITS,
  ASSISTANT_RUN_THINKING_SUMMARY_SOURCES,
} from '../../../core-contracts/conversation-facts/textSegments.ts';
import { RUN_FRAME_TYPES } from '../../../core-contracts/run-stream/frameTypes.ts';
import {
  from,
  ifReads,
  orNull,
  type Read,
  type Reader,
  readable,
  record,
  self,
  to,
} from '../../../shared/reading/read.ts';
import { canonical, count, cut, int, is, oneOf, text } from '../../../shared/reading/values.ts';
import { flag, fullTime, tolerant } from '../../fact-forms/forms.ts';
import { textFrom } from '../../fact-forms/growingText.ts';

export {
  ASSISTANT_RUN_TEXT_SEGMENT_EXTENDED_LIMITS,
  ASSISTANT_RUN_TEXT_SEGMENT_KINDS,
  ASSISTANT_RUN_TEXT_SEGMENT_LIMITS,
  ASSISTANT_RUN_TEXT_SEGMENT_STREAM,
  ASSISTANT_RUN_TEXT_SEGMENTS_EXTENDED_HEADER,
  ASSISTANT_RUN_TEXT_SEGMENTS_ROUTES,
  ASSISTANT_RUN_THINKING_SUMMARY_LIMITS,
  ASSISTANT_RUN_THINKING_SUMMARY_SOURCES,
};

const { segments: mostSegments, pageSize } = ASSISTANT_RUN_TEXT_SEGMENT_EXTENDED_LIMITS;
const { segments: mostPlainSegments, deltaChars, contentBytes } = ASSISTANT_RUN_TEXT_SEGMENT_LIMITS;

const id = canonical(512);
const kind = oneOf(ASSISTANT_RUN_TEXT_SEGMENT_KINDS);
const anyText = text(Number.POSITIVE_INFINITY, 0);

const frame = record({
  type: is(RUN_FRAME_TYPES.textSegment),
  runId: id,
  messageId: id,
  segmentSeq: int(1, mostSegments),
  kind,
  afterSeq: count,
  offset: count,
  delta: text(deltaChars),
  startedAt: fullTime,
  endedAt: orNull(fullTime),
});
export type AssistantRunTextSegmentFrame = Read<typeof frame>;
export const readAssistantRunTextSegmentFrame = tolerant(frame);

const summary = record({
  text: to(
    anyText,
    sent => cut(sent.replace(/\s+/g, ' ').trim(), ASSISTANT_RUN_THINKING_SUMMARY_LIMITS.text) || undefined,
  ),
  source: orNull(oneOf(ASSISTANT_RUN_THINKING_SUMMARY_SOURCES)),
});
export type AssistantRunThinkingSummary = Read<typeof summary>;
export const readAssistantRunThinkingSummary = tolerant(summary);

const segment = (highest: number, textKey: 'content' | 'text') =>
  record({
    segmentSeq: int(1, highest),
    kind,
    afterSeq: count,
    startedAt: fullTime,
    endedAt: orNull(fullTime),
    text: orNull(from(textKey, anyText)),
    contentBytes: orNull(int(0, contentBytes)),
    summary: ifReads(
      self(sent =>
        sent.kind === 'thinking' && Object.hasOwn(sent, 'summary')
          ? readAssistantRunThinkingSummary(sent.summary)
          : undefined,
      ),
    ),
  });
export type AssistantRunTextSegment = Readonly<Read<ReturnType<typeof segment>>>;
type Segments = readonly AssistantRunTextSegment[];

const bySeq = (left: AssistantRunTextSegment, right: AssistantRunTextSegment) => left.segmentSeq - right.segmentSeq;
const inOrder = <Segment extends AssistantRunTextSegment>(item: Reader<Segment>, look: number): Reader<Segment[]> =>
  to(readable(item, { look }), found => found.sort(bySeq));

const page = (size: number, highest: number) => ({
  ok: is(true),
  runId: id,
  terminal: flag,
  segments: inOrder(segment(highest, 'content'), size),
});
const withoutOk = <Page extends { ok: true }>({ ok: _, ...rest }: Page) => rest;

const firstPage = to(record(page(mostPlainSegments, mostPlainSegments)), withoutOk);
const nextAfter = orNull(int(1, mostSegments));
const pagedPage = to(
  record({
    ...page(pageSize, mostSegments),
    // An answer without the key is no page.
    nextAfter: self(body => (Object.hasOwn(body, 'nextAfter') ? nextAfter(body.nextAfter) : undefined)),
  }),
  withoutOk,
);
export type AssistantRunTextSegmentsPage = Read<typeof pagedPage>;
export const readAssistantRunTextSegmentsPage = tolerant(pagedPage);
/** The answer to a read that asks for no page. Core serves segments when it reads. */
export const readAssistantRunTextSegmentsResponse = tolerant(firstPage);

const toldSegment = segment(mostSegments, 'text');
const update = record({
  sessionId: orNull(id),
  runId: id,
  segments: inOrder((sent, issues) => {
    const read = toldSegment(sent, issues);
    const offset = read && count((sent as { offset?: unknown }).offset);
    return read && (offset === undefined ? read : { ...read, offset });
  }, mostSegments),
});
/**
 * All segments that Core has of a run. `read` gives the body of an answer: of the first read, which names no page, and
 * of those for what follows a segment. A Core without pages has only the first ones. Null when there are none to be had.
 */
export async function readAllTextSegments(
  runId: string,
  read: (after: number | null) => Promise<unknown>,
): Promise<readonly AssistantRunTextSegment[] | null> {
  const first = readAssistantRunTextSegmentsResponse(await read(null));
  if (first?.runId !== runId) return null;
  const segments = [...first.segments];
  let after = segments.length >= mostPlainSegments ? segments.at(-1)!.segmentSeq : null;
  while (after !== null) {
    const page = readAssistantRunTextSegmentsPage(await read(after));
    if (page?.runId !== runId) break;
    segments.push(...page.segments);
    after = page.nextAfter !== null && page.nextAfter > after ? page.nextAfter : null;
  }
  return segments;
}

/** Segments as the window is told of them. One with an `offset` carries only what the text gained from there on. */
export type AssistantRunTextSegmentsUpdate = Read<typeof update>;
export const readAssistantRunTextSegmentsUpdate = tolerant(update);

const heldAt = (segments: Segments, segmentSeq: number) =>
  segments.findLastIndex(held => held.segmentSeq === segmentSeq);

/** The list with this segment in its place. */
function placed(segments: Segments, at: number, next: AssistantRunTextSegment): Segments {
  const isInOrder = at >= 0 || (segments.at(-1)?.segmentSeq ?? 0) < next.segmentSeq;
  // There may be hundreds, and `with` takes longer for them.
  const copy = segments.slice();
  copy[at >= 0 ? at : copy.length] = next;
  return isInOrder ? copy : copy.sort(bySeq);
}

type Piece = Omit<AssistantRunTextSegmentFrame, 'type' | 'runId' | 'messageId'>;

/** The run's segments after one more piece of text; the very same list when it changes nothing. */
export function applyAssistantRunTextSegmentFrame(segments: Segments, piece: Piece): Segments {
  const { segmentSeq, kind, afterSeq, offset, delta } = piece;
  const at = heldAt(segments, segmentSeq);
  const held = segments[at];
  const heldText = held?.text ?? '';
  // Something in between is missing.
  if (offset > heldText.length) return segments;
  const text = textFrom(heldText, offset, delta);
  const endedAt = piece.endedAt ?? held?.endedAt ?? null;
  const repeats = held?.text === text && held.kind === kind && held.afterSeq === afterSeq && held.endedAt === endedAt;
  if (repeats) return segments;
  const startedAt = held?.startedAt ?? piece.startedAt;
  return placed(segments, at, { segmentSeq, kind, afterSeq, startedAt, endedAt, text, contentBytes: null });
}

/**
 * The run's segments after a piece of a stream, which may have been opened again and repeat some text: what is held
 * already does not cut off what came after it.
 */
export function continueAssistantRunTextSegments(segments: Segments, piece: Piece): Segments {
  const { segmentSeq, offset, delta } = piece;
  const text = segments[heldAt(segments, segmentSeq)]?.text ?? '';
  const isHeld = offset + delta.length <= text.length && text.startsWith(delta, offset);
  return applyAssistantRunTextSegmentFrame(segments, isHeld ? { ...piece, offset: text.length, delta: '' } : piece);
}

/** The segments that the window holds of a run after an update. */
export function applyAssistantRunTextSegmentsUpdate(
  segments: Segments,
  { segments: told }: Pick<AssistantRunTextSegmentsUpdate, 'segments'>,
): Segments {
  let next = segments;
  for (const one of told) {
    const { offset, ...whole } = { offset: undefined, ...one };
    next =
      offset === undefined || whole.text === null
        ? placed(next, heldAt(next, whole.segmentSeq), whole)
        : continueAssistantRunTextSegments(next, { ...whole, offset, delta: whole.text });
  }
  return next;
}

/** The reply as far as the segments hold it. */
export function assistantRunAnswerText(segments: Segments): string {
  let answer = '';
  for (const { kind, text } of segments) if (kind === 'answer' && text) answer += text;
  return answer;
}

/** Segments followed live, together with those read from Core. */
export function mergeAssistantRunTextSegments(live: Segments, read: Segments): AssistantRunTextSegment[] {
  const merged = new Map(read.map(segment => [segment.segmentSeq, segment]));
  for (const segment of live) {
    const { segmentSeq, text, endedAt } = segment;
    const saved = merged.get(segmentSeq);
    // A stream that lost a piece holds only the beginning, and Core has it all.
    const keepsText = saved && (text === null || saved.text?.startsWith(text));
    merged.set(
      segmentSeq,
      saved ? { ...saved, text: keepsText ? saved.text : text, endedAt: saved.endedAt ?? endedAt } : segment,
    );
  }
  return [...merged.values()].sort(bySeq);
}

const place = int(0, mostSegments);
const size = int(1, pageSize);

/** The path of the page after this segment; null when one of the values is out of bounds. */
export function assistantRunTextSegmentsPagePath(
  runId: unknown,
  after: unknown,
  limit: unknown = pageSize,
  surface = 'bff',
): string | null {
  const run = id(runId);
  const route = Object.hasOwn(ASSISTANT_RUN_TEXT_SEGMENTS_ROUTES, surface)
    ? ASSISTANT_RUN_TEXT_SEGMENTS_ROUTES[surface as keyof typeof ASSISTANT_RUN_TEXT_SEGMENTS_ROUTES]
    : null;
  if (!route || run === undefined || place(after) === undefined || size(limit) === undefined) return null;
  // Half a character has no encoding, and a segment of dots leads to another path.
  if (!run.isWellFormed() || run === '.' || run === '..') return null;
  return `${route.replace(':runId', () => encodeURIComponent(run))}?after=${after}&limit=${limit}`;
}
