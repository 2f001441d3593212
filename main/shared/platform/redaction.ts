import { KNOWN_SHAPE, RANDOM_RUN } from '../../../shared/secretShapes.ts';

const HIDDEN = '[redacted]';

const PASSWORD_NAMES = 'passw(?:or)?d|passphrase|secret';
const KEY_NAMES = 'token(?!s)|api[_-]?key|access[_-]?key|private[_-]?key|credential|admin[_-]?grant';
const PASSWORD_NAME = new RegExp(PASSWORD_NAMES, 'i');
const SECRET_NAME = new RegExp(`${PASSWORD_NAMES}|${KEY_NAMES}|authorization|cookie`, 'i');

/** Whether a field of this name holds a credential. */
export const isSecretName = (name: string) => SECRET_NAME.test(name);

// Each pattern starts at a fixed word or at the start of a run, so that no text makes it slow.
const PRIVATE_KEY = /-----BEGIN [A-Z ]{0,30}PRIVATE KEY-----[\s\S]*?(?:-----END [A-Z ]{0,30}PRIVATE KEY-----|$)/g;
const HEADER =
  /((?:authorization|cookie)["']?\s{0,8}[:=]\s{0,8})("(?:[^"\\\r\n]|\\.)*"?|'[^'\r\n]*'?|[^\s"'][^\r\n"']*)/gi;
const BEARER = /\b(bearer\s{1,8})[\w.~+/=-]{8,}/gi;
const URL_USER = /(\b[a-z][a-z0-9+.-]{0,20}:\/\/)[^\s/@"']{1,400}@/gi;
const URL_SECRET = /([?&#](?:code|state|user|ticket|sig|signature|grant|key)=)[^\s&#"']+/gi;
const NAMED = new RegExp(
  `((?:${PASSWORD_NAMES}|${KEY_NAMES})[\\w.-]{0,40}["']?)(\\s{0,8}[:=]\\s{0,8}|\\s{1,8})("(?:[^"\\\\\\r\\n]|\\\\.)*"?|'[^'\\r\\n]*'?|[^\\s,;&"']+)`,
  'gi',
);

/** Free text made fit for a log: credentials are masked, the home folder is `~`. A second run changes nothing. */
export function redactLogText(text: string, { homeDir = '' }: { homeDir?: string } = {}): string {
  const safe = text
    .replace(PRIVATE_KEY, HIDDEN)
    .replace(HEADER, (_, name: string, value: string) => name + masked(value))
    .replace(BEARER, `$1${HIDDEN}`)
    .replace(URL_USER, `$1${HIDDEN}@`)
    .replace(URL_SECRET, `$1${HIDDEN}`)
    .replace(NAMED, maskNamed)
    .replace(KNOWN_SHAPE, HIDDEN)
    .replace(RANDOM_RUN, HIDDEN);
  return withoutHome(safe, homeDir);
}

function maskNamed(whole: string, name: string, link: string, value: string, at: number, text: string): string {
  const bare = value.replace(/^["']|["']$/g, '');
  // What asks for it leaves room for the answer, which nobody sees: the next line says something else.
  if (/: \r?\n$/.test(link)) return whole;
  if (!/[:=]/.test(link)) {
    // Only a command line joins name and value by a blank: --password hunter2
    const isFlag = /(?:^|\s)--?[\w-]{0,40}$/.test(text.slice(Math.max(0, at - 43), at));
    if (!isFlag || bare.startsWith('-')) return whole;
  } else if (!PASSWORD_NAME.test(name)) {
    if (/^\d{1,9}$/.test(bare)) return whole;
    // "Could not read userToken: Error …" is a sentence, "userToken: 4f9a…" is not.
    if (value === bare && !link.includes('=') && !/\d/.test(bare) && bare.length < 20) return whole;
  }
  return name + link + masked(value);
}

/** Keeps the quotes, so that JSON stays JSON. */
function masked(value: string): string {
  const quote = /^["']/.exec(value)?.[0] ?? '';
  return quote + HIDDEN + quote;
}

function withoutHome(text: string, home: string): string {
  const folder = home.replace(/[/\\]+$/, '');
  if (folder.length < 2) return text;
  let result = text;
  for (const form of new Set([folder, encodeURI(folder)])) {
    const parts = result.split(form);
    result = parts.reduce((before, after) => `${before}${/^[\w.-]/.test(after) ? form : '~'}${after}`);
  }
  return result;
}
