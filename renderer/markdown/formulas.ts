/** Formulas. They stand as they were written: stars, lines and backslashes mean something else in them. */

/** Ends a text that is still being written: stands for all signs that would close what is open in it. */
export const UNFINISHED = '\ue000';
const PAIRS = [
  { open: '$$', form: /\$\$((?:\\[\s\S]|[^\\$\ue000]|\$(?!\$)){1,4000})(?:\$\$|\ue000)/y },
  { open: '\\(', form: /\\\(((?:\\[^()]|[^\\\ue000]){1,4000})(?:\\\)|\ue000)/y },
  { open: '\\[', form: /\\\[((?:\\[^[\]]|[^\\\ue000]){1,4000})(?:\\\]|\ue000)/y },
];
const BETWEEN_DOLLARS = /\$(?!\s)((?:\\[^\n]|[^\\$`\n]){1,1000})\$/y;
const LETTER = /[\p{L}\p{N}]/u;
/** `$5 = 4 euros, US$`: a number and a word. */
const PRICE = /^[\d.,]+\s*(?:\p{L}{2}|[\u2e80-\uffef]|[kmb]\b)/iu;
/** The same signs stand around what is none: `\[1\]`, `\(see below\)`, and `$$ or $$$` for what a meal costs. */
const CALCULATES = /[\\^=+<>{}]/;
const isPlain = (words: string) => !CALCULATES.test(words) && (/\p{L}{2}/u.test(words) || !/\p{L}/u.test(words));

/** Money, what stands up to the next price, and Chinese words between two signs of money. */
const isPrice = (words: string) =>
  CALCULATES.test(words) ? /^[\d.,]/.test(words) && PRICE.test(words) : /^[\d.,]|[\u2e80-\uffef]/.test(words);

const at = (form: RegExp, text: string, place: number) => {
  form.lastIndex = place;
  return form.exec(text);
};

/** The formula that begins at this place, with the signs around it. */
export function formulaAt(text: string, place: number): string | null {
  for (const { open, form } of PAIRS) {
    if (!text.startsWith(open, place)) continue;
    const [formula, inside = ''] = at(form, text, place) ?? [];
    return formula && !isPlain(inside) ? formula : null;
  }
  if (text[place] !== '$' || LETTER.test(text[place - 1] ?? ' ')) return null;
  const [formula, inside = ''] = at(BETWEEN_DOLLARS, text, place) ?? [];
  const isFormula = formula && !/\s$/.test(inside) && !isPrice(inside);
  return isFormula && !LETTER.test(text[place + formula.length] ?? ' ') ? formula : null;
}

/** The formula that begins here and has no end yet, closed. Empty while it may only be one. */
export function openFormulaAt(text: string, place: number): string | null {
  const pair = PAIRS.find(({ open }) => text.startsWith(open, place));
  if (!pair) return text.slice(place) === '$' ? '' : null;
  // The last sign may be the first half of what closes it.
  const written = text.slice(place).replace(/[\\$\s]+$/, '');
  const inside = written.slice(2);
  if (inside.trim() === '') return '';
  return isPlain(inside) ? null : written + UNFINISHED;
}

/** The lines of a formula as they are shown. */
export const linesOf = (formula: string): string[] => formula.replace(UNFINISHED, '').split('\n');

const BLOCK = /^ {0,3}(?=\$\$|\\\[)/;
const LINE_END = /[ \t]*(?:\n|$)/y;
/** Lines of their own that are a formula, as the text begins with them: one may begin like an item of a list. */
export function formulaBlock(text: string): string | null {
  const indent = BLOCK.exec(text)?.[0].length;
  const formula = indent === undefined ? null : formulaAt(text, indent);
  if (!formula || /\n[ \t]*\n/.test(formula)) return null;
  const end = indent! + formula.length;
  const rest = at(LINE_END, text, end);
  return rest && text.slice(0, end + rest[0].length);
}

const FORMULA_OR_END = /\n(?: {0,3}(?=\$\$|\\\[)|[ \t]*(?=\n))/g;
const MOST_OF_TEXT = 8_000;
/** Lines that would end the text, or make it a heading, a list or a table. */
const LIKE_A_BLOCK = /\n[ \t]*[-+*>#=<|`~_\d]/;
/** Where a formula on lines of its own has to end the text above it, which would reach up to the next empty line. */
export function formulaLine(text: string): number | undefined {
  for (const { 0: found, index } of text.slice(0, MOST_OF_TEXT).matchAll(FORMULA_OR_END)) {
    if (text[index + found.length] === '\n') return undefined;
    if (LIKE_A_BLOCK.test(formulaBlock(text.slice(index + 1)) ?? '')) return index + 1;
  }
  return undefined;
}

const BEGINS_LINE = /^([ \t]*)(?:\$\$|\\\[)/;
/** A growing text that has a formula on lines of its own near its end: closed, or with `calm` of what follows it. */
export function withLastFormula(lines: readonly string[], calm: (rest: string) => string): string | null {
  const isEmpty = (line: string, at: number) => at < lines.length - 1 && line.trim() === '';
  const first = lines.findLastIndex(isEmpty) + 1;
  if (lines.slice(first).join('\n').length > MOST_OF_TEXT) return null;
  for (let from = first; from < lines.length; from++) {
    const indent = BEGINS_LINE.exec(lines[from]!)?.[1];
    if (indent === undefined) continue;
    const text = lines.slice(from).join('\n');
    const whole = formulaAt(text, indent.length);
    const closed = whole ? null : openFormulaAt(text, indent.length);
    if (closed !== null) return [...lines.slice(0, from), indent + closed].join('\n');
    const to = from + (whole?.split('\n').length ?? 0);
    if (to <= from + 1) continue;
    const rest = lines.slice(to);
    return [...lines.slice(0, to), ...(rest.length > 0 ? [calm(rest.join('\n'))] : [])].join('\n');
  }
  return null;
}
