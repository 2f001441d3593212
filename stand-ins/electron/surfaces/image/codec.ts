import { CompressionType, JsColorType, Transformer } from '@napi-rs/image';
import { type Bitmap, isReasonableSize, newBitmap } from './bitmap.ts';

/** How many values each pixel has, and of how many bytes. */
const layouts: Partial<Record<JsColorType, [values: number, bytes: number]>> = {
  [JsColorType.L8]: [1, 1],
  [JsColorType.La8]: [2, 1],
  [JsColorType.Rgb8]: [3, 1],
  [JsColorType.Rgba8]: [4, 1],
  [JsColorType.L16]: [1, 2],
  [JsColorType.La16]: [2, 2],
  [JsColorType.Rgb16]: [3, 2],
  [JsColorType.Rgba16]: [4, 2],
};

const isPng = (bytes: Buffer) => bytes.subarray(0, 4).equals(Buffer.from([0x89, 0x50, 0x4e, 0x47]));
/** With its end: half a picture is none. */
const isWholeJpeg = (bytes: Buffer) =>
  bytes[0] === 0xff && bytes[1] === 0xd8 && bytes.subarray(-64).includes(Buffer.from([0xff, 0xd9]));

/** Null for what is no whole PNG or JPEG. */
export function decodePicture(bytes: Buffer): Bitmap | null {
  if (!isPng(bytes) && !isWholeJpeg(bytes)) return null;
  try {
    const picture = new Transformer(bytes);
    const { width, height, colorType } = picture.metadataSync();
    const layout = layouts[colorType];
    if (!layout || !isReasonableSize(width, height)) return null;
    return fromColours(picture.rawPixelsSync(), width, height, layout);
  } catch {
    return null;
  }
}

function fromColours(raw: Buffer, width: number, height: number, [values, size]: [number, number]): Bitmap {
  const bitmap = newBitmap(width, height);
  const { data } = bitmap;
  const step = values * size;
  // The high byte of two comes last.
  const first = size - 1;
  const [green, blue] = values > 2 ? [first + size, first + 2 * size] : [first, first];
  const alpha = values % 2 === 0 ? first + (values - 1) * size : -1;
  for (let from = 0, to = 0; to < data.length; from += step, to += 4) {
    data[to] = raw[from + blue]!;
    data[to + 1] = raw[from + green]!;
    data[to + 2] = raw[from + first]!;
    data[to + 3] = alpha < 0 ? 255 : raw[from + alpha]!;
  }
  return bitmap;
}

function transformerOf({ width, height, data }: Bitmap): Transformer {
  const colours = Buffer.from(data);
  for (let at = 0; at < colours.length; at += 4) {
    colours[at] = data[at + 2]!;
    colours[at + 2] = data[at]!;
  }
  return Transformer.fromRgbaPixels(colours, width, height);
}

export const encodePng = (bitmap: Bitmap): Buffer =>
  transformerOf(bitmap).pngSync({ compressionType: CompressionType.Fast });

export const encodeJpeg = (bitmap: Bitmap, quality: number): Buffer =>
  transformerOf(bitmap).jpegSync(Math.min(Math.max(Math.round(quality), 1), 100));
