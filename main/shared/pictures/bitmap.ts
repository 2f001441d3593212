/** A decoded picture: four bytes a pixel, blue, green, red and alpha, rows from the top without gaps. */
export interface ScreenshotBitmap {
  readonly width: number;
  readonly height: number;
  readonly data: Uint8Array;
}

/** In points of the desktop or a page, or in pixels of one bitmap; any real numbers. */
export interface Rectangle {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** In the order of the bitmap's bytes. */
export type Bgra = readonly [blue: number, green: number, red: number, alpha: number];

/** Solid: nothing of what it covers may be guessed. */
export const MASK_BGRA: Bgra = [128, 128, 128, 255];

/** Paints whole pixels, those included that a rectangle covers in part. Answers how many rectangles touched the picture. */
export function fillScreenshotRects(
  { width, height, data }: ScreenshotBitmap,
  rectangles: readonly Rectangle[],
  colour: Bgra = MASK_BGRA,
): number {
  let row = new Uint8Array();
  let touched = 0;
  for (const rectangle of rectangles) {
    const left = Math.max(0, Math.floor(rectangle.x));
    const top = Math.max(0, Math.floor(rectangle.y));
    const right = Math.min(width, Math.ceil(rectangle.x + rectangle.width));
    const bottom = Math.min(height, Math.ceil(rectangle.y + rectangle.height));
    if (!(right > left && bottom > top)) continue;
    touched++;
    const length = (right - left) * 4;
    // One painted row serves all that are no longer.
    if (row.length < length) row = new Uint8Array(length).map((_, at) => colour[at % 4]!);
    const painted = row.subarray(0, length);
    for (let y = top; y < bottom; y++) data.set(painted, (y * width + left) * 4);
  }
  return touched;
}

export interface PictureArea {
  /** The size in points of the display or page that the picture shows. */
  frame: { readonly width: number; readonly height: number };
  /** Where that display begins. */
  origin: { readonly x: number; readonly y: number };
  /** The part of it that the picture shows, seen from the origin; null for the whole. */
  bounds: Rectangle | null;
}

/** Rectangles in points as pixels of the picture that shows this area, without those that lie outside it. */
export function screenshotPixelRects(
  rectangles: readonly Rectangle[],
  frame: PictureArea['frame'],
  bitmap: Pick<ScreenshotBitmap, 'width' | 'height'>,
  origin: PictureArea['origin'],
  bounds: Rectangle | null,
): Rectangle[] {
  const left = origin.x + (bounds?.x ?? 0);
  const top = origin.y + (bounds?.y ?? 0);
  const scaleX = bitmap.width / Math.max(1, (bounds ?? frame).width);
  const scaleY = bitmap.height / Math.max(1, (bounds ?? frame).height);
  return rectangles
    .map(({ x, y, width, height }) => ({
      x: (x - left) * scaleX,
      y: (y - top) * scaleY,
      width: width * scaleX,
      height: height * scaleY,
    }))
    .filter(({ x, y, width, height }) => x + width > 0 && y + height > 0 && x < bitmap.width && y < bitmap.height);
}
