/** Where a generated artifact may be looked at and fetched, and what its files are, told by their names. */
import { firstUsable, recordOf, words } from '../../shared/reading/loose.ts';
import type { JsonRecord } from '../../shared/reading/read.ts';

// assumed
export const ALLOWED_ARTIFACT_PREVIEW_API_PATH_PREFIX = '/api/artifacts/';
export const ARTIFACT_SCOPED_PREVIEW_ROUTE_TEMPLATE = '/api/artifacts/{artifactId}/preview';
export const ARTIFACT_SCOPED_DOWNLOAD_ROUTE_TEMPLATE = '/api/artifacts/{artifactId}/download';
/** Files of the machine that made the artifact, which nobody else can reach. */
export const DISALLOWED_ARTIFACT_PREVIEW_PATH_MARKERS: readonly string[] = Object.freeze([
  'file://',
  'sandbox:/',
  '/mnt/data/',
]);
export const ARTIFACT_PREVIEW_PATH_CANDIDATE_ORDER = Object.freeze([
  'scopedPreviewPath',
  'previewUrl',
  'previewEntrypoint',
  'activePreviewPath',
  'entrypoint',
] as const);
export const ARTIFACT_PREVIEW_QUERY_RESERVED_CHARACTERS = '%?#&+= ';

const KINDS = {
  html: 'html htm',
  web_project: 'css js mjs ts tsx jsx',
  office: 'ppt pptx doc docx xls xlsx',
  pdf: 'pdf',
  image: 'png jpg jpeg gif webp svg',
  audio: 'mp3 m4a wav ogg flac',
  video: 'mp4 m4v mov webm',
  markdown: 'md',
  text: 'txt log',
  json: 'json',
  csv: 'csv',
  archive: 'zip tar gz',
} as const;
export type ArtifactKind = keyof typeof KINDS;

const byExtension = <V extends string>(table: Readonly<Record<V, string>>): ReadonlyMap<string, V> =>
  new Map(
    (Object.entries(table) as [V, string][]).flatMap(([value, names]) => names.split(' ').map(name => [name, value])),
  );

const KIND_OF = byExtension(KINDS);
const MIME_TYPE_OF = byExtension({
  'text/html; charset=utf-8': 'html htm',
  'text/css; charset=utf-8': 'css',
  'application/javascript; charset=utf-8': 'js mjs',
  'application/json; charset=utf-8': 'json',
  'text/csv; charset=utf-8': 'csv',
  'text/markdown; charset=utf-8': 'md',
  'text/plain; charset=utf-8': 'txt log',
  'application/pdf': 'pdf',
  'image/png': 'png',
  'image/jpeg': 'jpg jpeg',
  'image/gif': 'gif',
  'image/webp': 'webp',
  'image/svg+xml': 'svg',
  'audio/mpeg': 'mp3',
  'audio/mp4': 'm4a',
  'audio/wav': 'wav',
  'audio/ogg': 'ogg',
  'audio/flac': 'flac',
  'video/mp4': 'mp4 m4v',
  'video/quicktime': 'mov',
  'video/webm': 'webm',
  'application/vnd.ms-powerpoint': 'ppt',
  'application/vnd.openxmlformats-officedocument.presentationml.presentation': 'pptx',
  'application/msword': 'doc',
  'application/vnd.openxmlformats-officedocument.wordprocessingml.document': 'docx',
  'application/vnd.ms-excel': 'xls',
  'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet': 'xlsx',
  'application/zip': 'zip',
  'application/x-tar': 'tar',
  'application/gzip': 'gz',
});

export const CLOUD_ARTIFACT_FILE_EXTENSIONS: readonly string[] = Object.freeze([...KIND_OF.keys()]);
const EXTENSIONS = CLOUD_ARTIFACT_FILE_EXTENSIONS.join('|');
export const CLOUD_ARTIFACT_EXTENSION_PATTERN = new RegExp(`\\.(?:${EXTENSIONS})$`, 'i');
/** The bucket, which may be missing, and the path. */
export const CLOUD_ARTIFACT_PATH_PATTERN = new RegExp(
  `\\bartifacts?://([A-Za-z0-9_-]{1,120})?/([^\\s"'<>()]{1,1024}\\.(?:${EXTENSIONS}))\\b`,
  'gi',
);

