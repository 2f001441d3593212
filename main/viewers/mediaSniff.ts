/** Decides by a file's own bytes what it plays, and how long. A few headers are read, whatever its size. */
import {
  ISOLATED_MEDIA_LIMITS,
  type IsolatedMediaFacts,
  type IsolatedMediaFamily,
  isolatedMediaFamilyOfMime,
  isolatedMediaFamilyOfName,
} from '../../window-contract/viewers/isolatedMedia.ts';

type ReadAt = (offset: number, length: number) => Promise<Uint8Array>;
/** Null where the file tells none. */
type Duration = number | null | 'invalid';

export interface MediaToSniff {
  size: number;
  readAt: ReadAt;
  declaredMime: string | null;
  name: string | null;
  maxBytes?: number;
}
export type SniffedMedia = ({ ok: true } & IsolatedMediaFacts) | { ok: false; code: string };

const latin1 = (bytes: Uint8Array, from: number, to: number) => String.fromCharCode(...bytes.subarray(from, to));
const viewOf = ({ buffer, byteOffset, byteLength }: Uint8Array) => new DataView(buffer, byteOffset, byteLength);

type Container = Pick<IsolatedMediaFacts, 'mimeType' | 'family'>;
const container = (family: IsolatedMediaFamily, mimeType: string): Container => ({ family, mimeType });
/** Pictures, and films that the engine does not play. */
const OTHER_BRANDS = new Set('qt  ,heic,heix,hevc,heim,heis,mif1,msf1,avif,avis,crx '.split(','));

export function sniffMediaContainer(head: Uint8Array): Container | null {
  if (head.length < 12) return null;
  const [first = 0, second = 0] = head;
  const start = latin1(head, 0, 4);
  if (latin1(head, 4, 8) === 'ftyp') {
    const brand = latin1(head, 8, 12);
    if (OTHER_BRANDS.has(brand) || !/^[ -~]{4}$/.test(brand)) return null;
    return container('mp4', brand === 'M4A ' || brand === 'M4B ' ? 'audio/mp4' : 'video/mp4');
  }
  if (start === '\x1a\x45\xdf\xa3') return container('webm', 'video/webm');
  if (start === 'RIFF' && latin1(head, 8, 12) === 'WAVE') return container('wav', 'audio/wav');
  if (start === 'OggS') return container('ogg', 'audio/ogg');
  if (start === 'fLaC') return container('flac', 'audio/flac');
  if (start.startsWith('ID3')) return container('mpeg', 'audio/mpeg');
  if (first !== 0xff) return null;
  if (second === 0xf1 || second === 0xf9) return container('aac', 'audio/aac');
  const isFrame = (second & 0xe0) === 0xe0 && (second & 0x18) !== 0x08 && (second & 0x06) !== 0;
  return isFrame ? container('mpeg', 'audio/mpeg') : null;
}

export const declaredMediaFamily = (mime: string | null, name: string | null): IsolatedMediaFamily | null =>
  isolatedMediaFamilyOfMime(mime) ?? isolatedMediaFamilyOfName(name);

const PARTS = 64;
const HIGH_MAX = 0x1f_ffff;

/** Null when it is more than a number can hold exactly. */
function wide(view: DataView, at: number): number | null {
  const high = view.getUint32(at);
  return high > HIGH_MAX ? null : high * 2 ** 32 + view.getUint32(at + 4);
}

export async function mp4DurationSeconds(readAt: ReadAt, size: number): Promise<Duration> {
  let at = 0;
  for (let boxes = 0; boxes < PARTS && at + 8 <= size; boxes++) {
    const head = await readAt(at, Math.min(16, size - at));
    if (head.length < 8) return 'invalid';
    const view = viewOf(head);
    let [length, headLength]: [number | null, number] = [view.getUint32(0), 8];
    if (length === 0) length = size - at;
    else if (length === 1) {
      if (head.length < 16) return 'invalid';
      [length, headLength] = [wide(view, 8), 16];
    }
    if (length === null || length < headLength || at + length > size) return 'invalid';
    if (latin1(head, 4, 8) === 'moov') return movieDuration(readAt, at + headLength, at + length);
    at += length;
  }
  return null;
}

