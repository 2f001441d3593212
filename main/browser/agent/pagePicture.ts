/**
 * Pictures of a page with every secure field painted over. Only what is in view is ever taken, and a longer page is put
 * together from views: an engine that draws beyond them lays the page out anew, and the fields are elsewhere then.
 */
import type { Clock } from '../../../shared/clock.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import {
  fillScreenshotRects,
  type Rectangle,
  type ScreenshotBitmap,
  screenshotPixelRects,
} from '../../shared/pictures/bitmap.ts';
import { type Call, Failure, orNull, sleep } from './calls.ts';
import { EXECUTOR_FIXED_FUNCTIONS } from './fixedFunctions.ts';
import type { PageAccess, PageTab } from './pageAccess.ts';
import { secureFieldBoxes } from './secureScan.ts';
import { type Targets, viewportOf } from './targets.ts';

export interface PagePictureOptions {
  access: PageAccess;
  targets: Targets;
  clock: Clock;
  decode: ((bytes: Uint8Array) => ScreenshotBitmap | null) | undefined;
}

const MAX_SIDE = 16_384;
/** Until the page is drawn at its new place. */
const SCROLL_SETTLES_MS = 80;
const UNKNOWN_FIELDS = 'The password fields of the page could not be located; no screenshot was taken.';

/** A part of the picture, as far as it reaches. */
function cropped({ width, height, data }: ScreenshotBitmap, area: Rectangle): ScreenshotBitmap {
  const left = Math.min(width - 1, Math.max(0, Math.floor(area.x)));
  const top = Math.min(height - 1, Math.max(0, Math.floor(area.y)));
  const right = Math.min(width, Math.max(left + 1, Math.ceil(area.x + area.width)));
  const bottom = Math.min(height, Math.max(top + 1, Math.ceil(area.y + area.height)));
  const size = { width: right - left, height: bottom - top };
  const part = new Uint8Array(size.width * size.height * 4);
  for (let row = 0; row < size.height; row++) {
    const from = ((top + row) * width + left) * 4;
    part.set(data.subarray(from, from + size.width * 4), row * size.width * 4);
  }
  return { ...size, data: part };
}

function paste(onto: ScreenshotBitmap, view: ScreenshotBitmap, left: number, top: number) {
  const [from, to] = [Math.max(0, -left), Math.min(view.width, onto.width - left)];
  if (from >= to) return;
  for (let row = Math.max(0, -top); row < Math.min(view.height, onto.height - top); row++) {
    const part = view.data.subarray((row * view.width + from) * 4, (row * view.width + to) * 4);
    onto.data.set(part, ((top + row) * onto.width + left + from) * 4);
  }
}

