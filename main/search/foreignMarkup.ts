/** Text out of the markup of foreign pages. */

const named: readonly [RegExp, string][] = [
  [/&amp;/g, '&'],
  [/&quot;/g, '"'],
  [/&#39;|&apos;/g, "'"],
  [/&lt;/g, '<'],
  [/&gt;/g, '>'],
];

/** A number that is no character stays as it stands. */
const character = (reference: string, digits: string, base: number) => {
  const code = Number.parseInt(digits, base);
  return code <= 0x10ffff ? String.fromCodePoint(code) : reference;
};

/** In this order: what was escaped twice is decoded twice. */
export function decodeHtmlEntities(text: unknown): string {
  let decoded = String(text ?? '');
  for (const [reference, sign] of named) decoded = decoded.replace(reference, sign);
  return decoded
    .replace(/&#(\d+);/g, (reference, digits: string) => character(reference, digits, 10))
    .replace(/&#x([0-9a-f]+);/gi, (reference, digits: string) => character(reference, digits, 16));
}

export const stripSearchResultHtml = (markup: string): string =>
  decodeHtmlEntities(markup.replace(/<br\b[^<>]*>|&nbsp;/gi, ' ').replace(/<[^<>]*>/g, ''))
    .replace(/\s+/g, ' ')
    .trim();
