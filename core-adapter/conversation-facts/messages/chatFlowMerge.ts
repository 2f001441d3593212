/** Keeps what the chat already showed of a run: its events in every copy of it, and the words of its current call. */
import {
  COMMENTARY_CUT_MARK,
  COMMENTARY_REDACTION_MARK,
  REDACTION_GAP_MAX,
} from '../../../core-contracts/conversation-facts/chatFlow.ts';
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import { count } from '../../../shared/reading/values.ts';

const eventSequence = ({ seq }: JsonRecord) => count(seq);
const written = (value: unknown) => (typeof value === 'object' ? '' : String(value ?? ''));

/** What tells an event from the others of its run. */
function eventKey(event: JsonRecord): string {
  const seq = eventSequence(event);
  if (seq !== undefined) return `seq:${seq}`;
  if (typeof event.eventId === 'string' && event.eventId !== '') return `id:${event.eventId}`;
  return `${written(event.eventType ?? event.type)}:${written(event.createdAt)}`;
}

/** The events of two copies of one run, each once and in order, as the later copy has them. */
export function mergeRunEventLists(current: unknown, next: unknown): JsonRecord[] {
  const held = new Map<string, { event: JsonRecord; anchor: number }>();
  let highest = Number.NEGATIVE_INFINITY;
  for (const list of [current, next]) {
    for (const event of Array.isArray(list) ? list : []) {
      if (!isRecord(event)) continue;
      const seq = eventSequence(event);
      if (seq !== undefined) highest = Math.max(highest, seq);
      const key = eventKey(event);
      const known = held.get(key);
      if (known) known.event = event;
      // An event without a sequence stands behind the highest one before it, and at the end when there was none.
      else held.set(key, { event, anchor: seq ?? (highest < 0 ? Number.POSITIVE_INFINITY : highest + 0.5) });
    }
  }
  const inOrder = [...held.values()].sort((a, b) => (a.anchor === b.anchor ? 0 : a.anchor - b.anchor));
  return inOrder.map(({ event }) => event);
}

/** Two copies of a run's record as one; the incoming one when there is nothing to merge. */
export function mergeDurableRunRecords(previous: unknown, incoming: unknown): unknown {
  if (!isRecord(incoming) || !isRecord(previous)) return incoming;
  const [heldId, newId] = [previous.runId, incoming.runId];
  if (typeof heldId === 'string' && typeof newId === 'string' && heldId && newId && heldId !== newId) return incoming;
  const told = Object.entries(incoming).filter(([, value]) => value !== undefined && value !== null);
  const merged: JsonRecord = { ...previous, ...Object.fromEntries(told) };
  const events = mergeRunEventLists(previous.events, incoming.events);
  if (events.length > 0) merged.events = events;
  const counts = [previous.eventCount, incoming.eventCount].filter(value => Number.isFinite(value)) as number[];
  const eventCount = Math.max(events.length, ...counts);
  if (eventCount > 0) merged.eventCount = eventCount;
  return merged;
}

/** Texts are compared without these. Punctuation stays: dropping it would leave a lone full stop at the cut. */
const SET_ASIDE = /\s+/g;
const BLANK_LINE = /\n[ \t]*\n/g;
/** A shorter commentary stands by chance in many a reply. */
const CONTAINED_MIN_CHARS = 20;

/** The text as it is compared, and for each of its characters the place in the full text. */
function comparableIndex(text: string): { text: string; at: number[] } {
  const at: number[] = [];
  let from = 0;
  const keepUpTo = (end: number) => {
    for (let place = from; place < end; place++) at.push(place);
  };
  for (const { index, 0: blank } of text.matchAll(SET_ASIDE)) {
    keepUpTo(index);
    from = index + blank.length;
  }
  keepUpTo(text.length);
  return { text: comparable(text), at };
}
const comparable = (text: string) => text.replace(SET_ASIDE, '');

/**
 * A committed commentary as it is looked for: what stands between its hidden secrets, and whether the prose went on
 * where it ends. The first piece is empty when it begins with a secret.
 */
