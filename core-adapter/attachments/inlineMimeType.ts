/** The types that a file can have inside a request of the send, and how its own is found. */
import { decodeBase64 } from '../../shared/base64.ts';
import { declaredMimeType } from './declaredType.ts';

const OFFICE = 'application/vnd.openxmlformats-officedocument';
const TYPE_BY_EXTENSION = new Map(
  Object.entries({
    txt: 'text/plain',
    pdf: 'application/pdf',
    png: 'image/png',
    jpg: 'image/jpeg',
    jpeg: 'image/jpeg',
    jfif: 'image/jpeg',
    webp: 'image/webp',
    docx: `${OFFICE}.wordprocessingml.document`,
    xlsx: `${OFFICE}.spreadsheetml.sheet`,
    pptx: `${OFFICE}.presentationml.presentation`,
  }),
);
export const ASSISTANT_RUN_FILE_MIME_TYPES: ReadonlySet<string> = new Set(TYPE_BY_EXTENSION.values());

const TEXT_EXTENSIONS = new Set(
  (
    'md markdown mdx csv tsv json jsonl ndjson yaml yml toml ini cfg conf env xml html htm css scss less js mjs cjs jsx ' +
    'ts tsx py rb go rs java kt swift c h cc cpp hpp cs php sh bash zsh sql log rst tex srt vtt svg'
  ).split(' '),
);
const TEXT_LIKE_TYPES = new Set([
  'application/json',
  'application/ld+json',
  'application/x-ndjson',
  'application/xml',
  'application/yaml',
  'application/x-yaml',
  'application/toml',
  'application/javascript',
  'application/x-javascript',
  'application/typescript',
  'application/x-sh',
  'application/sql',
  'application/x-sql',
  'image/svg+xml',
]);

/** Control characters that no text has: it may hold tabs, line ends, form feeds and escapes. */
const BINARY = /[\u0000-\u0008\u000e-\u001a\u001c-\u001f]/;

function looksLikeText(base64: string): boolean {
  const bytes = decodeBase64(base64);
  if (!bytes || bytes.length === 0) return false;
  try {
    return !BINARY.test(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
  } catch {
    return false;
  }
}

/** Null for a file that cannot travel like this. */
export function assistantRunUploadMimeType(file: { mimeType?: string; name?: string; base64?: string }): string | null {
  const { mimeType = '', name = '', base64 = '' } = file;
  const declared = declaredMimeType(mimeType).replace(/^image\/jpg$/, 'image/jpeg');
  if (ASSISTANT_RUN_FILE_MIME_TYPES.has(declared)) return declared;
  const says = declared !== '' && declared !== 'application/octet-stream';
  const dot = name.lastIndexOf('.');
  const extension = dot < 0 ? '' : name.slice(dot + 1).toLowerCase();
  const known = says ? undefined : TYPE_BY_EXTENSION.get(extension);
  if (known) return known;
  const isText = declared.startsWith('text/') || TEXT_LIKE_TYPES.has(declared) || TEXT_EXTENSIONS.has(extension);
  return isText || (!says && looksLikeText(base64)) ? 'text/plain' : null;
}
