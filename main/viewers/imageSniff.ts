/** Decides by the bytes alone whether something is a picture that may be decoded. Only headers are read here. */

import { pictureTypeOf } from '../../shared/firstBytes.ts';
import {
  ISOLATED_IMAGE_LIMITS,
  type IsolatedImageCode,
  type IsolatedImageFacts,
} from '../../window-contract/viewers/isolatedImage.ts';
import { drawnPictureSize } from '../shared/pictures/pictureSize.ts';

export type SniffedImage = ({ ok: true } & IsolatedImageFacts) | { ok: false; code: IsolatedImageCode };

const latin1 = (bytes: Uint8Array, from: number, to: number) =>
  Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('latin1', from, to);

export function sniffIsolatedImage(
  bytes: unknown,
  declared?: string | null,
  limits: typeof ISOLATED_IMAGE_LIMITS = ISOLATED_IMAGE_LIMITS,
): SniffedImage {
  const refused = (code: IsolatedImageCode) => ({ ok: false as const, code });
  if (!(bytes instanceof Uint8Array) || bytes.length === 0) return refused('image_empty');
  if (bytes.length > limits.maxBytes) return refused('image_too_large');
  const mimeType = pictureTypeOf(bytes);
  if (!mimeType) {
    const markup = markupKind(bytes);
    return refused(markup ? `image_${markup}_refused` : 'image_type_unsupported');
  }
  const said = declaredImageType(declared);
  const size = drawnPictureSize(bytes);
  if (!size) return refused('image_header_invalid');
  const { width, height } = size;
  if (Math.max(width, height) > limits.maxSide || width * height > limits.maxPixels) {
    return refused('image_dimensions_too_large');
  }
  const declaredMismatch = said !== null && said !== mimeType ? { declaredMismatch: said } : {};
  return { ok: true, mimeType, width, height, byteLength: bytes.length, ...declaredMismatch };
}

const MARKUP_LOOK = 1_024;
const PAGE_BEGINS = /^<(?:!doctype\s+html|html|head|body|script|iframe|meta|title|div|p|a|img|style)[\s>]/;

/** Drawings run scripts and load others, as pages do. */
function markupKind(bytes: Uint8Array): 'svg' | 'html' | null {
  const text = latin1(bytes, 0, MARKUP_LOOK)
    .replace(/^\xef\xbb\xbf/, '')
    .replace(/^[\t-\r \xa0\0]+/, '')
    .toLowerCase();
  if (!text.startsWith('<')) return null;
  if (/<svg[\s>]/.test(text) || text.includes('http://www.w3.org/2000/svg')) return 'svg';
  if (PAGE_BEGINS.test(text) || /<(?:html|script|body)[\s>]/.test(text)) return 'html';
  return text.startsWith('<?xml') ? 'svg' : 'html';
}

type Declared = NonNullable<IsolatedImageFacts['declaredMismatch']>;
const MEDIA_TYPE = /^(?:image|text|application|video|audio|font|model|multipart|message)\/[a-z0-9.+-]+(?=\s*(?:;|$))/;
const BY_TYPE: Readonly<Record<string, Declared | null>> = {
  'image/png': 'image/png',
  'image/jpeg': 'image/jpeg',
  'image/jpg': 'image/jpeg',
  'image/pjpeg': 'image/jpeg',
  'image/webp': 'image/webp',
  'image/gif': 'image/gif',
  'image/svg+xml': 'svg',
  'application/octet-stream': null,
};
const BY_ENDING: Readonly<Record<string, Declared>> = {
  png: 'image/png',
  webp: 'image/webp',
  gif: 'image/gif',
  svg: 'svg',
  svgz: 'svg',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  jpe: 'image/jpeg',
  jfif: 'image/jpeg',
};

/** What a file name or a media type says. Null when it says nothing. */
export function declaredImageType(declared: unknown): Declared | null {
  const text = String(declared ?? '')
    .trim()
    .toLowerCase();
  const type = MEDIA_TYPE.exec(text)?.[0];
  if (type) return Object.hasOwn(BY_TYPE, type) ? BY_TYPE[type]! : 'other';
  const ending = /\.([a-z0-9]{1,8})$/.exec(text)?.[1];
  if (!ending) return null;
  return Object.hasOwn(BY_ENDING, ending) ? BY_ENDING[ending]! : 'other';
}
