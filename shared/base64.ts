/** Base64 as records carry it: the plain alphabet, padded, without white space. */

const ALPHABET = /^[A-Za-z0-9+/]*={0,2}$/;

export const isBase64 = (value: string): boolean => value.length % 4 === 0 && ALPHABET.test(value);

/** How many bytes such a text holds. */
export const base64ByteLength = (value: string): number =>
  (value.length / 4) * 3 - (value.endsWith('==') ? 2 : value.endsWith('=') ? 1 : 0);

/** Null for a text that is none. */
export function decodeBase64(value: string): Uint8Array<ArrayBuffer> | null {
  if (!isBase64(value)) return null;
  const binary = atob(value);
  const bytes = new Uint8Array(binary.length);
  for (let at = 0; at < binary.length; at++) bytes[at] = binary.charCodeAt(at);
  return bytes;
}

const DIGITS = new TextEncoder().encode('ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/');
const PADDING = 61;

/** Many times as fast as `btoa`, which wants the bytes as text first. */
export function encodeBase64(bytes: Uint8Array): string {
  const text = new Uint8Array(Math.ceil(bytes.length / 3) * 4);
  for (let at = 0, to = 0; at < bytes.length; at += 3, to += 4) {
    const three = (bytes[at]! << 16) | ((bytes[at + 1] ?? 0) << 8) | (bytes[at + 2] ?? 0);
    text[to] = DIGITS[three >> 18]!;
    text[to + 1] = DIGITS[(three >> 12) & 63]!;
    text[to + 2] = at + 1 < bytes.length ? DIGITS[(three >> 6) & 63]! : PADDING;
    text[to + 3] = at + 2 < bytes.length ? DIGITS[three & 63]! : PADDING;
  }
  return new TextDecoder().decode(text);
}
