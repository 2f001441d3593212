/**
 * What means nothing to Markdown is hidden from it while the rest is read: each of its characters becomes one that nobody
 * writes. The text keeps its length, and says itself what stood there.
 */

/** The first character, those within, and the last one: each takes 128 places. */
const [FIRST, WITHIN, LAST] = [0xe400, 0xe480, 0xe500];
const HIDDEN = '[\\ue400-\\ue47f][^\\ue400-\\ue47f\\ue500-\\ue57f]*[\\ue500-\\ue57f]';
const ALL = new RegExp(HIDDEN, 'g');
const HERE = new RegExp(HIDDEN, 'y');
const BEGINS = /[\ue400-\ue47f]/;
export const HIDDEN_BEGINS = '\\ue400-\\ue47f';
/** `>` before a further line belongs to the quote in which it stands. */
const OF_QUOTE = '\u0001';
const OF_QUOTE_AND_BLANK = /\u0001 ?/g;

const moved = (text: string, to: number) =>
  text.replace(/[\u0000-\u007f]/g, one => String.fromCharCode(to + one.charCodeAt(0)));
const movedBack = (text: string) =>
  text.replace(/[\ue400-\ue57f]/g, one => String.fromCharCode((one.charCodeAt(0) - FIRST) % 128));

/** At least two characters, of which the first and the last one are plain signs. */
export function hide(text: string, isInQuote = false): string {
  const inside = text.slice(1, -1);
  const within = isInQuote ? inside.replace(/\n[ \t>]+/g, start => start.replaceAll('>', OF_QUOTE)) : inside;
  return moved(text[0]!, FIRST) + moved(within, WITHIN) + moved(text.at(-1)!, LAST);
}

/** All as it was written. */
export const unhidden = (text: string): string =>
  BEGINS.test(text) ? text.replace(ALL, found => movedBack(found).replaceAll(OF_QUOTE, '>')) : text;

/** What is hidden at this place, and how many characters it takes there. */
export function hiddenAt(text: string, place: number): { written: string; length: number } | null {
  HERE.lastIndex = place;
  const found = HERE.exec(text)?.[0];
  return found ? { written: movedBack(found).replace(OF_QUOTE_AND_BLANK, ''), length: found.length } : null;
}