function commentaryPieces(commentary: string): { pieces: string[]; truncated: boolean } {
  const text = comparable(commentary);
  const shortened = text.endsWith(COMMENTARY_CUT_MARK);
  const pieces = (shortened ? text.slice(0, -COMMENTARY_CUT_MARK.length) : text).split(COMMENTARY_REDACTION_MARK);
  const endsHidden = pieces.at(-1) === '';
  const filled = pieces.filter((piece, place) => place === 0 || piece !== '');
  return { pieces: filled.some(piece => piece !== '') ? filled : [], truncated: shortened || endsHidden };
}

/** Where the pieces end that begin here; the end of the text when it breaks off within them, and -1 for no match. */
function piecesEndAt(hay: string, start: number, pieces: readonly string[]): number {
  const [first = '', ...others] = pieces;
  if (!hay.startsWith(first, start)) {
    return start < hay.length && first.startsWith(hay.slice(start)) ? hay.length : -1;
  }
  let end = start + first.length;
  for (const piece of others) {
    const gap = hay.slice(end, end + REDACTION_GAP_MAX + piece.length).indexOf(piece);
    // With nothing matched yet, a secret at the beginning could be any text.
    if (gap < 0) return end > start && hay.length - end <= REDACTION_GAP_MAX ? hay.length : -1;
    end += gap + piece.length;
  }
  return end;
}

/** Whether the pieces stand in this order somewhere in the text, all of them. */
function piecesWithin(hay: string, pieces: readonly string[]): boolean {
  const [first] = pieces;
  const last = pieces.at(-1);
  if (first === undefined || last === undefined) return false;
  for (let start = hay.indexOf(first); start >= 0; start = hay.indexOf(first, start + 1)) {
    const end = piecesEndAt(hay, start, pieces);
    if (end >= 0 && (end < hay.length || hay.endsWith(last))) return true;
  }
  return false;
}

/** The first of these ascending places that is not before `index`; their number when there is none. */
function firstFrom(places: readonly number[], index: number): number {
  let low = 0;
  let high = places.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (places[middle]! < index) low = middle + 1;
    else high = middle;
  }
  return low;
}

/**
 * What the model's current call has written so far: the draft of all its calls without the prose that Core already
 * committed as commentaries, given in their order.
 */
export function currentCallReplyText(streamed: string, commentaries: readonly string[]): string {
  if (streamed === '' || commentaries.length === 0) return streamed;
  const { text: hay, at } = comparableIndex(streamed);
  const blankLines = [...streamed.matchAll(BLANK_LINE)];
  const callStarts = new Set([0, ...blankLines.map(({ index, 0: blank }) => firstFrom(at, index + blank.length))]);
  let position = 0;
  let cut = 0;
  for (const commentary of commentaries) {
    if (position >= hay.length) break;
    const { pieces, truncated } = commentaryPieces(commentary);
    if (pieces.length === 0) continue;
    let end = -1;
    for (const start of callStarts) {
      if (start >= position) end = piecesEndAt(hay, start, pieces);
      if (end >= 0) break;
    }
    if (end < 0) continue;
    position = end;
    cut = end === hay.length ? streamed.length : at[end - 1]! + 1;
    if (truncated && end < hay.length) {
      cut = blankLines.find(({ index }) => index >= cut)?.index ?? streamed.length;
      position = firstFrom(at, cut);
    }
  }
  return cut > 0 ? streamed.slice(cut).trimStart() : streamed;
}

/** Whether the words of a commentary already stand in the reply. */
export function commentaryCoveredByReply(commentary: string, reply: string | null | undefined): boolean {
  if (!reply?.trim()) return false;
  const pieces = commentaryPieces(commentary).pieces.filter(piece => piece !== '');
  const words = pieces.join('');
  if (words === '') return false;
  if (words.length >= CONTAINED_MIN_CHARS) return piecesWithin(comparable(reply), pieces);
  return reply.split(/\n\s*\n/).some(paragraph => comparable(paragraph) === words);
}
