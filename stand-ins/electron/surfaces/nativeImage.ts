import { type Bitmap, cropBitmap, isReasonableSize, resizeBitmap } from './image/bitmap.ts';
import { decodePicture, encodeJpeg, encodePng } from './image/codec.ts';

export class NativeImage {
  readonly #bitmap: Bitmap | null;

  constructor(bitmap: Bitmap | null) {
    this.#bitmap = bitmap;
  }

  isEmpty(): boolean {
    return this.#bitmap === null;
  }

  getSize(): Electron.Size {
    return { width: this.#bitmap?.width ?? 0, height: this.#bitmap?.height ?? 0 };
  }

  /** Only a system's bar makes something of it. */
  setTemplateImage(_isTemplate: boolean) {}

  toBitmap(): Buffer {
    return Buffer.from(this.#bitmap?.data ?? []);
  }

  toPNG(): Buffer {
    return this.#bitmap ? encodePng(this.#bitmap) : Buffer.alloc(0);
  }

  toJPEG(quality: number): Buffer {
    return this.#bitmap ? encodeJpeg(this.#bitmap, quality) : Buffer.alloc(0);
  }

  toDataURL(): string {
    return `data:image/png;base64,${this.toPNG().toString('base64')}`;
  }

  resize({ width, height }: Electron.ResizeOptions): NativeImage {
    const bitmap = this.#bitmap;
    if (!bitmap) return this;
    const ratio = bitmap.width / bitmap.height;
    const newWidth = Math.round(width ?? (height === undefined ? bitmap.width : height * ratio));
    const newHeight = Math.round(height ?? (width === undefined ? bitmap.height : width / ratio));
    if (newWidth < 1 || newHeight < 1) return new NativeImage(null);
    return new NativeImage(resizeBitmap(bitmap, newWidth, newHeight));
  }

  crop(area: Electron.Rectangle): NativeImage {
    return new NativeImage(this.#bitmap && cropBitmap(this.#bitmap, area));
  }
}

export const nativeImage = {
  /** Bytes that hold no picture give an empty image. */
  createFromBuffer(buffer: Buffer, options: Electron.CreateFromBufferOptions = {}): NativeImage {
    const bytes = Buffer.from(buffer.buffer, buffer.byteOffset, buffer.byteLength);
    const picture = decodePicture(bytes);
    if (picture) return new NativeImage(picture);
    const { width = 0, height = 0 } = options;
    if (!isReasonableSize(width, height) || bytes.length < width * height * 4) return new NativeImage(null);
    return nativeImage.createFromBitmap(bytes.subarray(0, width * height * 4), { width, height });
  },

  createFromBitmap(buffer: Buffer, { width, height }: Electron.CreateFromBitmapOptions): NativeImage {
    if (!isReasonableSize(width, height)) return new NativeImage(null);
    if (buffer.length !== width * height * 4) throw new Error('invalid buffer size');
    return new NativeImage({ width, height, data: Uint8Array.from(buffer) });
  },
};
