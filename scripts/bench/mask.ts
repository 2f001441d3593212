/** What it costs to mask a screenshot and to draw its grid, against encoding it, which has to be done in any case. */
import { fillScreenshotRects } from '../../main/shared/pictures/bitmap.ts';
import {
  createDesktopScreenshotFilter,
  createScreenshotMaskDeps,
} from '../../main/shared/pictures/desktopScreenshotMask.ts';
import { drawScreenshotGrid } from '../../main/shared/pictures/grid.ts';
import { createPictureCodec } from '../../main/shared/pictures/pictureCodec.ts';
import { nativeImage } from '../../stand-ins/electron/surfaces/nativeImage.ts';
import type { BenchResult } from '../bench.ts';
import { median, workTime } from '../timing.ts';

const [width, height] = [2560, 1600];
const ROUNDS = 9;
const WARM_UP = 2;
const PAINTING_MAY_TAKE_MS = 20;

export async function run(): Promise<BenchResult[]> {
  const data = Buffer.from(Uint8Array.from({ length: width * height * 4 }, (_, at) => (at * 7 + (at >> 12)) & 255));
  const bitmap = { width, height, data };
  // A third of the picture in notifications and forms.
  const regions = Array.from({ length: 40 }, (_, at) => ({
    x: (at % 8) * 320,
    y: Math.floor(at / 8) * 320,
    width: 200,
    height: 170,
  }));
  const ratios: number[] = [];
  const wholes: number[] = [];
  const paintings: number[] = [];
  const codec = createPictureCodec(nativeImage, 75);
  const taken = codec.encode(bitmap, 'image/jpeg')!;
  const screen = { getPrimaryDisplay: () => ({ bounds: { x: 0, y: 0, width, height } }), getAllDisplays: () => [] };
  const filter = createDesktopScreenshotFilter(createScreenshotMaskDeps({ nativeImage, screen }, () => regions));
  for (let round = -WARM_UP; round < ROUNDS; round++) {
    const masking = workTime(() => {
      if (fillScreenshotRects(bitmap, regions) !== regions.length) throw new Error('A region was missed.');
      drawScreenshotGrid(bitmap, { pointsWide: width, pointsHigh: height });
    });
    const encoding = workTime(() => nativeImage.createFromBitmap(data, { width, height }).toJPEG(75));
    const coding = workTime(() => codec.encode(codec.decode(taken.bytes)!, 'image/jpeg'));
    const startedAt = performance.now();
    await filter({ ...taken, width, height, scale: 1 });
    const whole = performance.now() - startedAt;
    const painting = workTime(() => fillScreenshotRects(bitmap, regions));
    if (round < 0) continue;
    ratios.push(masking / encoding);
    wholes.push(whole / coding);
    paintings.push(painting / PAINTING_MAY_TAKE_MS);
  }
  return [
    { name: 'mask a picture of 2,560 × 1,600, against encoding it', ratio: median(ratios), aim: 0.1 },
    { name: 'take one apart, mask and write it, against doing so without the mask', ratio: median(wholes), aim: 1.2 },
    { name: `paint its mask, against ${PAINTING_MAY_TAKE_MS} ms`, ratio: median(paintings), aim: 1 },
  ];
}