const trimmed = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

const ABSOLUTE = /^(?:[a-z][a-z0-9+.-]*:)?\/\/([^/?#]*)(\/[^?#]*)?/i;

/** The path of an absolute address; the empty text for a bare path. */
export function pathnameFromUrlLike(value: string): string {
  const match = ABSOLUTE.exec(value);
  return match ? (match[2] ?? '/') : '';
}

/** A path below the artifact's root, or the empty text. */
export function sanitizeArtifactRelativePath(value: unknown): string {
  const path = trimmed(value).replaceAll('\\', '/');
  if (path.includes('\0')) return '';
  const kept: string[] = [];
  for (const segment of path.split('/')) {
    if (segment === '' || segment === '.') continue;
    if (segment !== '..') kept.push(segment);
    else if (kept.pop() === undefined) return '';
  }
  return kept.join('/');
}

const DOTS = /^(?:\.|%2e){1,2}$/i;
/** An encoded slash divides a path too, once a server has decoded it. */
const leadsElsewhere = (path: string) => path.split(/[/\\]|%2f|%5c/i).some(segment => DOTS.test(segment));

/**
 * Whether an address leads to an artifact. It may name any host, so whoever loads one compares its origin first. The
 * browser drops control characters and resolves dots before it asks, so neither may stand in it.
 */
export function isAllowedArtifactPreviewPath(path: unknown): boolean {
  const address = trimmed(path);
  if (DISALLOWED_ARTIFACT_PREVIEW_PATH_MARKERS.some(marker => address.includes(marker))) return false;
  if (/[\\\u0000-\u001f\u007f]/.test(address)) return false;
  if (address.startsWith(ALLOWED_ARTIFACT_PREVIEW_API_PATH_PREFIX)) {
    return !leadsElsewhere(address.split(/[?#]/, 1)[0]!);
  }
  const [, authority = ''] = ABSOLUTE.exec(address) ?? [];
  const pathname = pathnameFromUrlLike(address);
  return (
    /^(?:https?:)?\/\//i.test(address) &&
    !authority.includes('@') &&
    pathname.includes(ALLOWED_ARTIFACT_PREVIEW_API_PATH_PREFIX) &&
    !leadsElsewhere(pathname)
  );
}

/** Whether a page may be sent there: other schemes run code or open programs. */
export const isOpenableArtifactAddress = (address: string): boolean =>
  /^https?:$/.test(URL.parse(address, 'https://placeholder.invalid')?.protocol ?? '');

const artifactId = firstUsable('artifactId id', words);

function scopedRoute(template: string, manifest: unknown): string {
  const id = artifactId(recordOf(manifest));
  if (id === undefined || DOTS.test(id)) return '';
  return template.replace('{artifactId}', () => encodeURIComponent(id.toWellFormed()));
}

export const isRelativeArtifactPreviewEntrypoint = (text: string): boolean =>
  !/^(?:[a-z][a-z0-9+.-]*:|[/\\])/i.test(text) && sanitizeArtifactRelativePath(text) !== '';

export const encodeArtifactPath = (path: string): string =>
  encodeURIComponent(sanitizeArtifactRelativePath(path).toWellFormed()).replaceAll('%2F', '/');
/** For the query of the scoped preview route. */
export const encodeArtifactPreviewEntrypoint = encodeArtifactPath;

const entrypoint = firstUsable('previewEntrypoint activePreviewPath entrypoint', value => {
  const text = trimmed(value);
  return isRelativeArtifactPreviewEntrypoint(text) ? text : undefined;
});

/** The artifact's own preview route; the empty text without an id. */
export function buildScopedArtifactPreviewPath(manifest: unknown): string {
  const route = scopedRoute(ARTIFACT_SCOPED_PREVIEW_ROUTE_TEMPLATE, manifest);
  const start = entrypoint(recordOf(manifest));
  return route === '' || start === undefined ? route : `${route}?path=${encodeArtifactPreviewEntrypoint(start)}`;
}

export const buildScopedArtifactDownloadPath = (manifest: unknown): string =>
  scopedRoute(ARTIFACT_SCOPED_DOWNLOAD_ROUTE_TEMPLATE, manifest);

const candidates: Record<
  (typeof ARTIFACT_PREVIEW_PATH_CANDIDATE_ORDER)[number],
  (manifest: JsonRecord) => string | undefined
> = {
  scopedPreviewPath: buildScopedArtifactPreviewPath,
  previewUrl: firstUsable('previewUrl', words),
  previewEntrypoint: firstUsable('previewEntrypoint', words),
  activePreviewPath: firstUsable('activePreviewPath', words),
  entrypoint: firstUsable('entrypoint', words),
};

/** The first address of the manifest that leads to an artifact; the empty text when none does. */
export const bestArtifactPreviewPath = (manifest: unknown): string =>
  ARTIFACT_PREVIEW_PATH_CANDIDATE_ORDER.map(name => candidates[name](recordOf(manifest))).find(
    isAllowedArtifactPreviewPath,
  ) ?? '';

/** In lower case; the empty text when the last name has none. */
export const artifactExtensionFromPath = (value: unknown): string =>
  /[^/\\]\.([A-Za-z0-9]+)$/.exec(trimmed(value))?.[1]?.toLowerCase() ?? '';

export const artifactKindFromPath = (value: unknown): ArtifactKind =>
  KIND_OF.get(artifactExtensionFromPath(value)) ?? 'text';
export const artifactMimeTypeFromPath = (value: unknown): string =>
  MIME_TYPE_OF.get(artifactExtensionFromPath(value)) ?? 'application/octet-stream';

export const artifactFileExtensionAllowed = (path: unknown): boolean =>
  CLOUD_ARTIFACT_EXTENSION_PATTERN.test(trimmed(path));
export const artifactFilePreviewable = (path: unknown): boolean =>
  artifactFileExtensionAllowed(path) && !['archive', 'office'].includes(artifactKindFromPath(path));

const NAMED_BY_KIND = new Set(['pdf', 'image', 'audio', 'video', 'markdown', 'json', 'csv', 'text']);

/** The format in which an artifact of this kind is looked at or saved. */
export function artifactExportFormatFromPath(relativePath: unknown, kind: unknown, preview = false): string {
  const name = trimmed(kind).toLowerCase() || 'file';
  if (name === 'web_project') return preview ? 'html' : 'zip';
  if (name === 'html') return 'html';
  const extension = artifactExtensionFromPath(relativePath);
  if (extension !== '') return extension;
  if (name === 'office') return preview ? 'html' : 'office';
  return NAMED_BY_KIND.has(name) ? name : 'file';
}

export interface CloudArtifactRef {
  bucket: string;
  path: string;
}

/** The artifacts that a text names, each once. */
export function extractCloudArtifactRefsFromText(value: unknown): CloudArtifactRef[] {
  const found = new Map<string, CloudArtifactRef>();
  // Whoever else uses the pattern may have left it in the middle of a text.
  const pattern = new RegExp(CLOUD_ARTIFACT_PATH_PATTERN);
  for (const [, bucket = 'gateway', sent] of trimmed(value).matchAll(pattern)) {
    const path = sanitizeArtifactRelativePath(sent);
    const key = `${bucket}:${path}`;
    if (path !== '' && !found.has(key)) found.set(key, { bucket, path });
  }
  return [...found.values()];
}

const rawKind = firstUsable('kind type artifactKind', words);

/** How a message shows an artifact. */
export function inferRuntimeArtifactKind(
  record: unknown,
  relativePath: string,
  mimeType: string,
): 'html' | 'image' | 'file' {
  const kind = rawKind(recordOf(record))?.toLowerCase();
  if (kind === 'html' || /\.html?$/i.test(relativePath) || mimeType === 'text/html') return 'html';
  const isImage = kind === 'image' || mimeType.startsWith('image/') || artifactKindFromPath(relativePath) === 'image';
  return isImage ? 'image' : 'file';
}
