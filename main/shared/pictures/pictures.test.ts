import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isMp3, pictureTypeOf } from '../../../shared/firstBytes.ts';
import { fillScreenshotRects, type Rectangle, type ScreenshotBitmap, screenshotPixelRects } from './bitmap.ts';
import {
  applyDesktopScreenshotFilter,
  createDesktopScreenshotFilter,
  createScreenshotMaskDeps,
  type DesktopCapture,
  registerDesktopScreenshotFilter,
  type ScreenshotMaskDeps,
} from './desktopScreenshotMask.ts';
import { drawScreenshotGrid, drawScreenshotLabel, GLYPHS } from './grid.ts';

const blank = (width: number, height: number): ScreenshotBitmap => ({
  width,
  height,
  data: new Uint8Array(width * height * 4),
});
const rectangle = (x: number, y: number, width: number, height: number): Rectangle => ({ x, y, width, height });
/** A line for each row of pixels, "#" where something was painted. */
const seen = ({ width, height, data }: ScreenshotBitmap) =>
  Array.from({ length: height }, (_, y) =>
    Array.from({ length: width }, (_, x) => (data[(y * width + x) * 4 + 3] ? '#' : '.')).join(''),
  );

test('a mask grows outwards to whole pixels and stays inside the picture', () => {
  const bitmap = blank(6, 3);
  const rectangles = [
    rectangle(-5, -5, 5.5, 5.5),
    rectangle(2.9, 1.1, 1, 0.5),
    rectangle(5, 2, 9, 9),
    rectangle(6, 0, 1, 1),
  ];
  assert.equal(fillScreenshotRects(bitmap, [...rectangles, rectangle(1, 1, 0, 5), rectangle(1, 1, Number.NaN, 5)]), 3);
  assert.deepEqual(seen(bitmap), ['#.....', '..##..', '.....#']);
  assert.deepEqual([...bitmap.data.subarray(0, 4)], [128, 128, 128, 255]);
});

test('places on the desktop become places on the picture that shows them', () => {
  const of = (origin: { x: number; y: number }, bounds: Rectangle | null, ...rectangles: Rectangle[]) =>
    screenshotPixelRects(rectangles, { width: 100, height: 50 }, { width: 200, height: 100 }, origin, bounds);
  assert.deepEqual(of({ x: 0, y: 0 }, null, rectangle(10, 10, 5, 5)), [rectangle(20, 20, 10, 10)]);
  assert.deepEqual(of({ x: 100, y: 0 }, null, rectangle(10, 10, 5, 5), rectangle(110, 0, 5, 5)), [
    rectangle(20, 0, 10, 10),
  ]);
  assert.deepEqual(of({ x: 100, y: 0 }, rectangle(50, 0, 20, 10), rectangle(150, 5, 2, 2)), [rectangle(0, 50, 20, 20)]);
});

test('a grid of points with its numbers', () => {
  const bitmap = blank(1440, 900);
  drawScreenshotGrid(bitmap, { pointsWide: 1440, pointsHigh: 900 });
  // Far from all labels.
  const row = seen(bitmap)[850]!;
  assert.deepEqual(
    [...row].flatMap((mark, x) => (mark === '#' && x > 50 ? [x] : [])),
    Array.from({ length: 14 }, (_, at) => (at + 1) * 100),
  );
  assert.equal(drawScreenshotLabel(blank(100, 20), 'D0', 0, 0, 2), 26);
  assert.equal(drawScreenshotLabel(blank(100, 20), '-x', 0, 0, 2), 2);
  for (const glyph of Object.values(GLYPHS)) {
    assert.ok(glyph.length <= 7 && glyph.every(line => line.length <= 5), JSON.stringify(glyph));
  }
  assert.equal(new Set(Object.values(GLYPHS).map(String)).size, 11);
});

const capture: DesktopCapture = { bytes: new Uint8Array([1]), mimeType: 'image/webp', width: 10, height: 5, scale: 2 };

function filterWith(change: Partial<ScreenshotMaskDeps> = {}) {
  const painted: string[][] = [];
  const filter = createDesktopScreenshotFilter({
    decode: () => blank(10, 5),
    encode(bitmap) {
      painted.push(seen(bitmap));
      return { bytes: new Uint8Array([2]), mimeType: 'image/jpeg' };
    },
    displayOrigin: () => ({ x: 0, y: 0 }),
    sensitiveRegions: () => [rectangle(0, 0, 2, 1)],
    ...change,
  });
  return { painted, filter };
}

