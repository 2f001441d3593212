/** The application's letter as a bitmap, drawn with a round pen: four bytes a pixel, blue first, multiplied by alpha. */
export function trayPicture(size: number, [red, green, blue]: readonly [number, number, number]): Buffer {
  const corners = [0.16, 0.5, 0.84].map(part => part * size);
  const [left = 0, middle = 0, right = 0] = corners;
  const top = 0.2 * size;
  const bottom = 0.8 * size;
  const pen = 0.1 * size;
  const pixels = Buffer.alloc(size * size * 4);
  for (let at = 0; at < size * size; at++) {
    const x = (at % size) + 0.5;
    const y = Math.floor(at / size) + 0.5;
    const away = Math.min(distance(x, y, left, top, middle, bottom), distance(x, y, middle, bottom, right, top));
    const alpha = Math.min(Math.max(pen - away + 0.5, 0), 1);
    pixels.set([blue * alpha, green * alpha, red * alpha, 255 * alpha], at * 4);
  }
  return pixels;
}

/** How far a point is from the line between two others. */
function distance(x: number, y: number, fromX: number, fromY: number, toX: number, toY: number): number {
  const [width, height] = [toX - fromX, toY - fromY];
  const along = ((x - fromX) * width + (y - fromY) * height) / (width ** 2 + height ** 2);
  const near = Math.min(Math.max(along, 0), 1);
  return Math.hypot(x - fromX - near * width, y - fromY - near * height);
}
