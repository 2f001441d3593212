/** How a file differs, as lines that can be drawn one by one. */
import { diffWordsWithSpace, structuredPatch } from 'diff';
import type { LocalFileDiff } from '../../../core-contracts/runner/files/runChanges.ts';

export interface DiffLine {
  is: ' ' | '+' | '-';
  /** Its number before and after; null where it is not there. */
  from: number | null;
  to: number | null;
  text: string;
  /** What it came in the place of, or what came in its place. */
  pair: string | null;
  /** The last line of a file that ends without an end of line, where that differs. */
  isOpen: boolean;
}

/** Why there are no lines to show. */
export type NoLines = 'binary' | 'tooDifferent' | 'notCompared' | 'same' | 'lineEnds' | 'empty';

export interface Difference {
  hunks: readonly (readonly DiffLine[])[];
  says: NoLines | null;
  /** Null where nobody has counted them all. */
  count: { added: number; removed: number } | null;
  isCut: boolean;
}

/** Two long texts that share most of their lines in another order would hold the window up. */
const LONGEST_MS = 200;
const CONTEXT = 3;
const NONE = { added: 0, removed: 0 };

export function differenceOf({ path, before, after, binary, truncated }: LocalFileDiff): Difference {
  const without = (says: NoLines, count: Difference['count'] = NONE): Difference => ({
    hunks: [],
    says,
    count,
    isCut: false,
  });
  if (binary) return without('binary');
  if (before === null && after === null) return without('notCompared', null);
  const [old, now] = [before ?? '', after ?? ''];
  if (old === now && !truncated) return without(old === '' ? 'empty' : 'same');
  // Else a file of which only the line ends changed would be all new, and nobody could see why.
  const options = { context: CONTEXT, timeout: LONGEST_MS, stripTrailingCr: true };
  const patch = structuredPatch(path, path, old, now, undefined, undefined, options);
  if (!patch) return without('tooDifferent', null);
  const hunks = patch.hunks.map(({ oldStart, newStart, lines }) => linesOf(lines, oldStart, newStart));
  const counted = (sign: DiffLine['is']) => hunks.flat().filter(({ is }) => is === sign).length;
  return {
    hunks,
    says: hunks.length > 0 ? null : old === now ? 'same' : 'lineEnds',
    count: truncated ? null : { added: counted('+'), removed: counted('-') },
    isCut: truncated,
  };
}

function linesOf(lines: readonly string[], oldStart: number, newStart: number): DiffLine[] {
  let [from, to] = [oldStart, newStart];
  const read: DiffLine[] = [];
  for (const line of lines) {
    const is = line[0] as DiffLine['is'] | '\\';
    // “No newline at end of file”, of the line before it.
    if (is === '\\') read.at(-1)!.isOpen = true;
    else {
      const numbers = { from: is === '+' ? null : from++, to: is === '-' ? null : to++ };
      read.push({ is, ...numbers, text: line.slice(1), pair: null, isOpen: false });
    }
  }
  pairUp(read);
  return read;
}

/** Lines that go, and then as many that come in their place. */
function pairUp(lines: DiffLine[]) {
  for (let at = 0; at < lines.length; ) {
    const first = at;
    while (lines[at]?.is === '-') at++;
    const middle = at;
    while (lines[at]?.is === '+') at++;
    for (let one = 0; one < Math.min(middle - first, at - middle); one++) {
      const [old, now] = [lines[first + one]!, lines[middle + one]!];
      [old.pair, now.pair] = [now.text, old.text];
    }
    if (at === first) at++;
  }
}

export interface LinePart {
  text: string;
  isChanged: boolean;
}

/** Whoever writes longer lines doesn't read them word by word: a packed script has a single one. */
const LONG_LINE = 1_000;
const MOST_EDITS = 400;
/** What stays of each end of a long stretch. */
const END_CHARS = 200;

/** A line with its changed words marked. Of a long one the stretches are cut in their middle, so that each change shows. */
export function partsOf({ is, text, pair }: Pick<DiffLine, 'is' | 'text' | 'pair'>): LinePart[] {
  const parts = pair === null ? [{ text, isChanged: false }] : changedParts(text, pair, is === '-');
  return text.length <= LONG_LINE ? parts : parts.map(part => ({ ...part, text: cutMiddle(part.text) }));
}

function changedParts(text: string, pair: string, isOld: boolean): LinePart[] {
  const isShort = Math.max(text.length, pair.length) <= LONG_LINE;
  const [old, now] = isOld ? [text, pair] : [pair, text];
  const changes = isShort ? diffWordsWithSpace(old, now, { maxEditLength: MOST_EDITS }) : undefined;
  if (!changes) return aroundMiddle(text, pair);
  const mine = changes.filter(({ added, removed }) => !(isOld ? added : removed));
  const parts: LinePart[] = [];
  mine.forEach(({ value, added, removed }, at) => {
    // Words side by side are one change, not one each.
    const isBetween = value.trim() === '' && isChange(mine[at - 1]) && isChange(mine[at + 1]);
    const isChanged = added || removed || isBetween;
    const last = parts.at(-1);
    if (last?.isChanged === isChanged) last.text += value;
    else parts.push({ text: value, isChanged });
  });
  return parts;
}

const isChange = (part: { added: boolean; removed: boolean } | undefined) => (part?.added || part?.removed) ?? false;

/** All between what both begin and end with. */
function aroundMiddle(text: string, pair: string): LinePart[] {
  const shorter = Math.min(text.length, pair.length);
  let head = 0;
  while (head < shorter && text[head] === pair[head]) head++;
  let tail = 0;
  while (tail < shorter - head && text.at(-1 - tail) === pair.at(-1 - tail)) tail++;
  const end = text.length - tail;
  return [
    { text: text.slice(0, head), isChanged: false },
    { text: text.slice(head, end), isChanged: true },
    { text: text.slice(end), isChanged: false },
  ].filter(part => part.text !== '');
}

const cutMiddle = (text: string) =>
  text.length <= 2 * END_CHARS ? text : `${text.slice(0, END_CHARS)} … ${text.slice(-END_CHARS)}`;
