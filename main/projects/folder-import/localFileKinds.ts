/** What a file of a folder is by its name, and whether its first bytes agree. */
import { extname } from 'node:path';
import { pictureTypeOf } from '../../../shared/firstBytes.ts';

export interface LocalFileKind {
  /** `metadata` and `unknown` travel by their facts alone. */
  kind: 'text' | 'binary' | 'metadata' | 'unknown';
  mediaType: string;
}

const named = (kind: LocalFileKind['kind'], types: Readonly<Record<string, string>>) =>
  Object.entries(types).flatMap(([mediaType, endings]) =>
    endings.split(' ').map((ending): [string, LocalFileKind] => [`.${ending}`, { kind, mediaType }]),
  );
const OFFICE = 'application/vnd.openxmlformats-officedocument';

const KINDS: ReadonlyMap<string, LocalFileKind> = new Map([
  ...named('text', {
    'text/plain': [
      ...[
        'txt text log ini cfg conf toml yaml yml xml sql sh bash zsh fish ps1 bat cmd py rb php pl lua r jl java kt kts',
      ],
      ...[
        'scala go rs c h cc cpp cxx hpp m mm swift cs fs vb dart ex exs erl hs ml clj lisp el vim gradle cmake mk tex',
      ],
      ...['bib rst adoc org srt vtt diff patch graphql gql proto prisma vue svelte astro scss sass less styl tf hcl'],
    ].join(' '),
    'text/markdown': 'md markdown mdx',
    'text/csv': 'csv tsv',
    'text/html': 'html htm xhtml',
    'text/css': 'css',
    'text/javascript': 'js mjs cjs jsx',
    'text/typescript': 'ts tsx mts cts',
    'application/json': 'json jsonc json5 jsonl ndjson webmanifest map ipynb geojson',
    'image/svg+xml': 'svg',
  }),
  ...named('binary', {
    'application/pdf': 'pdf',
    'image/png': 'png',
    'image/jpeg': 'jpg jpeg',
    'image/webp': 'webp',
    'image/gif': 'gif',
    'image/x-icon': 'ico',
    [`${OFFICE}.wordprocessingml.document`]: 'docx',
    [`${OFFICE}.spreadsheetml.sheet`]: 'xlsx',
    [`${OFFICE}.presentationml.presentation`]: 'pptx',
  }),
  ...named('metadata', {
    'image/heic': 'heic',
    'image/tiff': 'tif tiff',
    'image/avif': 'avif',
    'image/bmp': 'bmp',
    'video/mp4': 'mp4 m4v',
    'video/quicktime': 'mov',
    'video/webm': 'webm',
    'audio/mpeg': 'mp3',
    'audio/mp4': 'm4a',
    'audio/wav': 'wav',
    'audio/flac': 'flac',
    'audio/ogg': 'ogg',
    'font/woff2': 'woff2',
    'font/woff': 'woff',
    'font/ttf': 'ttf',
    'font/otf': 'otf',
    'application/zip': 'zip',
    'application/gzip': 'gz tgz',
    'application/x-tar': 'tar',
    'application/msword': 'doc',
    'application/vnd.ms-excel': 'xls',
    'application/vnd.ms-powerpoint': 'ppt',
  }),
]);
const UNKNOWN: LocalFileKind = Object.freeze({ kind: 'unknown', mediaType: 'application/octet-stream' });

export const classifyLocalFile = (relativePath: string): LocalFileKind =>
  KINDS.get(extname(relativePath).toLowerCase()) ?? UNKNOWN;

const begins = (bytes: Uint8Array, ...wanted: number[]) => wanted.every((byte, at) => bytes[at] === byte);

/** The same look at the first bytes that Core takes. */
export function binarySignatureMatches(bytes: Uint8Array, mediaType: string): boolean {
  if (mediaType === 'application/pdf') return begins(bytes, 0x25, 0x50, 0x44, 0x46, 0x2d);
  if (mediaType === 'image/x-icon') return begins(bytes, 0, 0, 1, 0);
  if (mediaType.startsWith(`${OFFICE}.`)) return begins(bytes, 0x50, 0x4b, 3, 4);
  return pictureTypeOf(bytes) === mediaType;
}
