import { type PictureType, pictureTypeOf } from '../../../shared/firstBytes.ts';

interface Size {
  width: number;
  height: number;
}

const latin1 = (bytes: Uint8Array, from: number, to: number) =>
  Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('latin1', from, to);

/** In pixels, as the header tells it: nothing is decoded. Null for other files, and for a header that is cut off. */
export function pictureSize(bytes: Uint8Array): Size | null {
  const size = sizeOf(pictureTypeOf(bytes), bytes);
  return size && size.width > 0 && size.height > 0 ? size : null;
}

function sizeOf(type: PictureType | null, bytes: Uint8Array): Size | null {
  if (type === null) return null;
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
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

/** Those before the picture itself, as far as they are in order. */
function* jpegSegments(view: DataView): Generator<{ marker: number; at: number; length: number }> {
  const end = view.byteLength;
  let at = 2;
  for (let segments = 0; segments < JPEG_SEGMENTS && at + 4 <= end; segments++) {
    if (view.getUint8(at) !== 0xff) return;
    let marker = view.getUint8(at + 1);
    // Segments may be filled up.
    while (marker === 0xff && end - at > 2) marker = view.getUint8(++at + 1);
    at += 2;
    if (marker === 0x01 || (marker >= 0xd0 && marker <= 0xd7)) continue;
    if ((marker >= 0xd8 && marker <= 0xda) || at + 2 > end) return;
    const length = view.getUint16(at);
    if (length < 2 || at + length > end) return;
    yield { marker, at, length };
    at += length;
  }
}

function jpegSize(view: DataView): Size | null {
  for (const { marker, at, length } of jpegSegments(view)) {
    if (!isFrameHeader(marker)) continue;
    return length < 7 ? null : { width: view.getUint16(at + 5), height: view.getUint16(at + 3) };
  }
  return null;
}

const PNG_CHUNKS = 4_096;
const PNG_CONTENT = 0x4944_4154;
const PNG_EXIF = 0x6558_4966;
const EXIF = 0x4578_6966;

/** What a camera has written about a photo, as far as browsers heed it: those of WebP they leave alone. */
function cameraFacts(type: PictureType, view: DataView): DataView | null {
  const part = (at: number, length: number) =>
    length < 8 ? null : new DataView(view.buffer, view.byteOffset + at, length);
  if (type === 'image/jpeg') {
    for (const { marker, at, length } of jpegSegments(view)) {
      if (marker === 0xe1 && length >= 8 && view.getUint32(at + 2) === EXIF) return part(at + 8, length - 8);
    }
  }
  if (type === 'image/png') {
    for (let chunks = 0, at = 8; chunks < PNG_CHUNKS && at + 8 <= view.byteLength; chunks++) {
      const [length, name] = [view.getUint32(at), view.getUint32(at + 4)];
      if (name === PNG_CONTENT || at + 8 + length > view.byteLength) return null;
      if (name === PNG_EXIF) return part(at + 8, length);
      at += length + 12;
    }
  }
  return null;
}

const ORIENTATION = 0x0112;
/** Whether a photo lies on its side, and is drawn upright. */
function isTurned(facts: DataView): boolean {
  const isLittle = facts.getUint16(0) === 0x4949;
  const first = facts.getUint32(4, isLittle);
  const entries = first + 2 <= facts.byteLength ? facts.getUint16(first, isLittle) : 0;
  for (let entry = first + 2; entry < first + 2 + entries * 12 && entry + 12 <= facts.byteLength; entry += 12) {
    if (facts.getUint16(entry, isLittle) !== ORIENTATION) continue;
    const orientation = facts.getUint16(entry + 8, isLittle);
    return orientation >= 5 && orientation <= 8;
  }
  return false;
}

/** As it is drawn: cameras store a photo as they were held, and say how to turn it. */
export function drawnPictureSize(bytes: Uint8Array): Size | null {
  const size = pictureSize(bytes);
  const type = pictureTypeOf(bytes);
  const facts = size && type && cameraFacts(type, new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength));
  return facts && isTurned(facts) ? { width: size.height, height: size.width } : size;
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
