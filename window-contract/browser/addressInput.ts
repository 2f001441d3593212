/** Tells typed addresses from words to search for. */

const SCHEME = /^[a-z][a-z0-9+.-]*:/i;
const HOST_AND_PORT = /^[a-z0-9.-]+:\d{1,5}(?:$|[/?#])/i;
const REST = '(?:[/?#].*)?$';
const IP = String.raw`localhost|\d{1,3}(?:\.\d{1,3}){3}|\[[0-9a-f:.]+\]`;
const IP_OR_LOCAL = new RegExp(`^(?:(?:${IP}|[a-z0-9-]+):\\d{1,5}|${IP})${REST}`, 'i');
const HOST_LIKE = new RegExp(String.raw`^(?:[a-z0-9-]+\.)+[a-z][a-z0-9-]*(?::\d{1,5})?${REST}`, 'i');

/** Null for what is no address. Any scheme passes: the address policy refuses it with its own code. */
export function resolvedAddress(typed: string): string | null {
  if (/^https?:\/\//i.test(typed)) return typed;
  if (/\s/.test(typed)) return null;
  if (SCHEME.test(typed) && !HOST_AND_PORT.test(typed)) return typed;
  if (IP_OR_LOCAL.test(typed)) return `http://${typed}`;
  return HOST_LIKE.test(typed) ? `https://${typed}` : null;
}
