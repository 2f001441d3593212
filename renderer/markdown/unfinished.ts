/**
 * The end of a text that is still being written: markers whose meaning is not known yet stay out of sight, and what is
 * open counts as closed, so that nothing flashes up in another form.
 */
import { type Fence, fenceAfter, isFence } from './fences.ts';
import { KIND_OF_QUOTE, UNFINISHED } from './inline.ts';

/** A line that may become a heading, an item, a quote, a rule, a fence or the underline of a heading. */
const BEGINS_BLOCK =
  /^[ \t>]*(?:#{1,6}|[-*+=_~`](?:[ \t]*[-*+=_~`])*|\d{1,9}[.)]?|[-*+][ \t]+\[[ xX]?\]?|[`~]{3,}[^\n]*|\[(?!\^)[^\]\n]*\]:[^\n]*)?[ \t]*$/;
/** Where the text of the last item, cell or line begins. */
const LEADS_IN =
  /^(?:[ \t]*(?:>|[-*+](?=[ \t])|(?<![-*+][ \t]+)\d{1,9}[.)](?=[ \t])))*(?:[ \t]*#{1,6}(?=[ \t]))?[ \t]*(?:\[[ xX]\][ \t]+)?/;
/** Of stars: the other kinds hold no sign that may go on. */
const RULE = /^[ \t>]*\*(?:[ \t]*\*){2,}[ \t]*$/;
const TABLE_ROW = /^[ \t>]*\|/;
const DELIMITER_ROW = /^[ \t>]*\|?[ \t]*:?-+:?[ \t]*(?:\|[ \t]*:?-+:?[ \t]*)*\|?[ \t]*$/;

/** No marker is longer, and the patterns would take seconds for a line of blanks alone. */
const MOST_OF_MARKER = 1_000;
const isMarker = (line: string, pattern: RegExp) => line.length <= MOST_OF_MARKER && pattern.test(line);

/** The last table, once its second line has said that it is one; before that its head would stand there as plain text. */
function withoutUnknownTable(lines: string[]): string[] {
  const end = lines.at(-1) === '' ? lines.length - 1 : lines.length;
  let first = end;
  while (first > 0 && TABLE_ROW.test(lines[first - 1]!)) first--;
  const isKnown = lines.length - first > 2 && isMarker(lines[first + 1]!, DELIMITER_ROW);
  // A row that has only its first border would be an empty one.
  if (isKnown) return /^[ \t>]*\|[ \t]*$/.test(lines.at(-1)!) ? lines.slice(0, -1) : lines;
  const isTable = first < end && lines.length - first < 3;
  return isTable ? lines.slice(0, first) : lines;
}

/** The Markdown of the last block as it is shown while it grows. */
export function calmedMarkdown(source: string): string {
  let lines = source.split('\n');
  const fence = lines.slice(0, -1).reduce(fenceAfter, null as Fence | null);
  if (fence) {
    const last = lines.at(-1)!.trim();
    return last !== '' && fence.marks.startsWith(last) ? lines.slice(0, -1).join('\n') : source;
  }
  // A setext underline or a rule takes the line before it along.
  if (isMarker(lines.at(-1)!, BEGINS_BLOCK)) lines = [...lines.slice(0, -1), ''];
  lines = withoutUnknownTable(lines);
  const last = lines.at(-1) ?? '';
  // Text goes on from line to line, but not from one item, cell or heading to the next.
  let start = lines.length - 1;
  while (start > 0 && LEADS_IN.exec(lines[start]!)![0].trim() === '' && !TABLE_ROW.test(lines[start]!)) {
    if (lines[start - 1]!.trim() === '' || isFence(lines[start - 1]!)) break;
    start--;
  }
  if (isMarker(lines[start] ?? '', RULE)) return lines.join('\n');
  const isRow = TABLE_ROW.test(last);
  const before = lines.slice(0, isRow ? -1 : start);
  const text = isRow ? last : lines.slice(start).join('\n');
  const at = isRow ? lastCell(text) : LEADS_IN.exec(text)![0].length;
  const shown = closedInline(text.slice(at), isRow);
  // Without words the beginning of an item would count to the text above it.
  if (shown === '' && !isRow && text.slice(0, at).trim() !== '') return before.join('\n');
  // With cells that come next it is told which signs stand in code.
  const next = isRow && text.includes('`') ? ' | |' : '';
  return [...before, text.slice(0, at) + shown + next].join('\n');
}

const CELL_BEGINS = /\\.|(`+)(?!`)[^`]*(?:\1|$)|\|/g;
const lastCell = (row: string): number =>
  1 + (row.matchAll(CELL_BEGINS).reduce((last, { 0: found, index }) => (found === '|' ? index : last), -1) ?? 0);

/** Longer text is shown as it is. */
const MOST_CLOSED = 8_000;
/** The words of a link are hardly ever longer, and nobody waits for more. */
const MOST_OF_WORDS = 200;

/** Inline text with what is open in it closed, or left out where nothing follows it yet. */
function closedInline(text: string, isCell = false): string {
  if (text.length > MOST_CLOSED) return text;
  const last = text.trimEnd().length - 1;
  let at = KIND_OF_QUOTE.exec(text)?.[0].length ?? 0;
  while (at < text.length) {
    const character = text[at]!;
    if (character === '\\') {
      if (at >= last) return end(text.slice(0, at));
      at += 2;
    } else if (character === '`') {
      const ticks = runFrom(text, at, '`');
      const close = text.indexOf(ticks, at + ticks.length);
      if (close < 0) {
        const code = text.slice(at + ticks.length);
        const unfinished = code.replace(/[`\s\\]+$/, '');
        // In a cell it comes whole: the next `|` may be one of its signs.
        if (unfinished === '' || isCell) return end(text.slice(0, at));
        return end(text.slice(0, at) + ticks + unfinished + ticks);
      }
      at = close + ticks.length;
    } else if (character === '*' || character === '_' || character === '~') {
      const run = runFrom(text, at, character);
      // It may be the first half of what closes the emphasis, or be meant as it stands.
      if (at + run.length === text.length) return end(text.slice(0, at));
      at += run.length;
    } else if (character === '!' && text[at + 1] === '[' && !linkEnd(text, at + 1)) {
      return end(text.slice(0, at));
    } else if (character === '[' && text[at - 1] !== ']') {
      if (!linkEnd(text, at)) return openLink(text, at);
      at++;
    } else if (character === '<' && /^<\/?(?:[a-z][^\s<>]*)?$/i.test(text.slice(at))) {
      return end(text.slice(0, at));
    } else at++;
  }
  return end(text);
}

const runFrom = (text: string, at: number, character: string): string => {
  let to = at;
  while (text[to] === character) to++;
  return text.slice(at, to);
};

const UNDERLINE = /^[ \t>]*=+$/;

/** `&nbsp`, of which the last sign is missing. */
const REFERENCE = /&(?:#\w{0,6}|[a-z]{0,8})$/;

function end(text: string): string {
  const shown = text.trimEnd().replace(REFERENCE, '');
  const line = shown.slice(shown.lastIndexOf('\n') + 1);
  const isBelow = isMarker(line, UNDERLINE) || isMarker(line, DELIMITER_ROW);
  return isBelow || !/[*_~<]/.test(shown) ? shown : shown + UNFINISHED;
}

/** Whether the bracket belongs to a link that is whole, or to none. */
function linkEnd(text: string, at: number): boolean {
  let depth = 0;
  for (let to = at; to < text.length; to++) {
    if (to - at > MOST_OF_WORDS) return true;
    if (text[to] === '\\') to++;
    else if (text[to] === '[') depth++;
    else if (text[to] === ']' && --depth === 0) {
      if (to === text.length - 1) return false;
      const next = text[to + 1];
      if (next === '[') return text.includes(']', to + 2);
      return next !== '(' || /^\((?:[^()\n]|\([^()\n]*\))*\)/.test(text.slice(to + 1));
    }
  }
  return false;
}

/** The words of a link whose address is still coming. Before it comes, they may be `[your name]`. */
function openLink(text: string, at: number): string {
  const words = /^\[(?:\\.|[^\\[\]])*\](?=\()/.exec(text.slice(at));
  return end(text.slice(0, at) + (words ? `${words[0]}()` : ''));
}
