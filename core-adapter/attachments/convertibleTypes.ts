/** Files that Core converts before it reads them. They are uploaded, and only where this Core publishes their type. */
import { declaredMimeType, fileExtension } from './declaredType.ts';

export const CONVERTIBLE_ATTACHMENT_MIME_BY_EXTENSION: Readonly<Record<string, string>> = {
  avif: 'image/avif',
  tif: 'image/tiff',
  tiff: 'image/tiff',
  gif: 'image/gif',
  bmp: 'image/bmp',
  ico: 'image/x-icon',
  heic: 'image/heic',
  heif: 'image/heic',
  psd: 'image/vnd.adobe.photoshop',
  eps: 'application/postscript',

  odt: 'application/vnd.oasis.opendocument.text',
  rtf: 'application/rtf',
  pages: 'application/vnd.apple.pages',
  hwp: 'application/x-hwp',
  hwpx: 'application/x-hwp',
  xlsb: 'application/vnd.ms-excel.sheet.binary.macroEnabled.12',
  ods: 'application/vnd.oasis.opendocument.spreadsheet',
  numbers: 'application/vnd.apple.numbers',
  odp: 'application/vnd.oasis.opendocument.presentation',
  key: 'application/vnd.apple.keynote',
  mhtml: 'multipart/related',
  mht: 'multipart/related',
  ipynb: 'application/x-ipynb+json',

  epub: 'application/epub+zip',
  fb2: 'application/x-fictionbook+xml',
  cbz: 'application/vnd.comicbook+zip',
  mobi: 'application/x-mobipocket-ebook',
  azw3: 'application/x-mobipocket-ebook',

  srt: 'application/x-subrip',
  vtt: 'text/vtt',
  ass: 'text/x-ass',
  ssa: 'text/x-ass',
  sbv: 'text/x-sbv',
  lrc: 'text/x-lrc',

  zip: 'application/zip',
  tar: 'application/x-tar',
  tgz: 'application/gzip',
  gz: 'application/gzip',
  '7z': 'application/x-7z-compressed',
  rar: 'application/vnd.rar',
  tbz2: 'application/x-bzip2',
  txz: 'application/x-xz',

  ttf: 'font/ttf',
  otf: 'font/otf',
  woff: 'font/woff',
  woff2: 'font/woff2',

  ics: 'text/calendar',
  vcf: 'text/vcard',

  glb: 'model/gltf-binary',
  gltf: 'model/gltf+json',
  stl: 'model/stl',
  obj: 'model/obj',
  ply: 'application/x-ply',

  geojson: 'application/geo+json',
  kml: 'application/vnd.google-earth.kml+xml',
  kmz: 'application/vnd.google-earth.kmz',
  gpx: 'application/gpx+xml',
  shp: 'application/x-shapefile',

  eml: 'message/rfc822',
  msg: 'application/vnd.ms-outlook',

  dxf: 'image/vnd.dxf',
  dwg: 'image/vnd.dwg',
};
const TYPES = new Set(Object.values(CONVERTIBLE_ATTACHMENT_MIME_BY_EXTENSION));
/** Declared types come in lower case; not all of these are. */
const BY_DECLARED_TYPE = new Map(Array.from(TYPES, type => [type.toLowerCase(), type]));

/** Say nothing of the format: the extension decides. */
const GENERIC_TYPES = new Set([
  '',
  'application/octet-stream',
  'application/x-zip-compressed',
  'application/x-ole-storage',
  'application/cdfv2',
  'text/plain',
  'text/xml',
  'application/xml',
  'application/json',
  'binary/octet-stream',
]);

const COMPRESSED_TAR: Readonly<Record<string, string>> = { gz: 'tgz', bz2: 'tbz2', xz: 'txz' };

function extensionOf(name: string | undefined): string {
  const [, compression] = /\.tar\.(gz|bz2|xz)$/i.exec(name ?? '') ?? [];
  return compression === undefined ? fileExtension(name) : COMPRESSED_TAR[compression.toLowerCase()]!;
}

export const isConvertibleAttachmentMimeType = (value: unknown): boolean => TYPES.has(value as string);

/** Null for any other file, and for one whose name and declared type contradict each other. */
export function convertibleAttachmentMimeTypeFor({
  mimeType,
  name,
}: {
  mimeType?: string;
  name?: string;
}): string | null {
  const declared = declaredMimeType(mimeType);
  const extension = extensionOf(name);
  const byDeclaration = BY_DECLARED_TYPE.get(declared) ?? null;
  if (!Object.hasOwn(CONVERTIBLE_ATTACHMENT_MIME_BY_EXTENSION, extension)) return byDeclaration;
  const named = CONVERTIBLE_ATTACHMENT_MIME_BY_EXTENSION[extension]!;
  return GENERIC_TYPES.has(declared) || byDeclaration === named ? named : null;
}
