/** Coordinates drawn into a screenshot, for who reads it as a picture and answers with places on it. */
import { type Bgra, fillScreenshotRects, type ScreenshotBitmap } from './bitmap.ts';

export const SCREENSHOT_GRID_POINTS = 100;
const GRID_BGRA: Bgra = [255, 144, 30, 255];
const LABEL_BG: Bgra = [32, 32, 32, 255];
const LABEL_FG: Bgra = [255, 255, 255, 255];

const drawn = (rows: string) => rows.split('/');
export const GLYPHS: Readonly<Record<string, readonly string[]>> = {
  0: drawn(' ### /#   #/#  ##/# # #/##  #/#   #/ ### '),
  1: drawn('  #  / ##  /  #  /  #  /  #  /  #  / ### '),
  2: drawn(' ### /#   #/    #/   # /  #  / #   /#####'),
  3: drawn('#####/   # /  #  /   # /    #/#   #/ ### '),
  4: drawn('   # /  ## / # # /#  # /#####/   # /   # '),
  5: drawn('#####/#    /#### /    #/    #/#   #/ ### '),
  6: drawn('  ## / #   /#    /#### /#   #/#   #/ ### '),
  7: drawn('#####/    #/   # /  #  / #   / #   / #   '),
  8: drawn(' ### /#   #/#   #/ ### /#   #/#   #/ ### '),
  9: drawn(' ### /#   #/#   #/ ####/    #/   # / ##  '),
  D: drawn('###  /#  # /#   #/#   #/#   #/#  # /###  '),
};

/** Writes digits in a dark box, a cell so many pixels wide. Answers the width of the box. */
export function drawScreenshotLabel(
  bitmap: ScreenshotBitmap,
  text: string,
  left: number,
  top: number,
  cell: number,
): number {
  const glyphs = [...text].flatMap(character => (Object.hasOwn(GLYPHS, character) ? [GLYPHS[character]!] : []));
  const width = glyphs.length * 6 * cell + cell;
  fillScreenshotRects(bitmap, [{ x: left, y: top, width, height: 9 * cell }], LABEL_BG);
  const lit = glyphs.flatMap((rows, at) =>
    rows.flatMap((row, line) =>
      [...row].flatMap((mark, column) =>
        mark === '#'
          ? [{ x: left + cell + (6 * at + column) * cell, y: top + cell + line * cell, width: cell, height: cell }]
          : [],
      ),
    ),
  );
  fillScreenshotRects(bitmap, lit, LABEL_FG);
  return width;
}

export interface GridOptions {
  /** What the picture shows, in points. */
  pointsWide: number;
  pointsHigh: number;
  displayId?: number;
  stepPoints?: number;
}

export function drawScreenshotGrid(
  bitmap: ScreenshotBitmap,
  { pointsWide, pointsHigh, displayId = 0, stepPoints = SCREENSHOT_GRID_POINTS }: GridOptions,
): void {
  const { width, height } = bitmap;
  const scaleX = width / Math.max(1, pointsWide);
  const scaleY = height / Math.max(1, pointsHigh);
  const point = Math.min(scaleX, scaleY);
  const line = Math.max(1, Math.round(point));
  const cell = Math.max(1, Math.round(1.5 * point));
  const steps = (points: number) =>
    Array.from({ length: Math.max(0, Math.ceil(points / stepPoints) - 1) }, (_, at) => (at + 1) * stepPoints);
  const columns = steps(pointsWide).map(points => ({ points, at: Math.round(points * scaleX) }));
  const rows = steps(pointsHigh).map(points => ({ points, at: Math.round(points * scaleY) }));

  const before = Math.floor(line / 2);
  const lines = [
    ...columns.map(({ at }) => ({ x: at - before, y: 0, width: line, height })),
    ...rows.map(({ at }) => ({ x: 0, y: at - before, width, height: line })),
  ];
  fillScreenshotRects(bitmap, lines, GRID_BGRA);

  const corner = drawScreenshotLabel(bitmap, `D${displayId}`, 0, 0, cell);
  for (const { points, at } of columns) {
    if (at + line > corner) drawScreenshotLabel(bitmap, String(points), at + line, 0, cell);
  }
  for (const { points, at } of rows) drawScreenshotLabel(bitmap, String(points), 0, at + line, cell);
}
