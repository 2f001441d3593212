import type { ScreenshotBitmap } from '../../shared/pictures/bitmap.ts';
import type { PlatformPicture, PlatformPictures } from '../../shared/pictures/pictureCodec.ts';

export const AGENT_SCREENSHOT_THUMBNAIL = { px: 320, bytes: 256 * 1024 } as const;

export interface FittedPicture {
  bytes: Uint8Array;
  width: number;
  height: number;
}
export interface ThumbnailWish {
  /** Of the picture's top left corner; null for all of it. */
  crop: { width: number; height: number } | null;
  quality: number;
}

interface ScalablePicture extends PlatformPicture {
  resize(options: { width: number; quality: 'good' | 'best' }): ScalablePicture;
  crop(area: Electron.Rectangle): ScalablePicture;
}
export interface ScalablePictures extends PlatformPictures {
  createFromBuffer(bytes: Buffer): ScalablePicture;
  createFromBitmap(bytes: Buffer, size: { width: number; height: number }): ScalablePicture;
}

export type PictureEncoder = ReturnType<typeof createPictureEncoder>;

const buffer = ({ buffer, byteOffset, byteLength }: Uint8Array) => Buffer.from(buffer, byteOffset, byteLength);
const within = (value: number, min: number, max: number) => Math.min(max, Math.max(min, Math.trunc(value)));

/** Null is an answer: not every picture can be written. */
export function createPictureEncoder(pictures: ScalablePictures) {
  const narrowed = (picture: ScalablePicture, width: number, quality: 'good' | 'best') =>
    picture.getSize().width > width ? picture.resize({ width, quality }) : picture;
  function written(
    make: () => ScalablePicture | null,
    write: (picture: ScalablePicture) => Uint8Array,
  ): FittedPicture | null {
    try {
      const picture = make();
      const bytes = picture && !picture.isEmpty() ? write(picture) : null;
      return picture && bytes && bytes.byteLength > 0 ? { bytes, ...picture.getSize() } : null;
    } catch {
      // One that is too large for the memory, for example.
      return null;
    }
  }
  const of = ({ data, width, height }: ScreenshotBitmap) => pictures.createFromBitmap(buffer(data), { width, height });

  return {
    /** Never wider than `maxWidth`. */
    png: (bitmap: ScreenshotBitmap, maxWidth = Number.POSITIVE_INFINITY) =>
      written(
        () => narrowed(of(bitmap), maxWidth, 'best'),
        picture => picture.toPNG(),
      ),
    jpeg: (bitmap: ScreenshotBitmap, maxWidth: number, quality: number) =>
      written(
        () => narrowed(of(bitmap), maxWidth, 'best'),
        picture => picture.toJPEG(within(quality, 30, 95)),
      ),
    thumbnail(png: Uint8Array, { crop, quality }: ThumbnailWish): FittedPicture | null {
      function small(): ScalablePicture | null {
        let picture = pictures.createFromBuffer(buffer(png));
        if (picture.isEmpty()) return null;
        if (crop) {
          const { width, height } = picture.getSize();
          const area = { width: within(crop.width, 1, width), height: within(crop.height, 1, height) };
          picture = picture.crop({ x: 0, y: 0, ...area });
        }
        return picture.isEmpty() ? null : narrowed(picture, AGENT_SCREENSHOT_THUMBNAIL.px, 'good');
      }
      return written(small, one => one.toJPEG(within(quality, 30, 90)));
    },
  };
}
