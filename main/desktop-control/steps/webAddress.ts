import { DesktopControlError } from '../companion/desktopControlError.ts';

export const DESKTOP_URL_FAILURE_CODES = Object.freeze({
  localFile: 'desktop_url_local_file',
  invalid: 'desktop_url_invalid',
  unsupportedScheme: 'desktop_url_scheme_unsupported',
  credentials: 'desktop_url_credentials',
}); // assumed
const HTTP_URL = /^https?:\/\/[^\s\u0000-\u001f\u007f/?#][^\s\u0000-\u001f\u007f]{0,8191}$/i;

/** Only what a browser may open, and nothing that signs in by its address. */
export function safeDesktopUrl(value: unknown): URL {
  const text = typeof value === 'string' ? value.trim() : '';
  const fail = (reason: keyof typeof DESKTOP_URL_FAILURE_CODES, message: string) =>
    new DesktopControlError(DESKTOP_URL_FAILURE_CODES[reason], message);
  if (/^(?:~|\/(?!\/)|file:)/i.test(text)) {
    throw fail('localFile', 'A local file address (file://) cannot be opened as a web address.');
  }
  const url = URL.parse(text);
  if (!url) throw fail('invalid', 'The URL is invalid.');
  if (url.protocol !== 'https:' && url.protocol !== 'http:') {
    throw fail('unsupportedScheme', `Only http(s) URLs can be opened (not ${url.protocol.slice(0, 32)}).`);
  }
  if (url.username !== '' || url.password !== '') {
    throw fail('credentials', 'The URL must not carry a user name or password.');
  }
  if (!HTTP_URL.test(text)) throw fail('invalid', 'The URL is invalid.');
  return url;
}
