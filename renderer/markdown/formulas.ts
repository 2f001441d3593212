/** Where formulas stand in a text. They are found before anything else, and hidden from it. */
import { type Fence, fenceAfter } from './fences.ts';
import { hide } from './hidden.ts';

const ENDS: Readonly<Record<string, string>> = { $: '$', $$: '$$', '\\(': '\\)', '\\[': '\\]' };
const SIGNS = /^(?:\$\$?|\\[([])|(?:\$\$?|\\[)\]])$/g;
export const withoutSigns = (written: string): string => written.replace(SIGNS, '');
/** Longer ones are none, or nobody could read them. */
const MOST = 4_000;

const NOT_BESIDE = /[\p{Script=Latin}\d$]/u;
/** But `the $n$th one`. */
const ORDINAL = /^(?:th|st|nd|rd)(?!\p{L})/u;
const MAY_BE_ORDINAL = /^(?:th?|st?|nd?|rd?)?$/;
/** What stands before a formula that has a line of its own: nothing but signs of quotes and lists. */
const MOST_BEFORE = 60;
const LINE_BEGINS = /\n[ \t>]*(?:(?:[-*+]|\d{1,9}[.)])[ \t]+)*$/;

/** Signs that stand in formulas, and in no sentence. */
const SIGN = /[\\^={}<>+]/;
/** Before any of them: two words, a price with what it is for, a sentence that goes on. So much stays true whatever follows. */
const BEGINS_LIKE_TEXT = new RegExp(
  [
    // `Joe's ($$), Al ($$)`, and cells of a table.
    String.raw`^\s*(?:\)|\|\s)`,
    String.raw`^[^\\^={}<>+]*?\p{L}[^\\^={}<>+\p{L}]*\s[^\\^={}<>+\p{L}]*\p{L}{3}`,
    String.raw`^\s?\d[\d.,]*[kmb]?[^\\^={}<>+\p{L}]*[\s/][^\\^={}<>+\p{L}]*(?:\p{L}\s+)?(?!d[a-z]\b)\p{L}{2}`,
    String.raw`^\s?\d[\d.,]*\s*(?:[\u2e80-\uffef]|\|\s)`,
    String.raw`^[^\\^={}<>+]*[\u3001-\u303f\uff01-\uff1f“”]`,
  ].join('|'),
  'iu',
);
/** How far a text is read to tell whether it begins so. */
const BEGINNING = 200;
const PLAIN_WORDS = /\p{L}{4}|\p{L}{2}\s+(?!d[a-z]\b)\p{L}{2}|[\u2e80-\uffef]/u;

/** The corners of a square: `$ABCD$`. */
const CAPITALS = /^[A-Z]{4,8}$/;

/** Whether what stands between such signs says something else: `\[1\]`, `\(see below\)`, `$5 to 10$`. */
function isText(inside: string, open: string, mayBePrice: boolean): boolean {
  if (!/[\p{L}\p{N}\\]/u.test(inside)) return true;
  const isBare = !SIGN.test(inside);
  if ((mayBePrice || isBare) && BEGINS_LIKE_TEXT.test(inside.slice(0, BEGINNING))) return true;
  if (!isBare || CAPITALS.test(inside)) return false;
  if (open === '\\[' && /^(?:[\d\s,.–-]+|\w)$/.test(inside)) return true;
  // `$ or $`, `$ 5 y $ 6`, `$5–US$6`, `$5/€4/$6`
  return PLAIN_WORDS.test(inside) || (mayBePrice && /^\s+(?:\p{L}{2,}\s+$|\d)|–[A-Z]{1,3}$|[€£¥]/u.test(inside));
}

/** Between single signs of money: blanks at both ends or none, but neither `5 $ or 6 $` nor lines that begin with `$ `. */
const isEven = (words: string, before: string) =>
  /^\s/.test(words) === /\s$/.test(words) &&
  !/^\s*\n|\n\s*$/.test(words) &&
  !(/^\s/.test(words) && /\d\s?$/.test(before));

