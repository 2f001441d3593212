/** Pixels as `toBitmap` gives them: blue, green, red, alpha, one byte each, row by row from the top. */
export interface Bitmap {
  width: number;
  height: number;
  data: Uint8Array;
}

// A picture larger than this is refused before memory is taken for it.
const MAX_PIXELS = 1 << 27;

export const isReasonableSize = (width: number, height: number) =>
  Number.isInteger(width) && Number.isInteger(height) && width > 0 && height > 0 && width * height <= MAX_PIXELS;

export function newBitmap(width: number, height: number): Bitmap {
  return { width, height, data: new Uint8Array(width * height * 4) };
}

/** The part of the picture inside this rectangle, or null when they do not meet. */
export function cropBitmap(source: Bitmap, area: Electron.Rectangle): Bitmap | null {
  const left = Math.max(0, Math.trunc(area.x));
  const top = Math.max(0, Math.trunc(area.y));
  const width = Math.min(source.width, Math.trunc(area.x + area.width)) - left;
  const height = Math.min(source.height, Math.trunc(area.y + area.height)) - top;
  if (width <= 0 || height <= 0) return null;
  const part = newBitmap(width, height);
  for (let row = 0; row < height; row++) {
    const from = ((top + row) * source.width + left) * 4;
    part.data.set(source.data.subarray(from, from + width * 4), row * width * 4);
  }
  return part;
}

/** Scales one direction after the other; each new pixel is the weighted mean of the old ones that it covers. */
export function resizeBitmap(source: Bitmap, width: number, height: number): Bitmap {
  if (width === source.width && height === source.height) return source;
  const across = weigh(source.width, width);
  const down = weigh(source.height, height);

  // Colours count as much as they are opaque, or hidden colours would bleed into the edges.
  const rows = new Float32Array(width * source.height * 4);
  for (let y = 0; y < source.height; y++) {
    for (let x = 0; x < width; x++) {
      const { first, weights } = across[x]!;
      let blue = 0;
      let green = 0;
      let red = 0;
      let alpha = 0;
      for (let n = 0, at = (y * source.width + first) * 4; n < weights.length; n++, at += 4) {
        const opaque = weights[n]! * source.data[at + 3]!;
        blue += opaque * source.data[at]!;
        green += opaque * source.data[at + 1]!;
        red += opaque * source.data[at + 2]!;
        alpha += opaque;
      }
      const to = (y * width + x) * 4;
      rows[to] = blue;
      rows[to + 1] = green;
      rows[to + 2] = red;
      rows[to + 3] = alpha;
    }
  }

  const scaled = newBitmap(width, height);
  for (let y = 0; y < height; y++) {
    const { first, weights } = down[y]!;
    for (let x = 0; x < width; x++) {
      let blue = 0;
      let green = 0;
      let red = 0;
      let alpha = 0;
      for (let n = 0, at = (first * width + x) * 4; n < weights.length; n++, at += width * 4) {
        const weight = weights[n]!;
        blue += weight * rows[at]!;
        green += weight * rows[at + 1]!;
        red += weight * rows[at + 2]!;
        alpha += weight * rows[at + 3]!;
      }
      const to = (y * width + x) * 4;
      if (alpha > 0) {
        scaled.data[to] = Math.round(blue / alpha);
        scaled.data[to + 1] = Math.round(green / alpha);
        scaled.data[to + 2] = Math.round(red / alpha);
      }
      scaled.data[to + 3] = Math.round(alpha);
    }
  }
  return scaled;
}

/** Which old pixels make each new one, and how much each counts. */
function weigh(before: number, after: number): { first: number; weights: Float32Array }[] {
  const ratio = before / after;
  const reach = Math.max(1, ratio);
  return Array.from({ length: after }, (_, index) => {
    const centre = (index + 0.5) * ratio - 0.5;
    const first = Math.max(0, Math.ceil(centre - reach));
    const last = Math.min(before - 1, Math.floor(centre + reach));
    const weights = new Float32Array(last - first + 1);
    let sum = 0;
    for (let n = 0; n < weights.length; n++)
      sum += weights[n] = Math.max(1e-6, 1 - Math.abs(first + n - centre) / reach);
    for (let n = 0; n < weights.length; n++) weights[n]! /= sum;
    return { first, weights };
  });
}
