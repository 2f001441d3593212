/** Texts of others, where a person decides by what they read. */

/** Characters that are not seen and can turn the order of what stands beside them. */
const HIDDEN = /[\u061c\u200b-\u200f\u202a-\u202e\u2066-\u2069\ufeff]/g;
const CONTROL = /[\u0000-\u001f\u007f-\u009f\u2028\u2029]/g;
/** `JSON.stringify` leaves these as they are. */
const UNESCAPED = /[\u007f-\u009f\u061c\u200b-\u200f\u2028-\u202e\u2066-\u2069\ufeff]/g;

/** The text on one line: it cannot pass for several. */
export const onOneLine = (text: string): string => text.replace(HIDDEN, '').replace(CONTROL, ' ');

/** A JSON value over several lines, also where a text in it has some. Everything hidden shows as its escape. */
export function readableJson(value: unknown): string {
  const text = JSON.stringify(value, null, 2) ?? 'null';
  return text
    .replace(UNESCAPED, character => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`)
    .replace(/\\(?:u[0-9a-f]{4}|.)/g, escaped => (escaped === '\\n' ? '\\n\n    ' : escaped));
}
