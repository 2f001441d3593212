/** Names and places for files that Core delivers. What Core or a model calls them may be anything. */
import { ARTIFACT_LIBRARY_CATEGORY_DIRS, LIBRARY_FILE_NAME_MAX } from '../../core-contracts/artifacts/library.ts';
import { byteLength, cut } from '../../shared/reading/values.ts';

const UNFIT = /[\u0000-\u001f\u007f/\\:*?"<>|]/;

/** One name for a file, fit for every system. */
export function safeArtifactFileName(value: unknown, fallback = 'VeskBrell artifact'): string {
  const text = value === undefined || value === null ? '' : String(value);
  const name = text
    .normalize('NFKC')
    .replace(new RegExp(`${UNFIT.source}+`, 'g'), ' ')
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/^[.\s]+/, '');
  return cut(name, LIBRARY_FILE_NAME_MAX).trim() || fallback;
}

/** The path of a file inside a package, or null: it never leaves the package and is never hidden. */
export function nativePackageRelativePath(value: unknown): string | null {
  const path = typeof value === 'string' ? value.normalize('NFC') : '';
  if (path === '' || byteLength(path) > 1024) return null;
  const isFit = path.split('/').every(segment => segment !== '' && !segment.startsWith('.') && !UNFIT.test(segment));
  return isFit ? path : null;
}

/** For a delivery whose kind Core does not name. */
export function libraryCategoryDirForContentType(contentType: string): string {
  const type = (contentType.split(';', 1)[0] ?? '').trim().toLowerCase();
  const { web_page, slides, poster, document, other } = ARTIFACT_LIBRARY_CATEGORY_DIRS;
  if (type === 'text/html') return web_page;
  if (type.includes('presentation')) return slides;
  if (type.startsWith('image/')) return poster;
  const isText = ['application/pdf', 'text/markdown', 'text/plain'].includes(type) || type.includes('wordprocessing');
  return isText ? document : other;
}
