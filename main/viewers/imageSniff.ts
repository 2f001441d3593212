/** Decides by the bytes alone whether something is a picture that may be decoded. Only headers are read here. */
import {
  ISOLATED_IMAGE_LIMITS,
  type IsolatedImageCode,
  type IsolatedImageFacts,
  type IsolatedImageMimeType,
} from '../../window-contract/viewers/isolatedImage.ts';
import { pictureTypeOf } from '../shared/pictures/firstBytes.ts';

interface Size {
  width: number;
  height: number;
}
export type SniffedImage = ({ ok: true } & IsolatedImageFacts) | { ok: false; code: IsolatedImageCode };

const viewOf = ({ buffer, byteOffset, byteLength }: Uint8Array) => new DataView(buffer, byteOffset, byteLength);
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
  const size = imageSize(mimeType, bytes);
  if (!size || size.width <= 0 || size.height <= 0) return refused('image_header_invalid');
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
  ...{ png: 'image/png', webp: 'image/webp', gif: 'image/gif', svg: 'svg', svgz: 'svg' },
  ...{ jpg: 'image/jpeg', jpeg: 'image/jpeg', jpe: 'image/jpeg', jfif: 'image/jpeg' },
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

function imageSize(type: IsolatedImageMimeType, bytes: Uint8Array): Size | null {
  const view = viewOf(bytes);
  if (type === 'image/jpeg') return jpegSize(view);
  if (type === 'image/webp') return webpSize(bytes, view);
  if (type === 'image/gif') {
    return bytes.length < 10 ? null : { width: view.getUint16(6, true), height: view.getUint16(8, true) };
  }
  if (bytes.length < 24 || latin1(bytes, 12, 16) !== 'IHDR') return null;
  return { width: view.getUint32(16), height: view.getUint32(20) };
}

const JPEG_SEGMENTS = 4_096;
const isFrameHeader = (marker: number) =>
  marker >= 0xc0 && marker <= 0xcf && marker !== 0xc4 && marker !== 0xc8 && marker !== 0xcc;

function jpegSize(view: DataView): Size | null {
  const end = view.byteLength;
  let at = 2;
  for (let segments = 0; segments < JPEG_SEGMENTS && at + 4 <= end; segments++) {
    if (view.getUint8(at) !== 0xff) return null;
    let marker = view.getUint8(at + 1);
    // Segments may be filled up.
    while (marker === 0xff && end - at > 2) marker = view.getUint8(++at + 1);
    at += 2;
    if (marker === 0x01 || (marker >= 0xd0 && marker <= 0xd7)) continue;
    if ((marker >= 0xd8 && marker <= 0xda) || at + 2 > end) return null;
    const length = view.getUint16(at);
    if (length < 2 || at + length > end) return null;
    if (isFrameHeader(marker)) {
      return length < 7 ? null : { width: view.getUint16(at + 5), height: view.getUint16(at + 3) };
    }
    at += length;
  }
  return null;
}

function webpSize(bytes: Uint8Array, view: DataView): Size | null {
  if (bytes.length < 30 || view.getUint32(4, true) + 8 < 30) return null;
  const chunk = latin1(bytes, 12, 16);
  if (chunk === 'VP8 ') {
    if (view.getUint16(23) !== 0x9d01 || view.getUint8(25) !== 0x2a) return null;
    return { width: view.getUint16(26, true) & 0x3fff, height: view.getUint16(28, true) & 0x3fff };
  }
  if (chunk === 'VP8L') {
    if (view.getUint8(20) !== 0x2f) return null;
    const sides = view.getUint32(21, true);
    return { width: 1 + (sides & 0x3fff), height: 1 + ((sides >>> 14) & 0x3fff) };
  }
  if (chunk !== 'VP8X') return null;
  const side = (at: number) => 1 + view.getUint16(at, true) + view.getUint8(at + 2) * 0x1_0000;
  return { width: side(24), height: side(27) };
}
