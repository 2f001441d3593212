/** Texts of others, where a person decides by what they read. */

/** Characters that are not seen. They can turn the order of what stands beside them, and spell whole sentences. */
const HIDDEN = /\p{Default_Ignorable_Code_Point}+/gu;
const [SEEN_BEFORE, SEEN_AFTER] = [/[^\s\p{Cc}]$/u, /^[^\s\p{Cc}]/u];
const CONTROL = /[\u0000-\u001f\u007f-\u009f\u2028\u2029]/g;
/** `JSON.stringify` leaves these as they are. */
const UNESCAPED = /(?![\ufe0e\ufe0f])[\u007f-\u009f\u2028\u2029\p{Default_Ignorable_Code_Point}]/gu;

/** Some show nothing without being spaces. */
const BLANK = String.raw`[\s\p{Cc}\p{Default_Ignorable_Code_Point}\u2800]`;
const BREAK = String.raw`[\n-\r\u0085\u2028\u2029]`;
const IN_LINE = `[${BLANK}--${BREAK}]`;
/** So many, side by side or as lines, that nobody writes them to be read. What only stands in a new line stays in it. */
const LONG_BLANK = new RegExp(`(?:${IN_LINE}*${BREAK}){24,}|${IN_LINE}{24,}`, 'gv');

/** A long run of blanks would push what comes after it out of sight: it is shown as what it is. */
export const namedBlanks = (text: string): string =>
  text.replace(LONG_BLANK, ({ length }) => (length === text.length ? ' ' : ` ␣×${length} `));

/** What is left shapes the character before it, or joins two as emoji and some scripts need it. */
export const withoutHidden = (text: string): string =>
  text.replace(HIDDEN, (hidden, at: number) => {
    if (!SEEN_BEFORE.test(text.slice(Math.max(0, at - 2), at))) return '';
    const [shape = ''] = /^[\ufe0e\ufe0f]/.exec(hidden) ?? [];
    const rest = hidden.slice(shape.length);
    const end = at + hidden.length;
    const joins = /^[\u200c\u200d]$/.test(rest) && SEEN_AFTER.test(text.slice(end, end + 2));
    return joins ? hidden : shape;
  });

/** The text on one line: it cannot pass for several. */
export const onOneLine = (text: string): string => withoutHidden(namedBlanks(text.replace(CONTROL, ' ')));

/** Thousands of accents on one letter keep a page busy for minutes. No language has so many. */
export const withFewMarks = (text: string): string => text.replace(/(\p{M}{16})\p{M}+/gu, '$1');

/** What a person sees of words that somebody else wrote: all that may be sent in their name. */
export const asSeen = (text: string): string => namedBlanks(text).split('\n').map(onOneLine).join('\n');

/** In quotes that it cannot end, to go on as if the rest were ours. */
export const quoted = (text: string): string =>
  `“${onOneLine(text)
    .replace(/[“„‟〝]/g, '‘')
    .replace(/["”″〞＂]/g, '’')}”`;

const escaped = (character: string) =>
  Array.from(
    { length: character.length },
    (_, at) => `\\u${character.charCodeAt(at).toString(16).padStart(4, '0')}`,
  ).join('');

/** A JSON value over several lines, also where a text in it has some. Everything hidden shows as its escape. */
export function readableJson(value: unknown): string {
  const named = (_: string, part: unknown) => (typeof part === 'string' ? namedBlanks(part) : part);
  const text = JSON.stringify(value, named, 2) ?? 'null';
  return text.replace(UNESCAPED, escaped).replace(/\\(?:u[0-9a-f]{4}|.)/g, one => (one === '\\n' ? '\\n\n    ' : one));
}