test('a screenshot never claims a mask that it has not', async () => {
  const fails = () => {
    throw new Error('no');
  };
  const cases: [Partial<ScreenshotMaskDeps>, boolean, [byte: number, mask: boolean, grid: boolean]][] = [
    [{}, false, [2, true, false]],
    [{}, true, [2, true, true]],
    [{ sensitiveRegions: () => [] }, false, [1, true, false]],
    [{ sensitiveRegions: () => [], decode: () => null }, true, [1, false, false]],
    [{ sensitiveRegions: () => null }, false, [1, false, false]],
    [{ sensitiveRegions: fails }, true, [2, false, true]],
    [{ sensitiveRegions: () => ({ partly: [rectangle(0, 0, 2, 1)] }) }, false, [2, false, false]],
    [{ displayOrigin: () => null }, false, [1, false, false]],
    [{ decode: fails }, false, [1, false, false]],
    [{ encode: () => null }, true, [1, false, false]],
  ];
  for (const [change, grid, expected] of cases) {
    const { bytes, maskApplied, gridApplied } = await filterWith(change).filter(capture, { grid });
    assert.deepEqual([bytes[0], maskApplied, gridApplied], expected, JSON.stringify([Object.keys(change), grid]));
  }
});

test('what was there when the picture was taken is hidden, though it is gone by now', async () => {
  const { painted, filter } = filterWith({ sensitiveRegions: () => [] });
  const hiddenThen = Promise.resolve([rectangle(0, 0, 10, 5)]);
  assert.equal((await filter({ ...capture, hiddenThen })).maskApplied, true);
  assert.deepEqual(painted, [Array(5).fill('##########')]);
});

test('the mask of a window is laid where the window is, also on another display', async () => {
  assert.equal(await applyDesktopScreenshotFilter(capture), null);
  const { painted, filter } = filterWith({ sensitiveRegions: async () => [rectangle(105, 2, 1, 1)] });
  registerDesktopScreenshotFilter(filter);
  const bounds = rectangle(5, 0, 5, 5);
  assert.equal(
    (await applyDesktopScreenshotFilter({ ...capture, bounds, origin: { x: 100, y: 0 } }))?.maskApplied,
    true,
  );
  assert.deepEqual(painted, [['..........', '..........', '##........', '..........', '..........']]);
});

test('the pictures of the platform serve as codec', () => {
  const picture = (bytes: Uint8Array, size = { width: 1, height: 1 }) => ({
    isEmpty: () => bytes.length === 0,
    getSize: () => size,
    toBitmap: () => bytes,
    toPNG: () => new Uint8Array([1]),
    toJPEG: (quality: number) => new Uint8Array([quality]),
  });
  const display = (x: number) => ({ bounds: rectangle(x, 7, 1, 1) });
  const deps = createScreenshotMaskDeps(
    {
      nativeImage: { createFromBuffer: bytes => picture(bytes), createFromBitmap: picture },
      screen: { getPrimaryDisplay: () => display(0), getAllDisplays: () => [display(5), display(6)] },
    },
    () => null,
  );
  assert.equal(deps.decode(new Uint8Array()), null);
  assert.equal(deps.decode(new Uint8Array(3)), null);
  assert.equal(deps.decode(new Uint8Array(4))?.data.length, 4);
  const encoded = (mimeType: string) => deps.encode(blank(1, 1), mimeType);
  assert.deepEqual(encoded('image/png'), { bytes: new Uint8Array([1]), mimeType: 'image/png' });
  assert.deepEqual(encoded('image/webp'), { bytes: new Uint8Array([75]), mimeType: 'image/jpeg' });
  assert.deepEqual([undefined, 0, 1, 2].map(deps.displayOrigin), [
    { x: 0, y: 7 },
    { x: 0, y: 7 },
    { x: 6, y: 7 },
    null,
  ]);
});

test('what bytes are, whatever they are called', () => {
  const bytes = (text: string) => Uint8Array.from(text, character => character.charCodeAt(0));
  const cases: [string, string | null][] = [
    ['\x89PNG\r\n\x1a\n', 'image/png'],
    ['\x89PNG\r\n\x1a', null],
    ['\xff\xd8\xff', 'image/jpeg'],
    ['RIFF1234WEBP', 'image/webp'],
    ['RIFF1234WAVE', null],
    ['GIF89a', 'image/gif'],
    ['<svg>', null],
    ['', null],
  ];
  for (const [text, type] of cases) assert.equal(pictureTypeOf(bytes(text)), type, text);
  assert.deepEqual(
    ['ID3\x04', '\xff\xfb\x90\x00', '\xff\xfb', 'OggS'].map(text => isMp3(bytes(text))),
    [true, true, false, false],
  );
});
