/** The row of a terminal in which the cursor stands, as its output has drawn it. */
export interface DrawnRow {
  before: string;
  /** From the cursor on. */
  behind: string;
}

/** So much of the output is enough for one row, with what colours it. */
export const ROW_CHARS = 4096;
const PIECE =
  /\x1b\[[?>=]?([\d;]*)[ -/]*([@-~])|\x1b(?:\][^\x07\x1b]*(?:\x07|\x1b\\)|[PX^_][^\x1b]*\x1b\\|[ -/]*[0-~])|[\s\S]/gu;
/** These take two places. */
const WIDE = /[\p{sc=Han}\p{sc=Hangul}\p{sc=Hira}\p{sc=Kana}\u3000-\u303f\uff01-\uff60]/u;

const UNKNOWN = '\ufffd';

export function drawnRow(output: string): DrawnRow {
  let cells: string[] = [];
  let at = 0;
  const fill = (count: number) => {
    while (cells.length < count) cells.push(' ');
  };
  for (const [piece, numbers = '', command] of output.slice(output.lastIndexOf('\n') + 1).matchAll(PIECE)) {
    if (command === undefined) {
      if (piece === '\r') at = 0;
      else if (piece === '\b') at = Math.max(0, at - 1);
      else if (piece === '\t') at = (at | 7) + 1;
      else if (piece >= ' ' && piece !== '\x7f') {
        fill(at);
        cells[at++] = piece;
        if (WIDE.test(piece)) cells[at++] = '';
      }
      continue;
    }
    const count = Number.parseInt(numbers, 10) || 1;
    if (command === 'C') at += count;
    else if (command === 'D') at = Math.max(0, at - count);
    else if (command === 'G') at = count - 1;
    else if (command === 'P') cells.splice(at, count);
    else if (command === '@') cells.splice(at, 0, ...Array<string>(count).fill(' '));
    else if (command === 'X') cells.fill(' ', at, at + count);
    else if ('JK'.includes(command)) cells = /^[123]$/.test(numbers) ? [] : cells.slice(0, at);
    else if ('ABHdf'.includes(command)) {
      // In another row, of which nobody has kept what stands there.
      if ('Hf'.includes(command)) at = (Number.parseInt(numbers.split(';')[1] ?? '', 10) || 1) - 1;
      cells = Array<string>(at).fill(UNKNOWN);
    }
  }
  fill(at);
  return { before: cells.slice(0, at).join(''), behind: cells.slice(at).join('').trimEnd() };
}

/** Some prompts have the time or a result at their right end, away from the cursor. */
export const endsAtCursor = ({ before, behind }: DrawnRow): boolean =>
  !before.includes(UNKNOWN) && !/^ ?\S/.test(behind);

/** How shells end their prompts. After “>”, which many programs have as well, only with whose shell it is, or where. */
const PROMPT = /(?:^\s*[➜❯λ].*|[$%#❯➜»›λ\ue0b0]|[~@/\\].*>)\s*$/u;
/** Those of databases, and how far something has come. */
const NO_PROMPT = /^\S+[=*!"'(-][#>]\s*$|(?:^|[\s[(])[\d.]+%\s*$/;

export const isShellPrompt = (row: DrawnRow): boolean =>
  endsAtCursor(row) && PROMPT.test(row.before) && !NO_PROMPT.test(row.before);

/** A command has begun and isn't whole: a quote is open, a loop, or a text that goes into a file. */
const REST =
  'for|while|repeat|select|until|if|then|else|elif|elif-then|math|cond|cmdor|cmdand|pipe|errpipe|foreach|case|function|subsh|cursh|array|d?quote|bquote|cmdsubst|mathsubst|heredocd?|brace|braceparam|always|read';
/** Where nobody edits the line, Ctrl+L stands on it. */
const CONTINUED = new RegExp(String.raw`^(?:(?:(?:${REST}) ?)*> ?|\s+|.*\^L)$`);
export const isInsideCommand = ({ before }: DrawnRow): boolean => CONTINUED.test(before);