async function movieDuration(readAt: ReadAt, from: number, end: number): Promise<Duration> {
  let at = from;
  for (let boxes = 0; boxes < PARTS && at + 8 <= end; boxes++) {
    const head = await readAt(at, 8);
    if (head.length < 8) return 'invalid';
    const length = viewOf(head).getUint32(0);
    if (length < 8 || at + length > end) return 'invalid';
    if (latin1(head, 4, 8) === 'mvhd') return headerDuration(await readAt(at + 8, Math.min(length - 8, 32)));
    at += length;
  }
  return null;
}

function headerDuration(header: Uint8Array): Duration {
  if (header.length < 20) return 'invalid';
  const view = viewOf(header);
  const isWide = header[0] === 1;
  if (isWide && header.length < 32) return 'invalid';
  const scale = view.getUint32(isWide ? 20 : 12);
  const duration = isWide ? wide(view, 24) : view.getUint32(16);
  if (scale === 0 || duration === null) return 'invalid';
  // Files that are written as they are recorded don't know it yet.
  return !isWide && duration === 0xffff_ffff ? null : duration / scale;
}

export async function wavDurationSeconds(readAt: ReadAt, size: number): Promise<Duration> {
  let at = 12;
  let bytesPerSecond = 0;
  for (let chunks = 0; chunks < PARTS && at + 8 <= size; chunks++) {
    const head = await readAt(at, 16);
    if (head.length < 8) return 'invalid';
    const id = latin1(head, 0, 4);
    const length = viewOf(head).getUint32(4, true);
    if (id === 'fmt ') {
      const format = length < 16 || head.length < 16 ? null : await readAt(at + 8, 16);
      if (!format || format.length < 16) return 'invalid';
      bytesPerSecond = viewOf(format).getUint32(8, true);
      if (bytesPerSecond === 0) return 'invalid';
    }
    if (id === 'data') {
      return bytesPerSecond === 0 ? 'invalid' : Math.max(0, Math.min(length, size - at - 8)) / bytesPerSecond;
    }
    at += 8 + length + (length % 2);
  }
  return null;
}

const SOUND_NAME = /\.(?:m4a|weba|mp3|ogg|oga|opus|wav|flac|aac)$/i;

export async function sniffIsolatedMedia(of: MediaToSniff): Promise<SniffedMedia> {
  const { size, readAt, declaredMime, name, maxBytes = ISOLATED_MEDIA_LIMITS.maxBytes } = of;
  const refused = (code: string) => ({ ok: false as const, code });
  if (!Number.isSafeInteger(size) || size <= 0) return refused('media_empty');
  if (size > maxBytes) return refused('media_too_large');
  const found = sniffMediaContainer(await readAt(0, 64));
  const declared = declaredMediaFamily(declaredMime, name);
  if (!found || !declared) return refused('media_type_unsupported');
  const { family, mimeType } = found;
  if (declared !== family) return refused('media_type_mismatch');
  let duration: Duration = null;
  if (family === 'mp4') duration = await mp4DurationSeconds(readAt, size);
  if (family === 'wav') duration = await wavDurationSeconds(readAt, size);
  if (duration === 'invalid' || (duration !== null && !(Number.isFinite(duration) && duration >= 0))) {
    return refused('media_header_invalid');
  }
  if (duration !== null && duration > ISOLATED_MEDIA_LIMITS.maxDurationSeconds) return refused('media_too_long');
  const isSound = [mimeType, declaredMime].some(type => type?.startsWith('audio/')) || SOUND_NAME.test(name ?? '');
  const durationSeconds = duration === null ? null : Math.round(duration * 1_000) / 1_000;
  return { ok: true, mimeType, family, kind: isSound ? 'audio' : 'video', durationSeconds };
}