/** Looks up where a pattern is found next. The places asked about only ever go up. */
function nextPlace(text: string, pattern: RegExp): (from: number) => number {
  let found = -1;
  return from => {
    if (found < from) {
      pattern.lastIndex = from;
      found = pattern.exec(text)?.index ?? Number.POSITIVE_INFINITY;
    }
    return found;
  };
}

/** Hides the formulas of a text without blocks of code. A growing one ends where it may still go on with a formula. */
function hideIn(text: string, isGrowing: boolean): string {
  const marks = [...text.matchAll(/\\[\s\S]|\$+/g)];
  const looked = new Map<string, number>();
  /** The next sign that ends what a sign has begun. Between two single ones stands no other amount of money. */
  const nextEnd = (end: string, after: number) => {
    let at = Math.max(looked.get(end) ?? 0, after + 1);
    while (at < marks.length && (end === '$' ? marks[at]![0][0] !== '$' : marks[at]![0] !== end)) at++;
    looked.set(end, at);
    return marks[at];
  };
  const textEnds = nextPlace(text, /`|\n[ \t>]*(?=\n)/g);
  const lineEnds = nextPlace(text, /`|\n[ \t>]*(?:\n|[-*+#|]|\d{1,9}[.)][ \t])/g);
  let shown = '';
  let done = 0;
  for (const [at, { 0: begin, index: from }] of marks.entries()) {
    const end = ENDS[begin];
    if (!end || from < done || (begin === '$' && NOT_BESIDE.test(text[from - 1] ?? ''))) continue;
    const before = (from < MOST_BEFORE ? '\n' : '') + text.slice(Math.max(0, from - MOST_BEFORE), from);
    const isOwnLine = (begin === '$$' || begin === '\\[') && LINE_BEGINS.test(before);
    const mayBePrice = begin[0] === '$' && !isOwnLine;
    const inside = from + begin.length;
    const limit = (isOwnLine ? textEnds : lineEnds)(inside);
    const found = nextEnd(end, at);
    if (!found || found.index >= limit || found.index > inside + MOST) {
      const mayEnd = isGrowing && !found && limit > text.length && text.length < inside + MOST;
      if (mayEnd && !(mayBePrice && BEGINS_LIKE_TEXT.test(text.slice(inside, inside + BEGINNING))))
        return shown + text.slice(done, from);
      continue;
    }
    const words = text.slice(inside, found.index);
    if (found[0] !== end || (end === '$' && !isEven(words, before))) continue;
    if (isText(words, begin, mayBePrice)) continue;
    const to = found.index + end.length;
    // What follows decides: `$35–$45`, and whether it has a line of its own.
    const after = text.slice(to, to + (isOwnLine ? MOST_BEFORE : 3));
    const isLast = isOwnLine ? /^[ \t]*$/.test(after) : end[0] === '$' && MAY_BE_ORDINAL.test(after);
    if (isGrowing && isLast) return shown + text.slice(done, from);
    if (end === '$' && NOT_BESIDE.test(after[0] ?? '') && !ORDINAL.test(after)) continue;
    shown += text.slice(done, from) + hide(text.slice(from, to), isOwnLine && before.includes('>'));
    done = to;
  }
  return shown + text.slice(done);
}

/** Hides the formulas, and in texts about code the fences of their own code. A growing text ends before what may be one. */
export function hideVerbatim(source: string, isGrowing = false): string {
  const mayHold = /\$|\\[([]/.test(source);
  if (!/`{3}|~{3}/.test(source)) return mayHold ? hideIn(source, isGrowing) : source;
  if (!mayHold && !/(?:`{3}|~{3})\s*(?:markdown|md)\b/i.test(source)) return source;
  let shown = '';
  let open: Fence | null = null;
  let from = 0;
  let place = 0;
  for (const line of source.split('\n')) {
    const next = fenceAfter(open, line);
    const end = place + line.length;
    if (!open && next) {
      shown += hideIn(source.slice(from, place), false);
      from = place;
    } else if (open && next && open.isInner !== next.isInner) {
      shown += source.slice(from, place) + hide(line);
      from = end;
    } else if (open && !next) {
      shown += source.slice(from, end);
      from = end;
    }
    open = next;
    place = end + 1;
  }
  const rest = source.slice(from);
  return shown + (open ? rest : hideIn(rest, isGrowing));
}