export function createPagePicture({ access, targets, clock, decode }: PagePictureOptions) {
  /** Bars to scroll by belong to the picture, though not to the page: without them every field would be reckoned aside. */
  async function sizeOf({ cdp }: PageTab): Promise<{ width: number; height: number }> {
    const answer = await access.callGlobal(cdp, EXECUTOR_FIXED_FUNCTIONS.viewSize);
    const { width, height } = isRecord(answer) ? answer : {};
    if (typeof width === 'number' && typeof height === 'number' && width > 0 && height > 0) return { width, height };
    throw new Failure('capture_failed');
  }

  async function ofView(tab: PageTab): Promise<ScreenshotBitmap> {
    const fieldsNow = async () => {
      const boxes = await secureFieldBoxes(tab);
      if (!boxes) throw new Failure('mask_unavailable', UNKNOWN_FIELDS);
      return boxes;
    };
    const size = await sizeOf(tab);
    const before = await fieldsNow();
    const { data } = await tab.cdp('Page.captureScreenshot', { format: 'png' });
    // The page may have moved its fields while the picture was taken.
    const after = await fieldsNow();
    const bitmap = data ? decode!(Buffer.from(data, 'base64')) : null;
    const isWhole = bitmap && bitmap.width > 0 && bitmap.height > 0;
    if (!isWhole || bitmap.data.length !== bitmap.width * bitmap.height * 4) throw new Failure('capture_failed');
    // Of another form than the page it shows something else, and nobody knows where its fields are.
    const [across, down] = [bitmap.width / size.width, bitmap.height / size.height];
    if (Math.abs(across - down) * size.height > 2) throw new Failure('capture_failed');
    const pixels = screenshotPixelRects([...before, ...after], size, bitmap, { x: 0, y: 0 }, null);
    fillScreenshotRects(bitmap, pixels);
    return bitmap;
  }

  async function scrollTo(call: Call, { cdp }: PageTab, x: number, y: number) {
    const answer = await access.callGlobal(cdp, EXECUTOR_FIXED_FUNCTIONS.scrollPage, [x, y]);
    await sleep(call, clock, SCROLL_SETTLES_MS);
    const side = (value: unknown) => (typeof value === 'number' ? value : 0);
    return isRecord(answer) ? { x: side(answer['x']), y: side(answer['y']) } : { x: 0, y: 0 };
  }

  /** The page is where it was afterwards, unless the person has it by then. */
  async function scrolled<T>(tab: PageTab, take: () => Promise<T>): Promise<T> {
    const { pageX, pageY } = await viewportOf(tab.cdp);
    try {
      return await take();
    } finally {
      await orNull(access.callGlobal(tab.cdp, EXECUTOR_FIXED_FUNCTIONS.scrollPage, [pageX, pageY])).catch(() => {});
    }
  }

  /** Of the page, in its own pixels, put together from views. */
  async function ofArea(call: Call, tab: PageTab, area: Rectangle): Promise<ScreenshotBitmap> {
    const viewport = await viewportOf(tab.cdp);
    const [right, bottom] = [area.x + Math.min(MAX_SIDE, area.width), area.y + Math.min(MAX_SIDE, area.height)];
    let whole: ScreenshotBitmap | null = null;
    let scale = 1;
    for (let top = area.y; top < bottom; top += viewport.height) {
      for (let left = area.x; left < right; left += viewport.width) {
        const at = await scrollTo(call, tab, left, top);
        const view = await ofView(tab);
        const scaleNow = view.width / (await sizeOf(tab)).width;
        if (!whole) {
          scale = scaleNow;
          const [width, height] = [right - area.x, bottom - area.y].map(side =>
            Math.min(MAX_SIDE, Math.round(side * scale)),
          ) as [number, number];
          whole = { width, height, data: new Uint8Array(width * height * 4).fill(255) };
        }
        // The window may have changed its size in between.
        if (scaleNow !== scale) throw new Failure('capture_failed');
        paste(whole, view, Math.round((at.x - area.x) * scale), Math.round((at.y - area.y) * scale));
      }
    }
    return whole ?? ofView(tab);
  }

  return {
    sizeOf,
    ofView,
    boxOf: ({ cdp, tabId }: PageTab, ref: string) => targets.boxOf(cdp, tabId, ref, false),

    async ofPage(call: Call, tab: PageTab): Promise<ScreenshotBitmap> {
      const metrics = await tab.cdp('Page.getLayoutMetrics');
      const content = metrics.cssContentSize ?? metrics.contentSize;
      const view = await viewportOf(tab.cdp);
      const [width, height] = (['width', 'height'] as const).map(side => Math.max(view[side], content?.[side] ?? 0));
      return scrolled(tab, () => ofArea(call, tab, { x: 0, y: 0, width: width!, height: height! }));
    },

    async ofElement(call: Call, tab: PageTab, ref: string): Promise<ScreenshotBitmap> {
      const { cdp, tabId } = tab;
      return scrolled(tab, async () => {
        let { box, backendNodeId, viewport } = await targets.boxOf(cdp, tabId, ref, false);
        const isInView =
          box.x >= 0 && box.y >= 0 && box.x + box.width <= viewport.width && box.y + box.height <= viewport.height;
        if (!isInView) {
          await access.callOn(cdp, backendNodeId, EXECUTOR_FIXED_FUNCTIONS.scrollIntoCenter);
          await sleep(call, clock, SCROLL_SETTLES_MS);
          const before = box;
          box = (await targets.boxOf(cdp, tabId, ref, false)).box;
          const { pageX, pageY } = await viewportOf(cdp);
          const isLonger = box.width > viewport.width || box.height > viewport.height;
          // What has a place of its own over the page, or scrolls in one, is seen no further than that.
          const goesAlong = isLonger && Math.abs(before.y + viewport.pageY - box.y - pageY) < 1;
          if (goesAlong) return ofArea(call, tab, { ...box, x: box.x + pageX, y: box.y + pageY });
        }
        const view = await ofView(tab);
        const scale = view.width / (await sizeOf(tab)).width;
        const { x, y, width, height } = box;
        return cropped(view, { x: x * scale, y: y * scale, width: width * scale, height: height * scale });
      });
    },
  };
}
