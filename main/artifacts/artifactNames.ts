/** Names and places for files that Core delivers. What Core or a model calls them may be anything. */
import {
  ARTIFACT_LIBRARY_CATEGORY_DIRS,
  LIBRARY_FILE_NAME_MAX,
  withoutTurning,
} from '../../core-contracts/artifacts/library.ts';
import { byteLength } from '../../shared/reading/values.ts';
import { fitsWindows, numberedNames } from '../shared/files/fileNames.ts';

const UNFIT = /[\u0000-\u001f\u007f/\\:*?"<>|]/;

/** One name for a file, fit for every system. */
export function safeArtifactFileName(value: unknown, fallback = 'VeskBrell artifact'): string {
  const text = value === undefined || value === null ? '' : String(value);
  const name = withoutTurning(text.normalize('NFKC'))
    .replace(new RegExp(`${UNFIT.source}+`, 'g'), ' ')
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/^[.\s]+/, '');
  // An ending tells what opens the file: it stays, however long the name.
  const [fitted = ''] = numberedNames(name, { last: 1, maxUnits: LIBRARY_FILE_NAME_MAX });
  const whole = fitted.trim() || fallback;
  return fitsWindows(whole) ? whole : `_${whole.replace(/[. ]+$/, '')}`;
}

/** The path of a file inside a package, or null: it never leaves the package and is never hidden. */
export function nativePackageRelativePath(value: unknown): string | null {
  const path = typeof value === 'string' ? withoutTurning(value.normalize('NFC')) : '';
  if (path === '' || byteLength(path) > 1024) return null;
  // Older disks of a Mac pass over what has no width.
  const isHidden = (segment: string) => /^\p{Default_Ignorable_Code_Point}*(?:\.|$)/u.test(segment);
  const isFit = path.split('/').every(segment => !isHidden(segment) && !UNFIT.test(segment));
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
