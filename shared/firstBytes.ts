/** What bytes are by their beginning, whatever their name or sender says. */
export type PictureType = 'image/png' | 'image/jpeg' | 'image/webp' | 'image/gif';

const ascii = (text: string) => [...text].map(character => character.charCodeAt(0));
const begins = (bytes: Uint8Array, wanted: readonly number[], at = 0) =>
  bytes.length >= at + wanted.length && wanted.every((byte, index) => bytes[at + index] === byte);

const PNG = [0x89, ...ascii('PNG'), 0x0d, 0x0a, 0x1a, 0x0a];
const JPEG = [0xff, 0xd8, 0xff];

export function pictureTypeOf(bytes: Uint8Array): PictureType | null {
  if (begins(bytes, PNG)) return 'image/png';
  if (begins(bytes, JPEG)) return 'image/jpeg';
  if (begins(bytes, ascii('RIFF')) && begins(bytes, ascii('WEBP'), 8)) return 'image/webp';
  return begins(bytes, ascii('GIF87a')) || begins(bytes, ascii('GIF89a')) ? 'image/gif' : null;
}

/** A tag, or a frame of sound at once. */
export const isMp3 = (bytes: Uint8Array): boolean =>
  bytes.length >= 4 && (begins(bytes, ascii('ID3')) || (bytes[0] === 0xff && (bytes[1]! & 0xe0) === 0xe0));
