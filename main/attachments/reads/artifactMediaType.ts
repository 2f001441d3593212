import { pictureTypeOf } from '../../../shared/firstBytes.ts';

const ascii = (bytes: Uint8Array, from: number, to: number) => String.fromCharCode(...bytes.subarray(from, to));
const IMAGE_BRANDS: ReadonlySet<string> = new Set(['heic', 'heix', 'hevc', 'heim', 'heis', 'mif1', 'msf1', 'crx ']);

function typeOfBrand(brand: string): string | null {
  if (brand === 'avif' || brand === 'avis') return 'image/avif';
  if (brand === 'M4A ' || brand === 'M4B ') return 'audio/mp4';
  if (brand === 'qt  ') return 'video/quicktime';
  return !IMAGE_BRANDS.has(brand) && /^[ -~]{4}$/.test(brand) ? 'video/mp4' : null;
}

/** By the first bytes alone. Null for what is not shown or played, as pages and drawings are. */
export function artifactMediaTypeOf(bytes: Uint8Array): string | null {
  if (bytes.length < 12) return null;
  const picture = pictureTypeOf(bytes);
  if (picture) return picture;
  const [first = 0, second = 0] = bytes;
  if (ascii(bytes, 0, 4) === 'RIFF' && ascii(bytes, 8, 12) === 'WAVE') return 'audio/wav';
  if (ascii(bytes, 4, 8) === 'ftyp') return typeOfBrand(ascii(bytes, 8, 12));
  if (first === 0x1a && second === 0x45 && bytes[2] === 0xdf && bytes[3] === 0xa3) return 'video/webm';
  const start = ascii(bytes, 0, 4);
  if (start === 'OggS') return 'audio/ogg';
  if (start === 'fLaC') return 'audio/flac';
  if (start.startsWith('ID3')) return 'audio/mpeg';
  if (first !== 0xff) return null;
  if (second === 0xf1 || second === 0xf9) return 'audio/aac';
  return (second & 0xe0) === 0xe0 ? 'audio/mpeg' : null;
}
