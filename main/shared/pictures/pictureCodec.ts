import type { ScreenshotBitmap } from './bitmap.ts';

export interface EncodedPicture {
  bytes: Uint8Array;
  mimeType: string;
}

/** From encoded bytes to pixels and back. Null is an answer: not every picture can be read. */
export interface PictureCodec {
  decode(bytes: Uint8Array, mimeType?: string): ScreenshotBitmap | null;
  /** PNG for `image/png`, else JPEG. */
  encode(bitmap: ScreenshotBitmap, mimeType: string): EncodedPicture | null;
}

/** The platform's pictures, as far as a codec needs them. */
export interface PlatformPicture {
  isEmpty(): boolean;
  getSize(): { width: number; height: number };
  toBitmap(): Uint8Array;
  toPNG(): Uint8Array;
  toJPEG(quality: number): Uint8Array;
}
export interface PlatformPictures {
  createFromBuffer(bytes: Buffer): PlatformPicture;
  createFromBitmap(bytes: Buffer, size: { width: number; height: number }): PlatformPicture;
}

const bufferOf = (bytes: Uint8Array) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);

/** For who only reads pictures. */
export const pictureDecoder =
  (pictures: Pick<PlatformPictures, 'createFromBuffer'>): PictureCodec['decode'] =>
  bytes => {
    const picture = pictures.createFromBuffer(bufferOf(bytes));
    if (picture.isEmpty()) return null;
    const { width, height } = picture.getSize();
    const data = picture.toBitmap();
    return data.byteLength === width * height * 4 ? { width, height, data } : null;
  };

export function createPictureCodec(pictures: PlatformPictures, jpegQuality: number): PictureCodec {
  return {
    decode: pictureDecoder(pictures),
    encode({ width, height, data }, mimeType) {
      const picture = pictures.createFromBitmap(bufferOf(data), { width, height });
      if (picture.isEmpty()) return null;
      return mimeType === 'image/png'
        ? { bytes: picture.toPNG(), mimeType }
        : { bytes: picture.toJPEG(jpegQuality), mimeType: 'image/jpeg' };
    },
  };
}
