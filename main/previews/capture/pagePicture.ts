/** What a page looks like right now, with the places on it that nobody else may see. */
import type { Rectangle, ScreenshotBitmap } from '../../shared/pictures/bitmap.ts';
import { fillScreenshotRects, screenshotPixelRects } from '../../shared/pictures/bitmap.ts';
import { HOST_SCREENSHOT_SENSITIVE_SCRIPT, readHostScreenshotSensitive } from '../../shared/pictures/secureFields.ts';
import { pictureOf } from '../../shared/views/keepDrawn.ts';
import type { WatchedPage } from '../../shared/views/watchedPage.ts';

export interface PagePicture {
  bitmap: ScreenshotBitmap;
  /** In points of the page. */
  viewport: { width: number; height: number };
  /** In points of the page too; null when they can't be told. */
  sensitive: readonly Rectangle[] | null;
  title: string | null;
  finalUrl: string | null;
}

/** Scripts of ours run apart from the page's own, which could mislead them. */
export const HOST_PROBE_WORLD_ID = 1_017;
const FIELDS_WITHIN_MS = 3_000;
const PICTURE_WITHIN_MS = 15_000;

export type DecodePng = (png: Uint8Array) => ScreenshotBitmap | null;

/** Null when the page gives no picture. */
export async function capturePreviewContents(page: WatchedPage, decodePng: DecodePng): Promise<PagePicture | null> {
  const fields = () =>
    page
      .ask(
        it => it.executeJavaScriptInIsolatedWorld(HOST_PROBE_WORLD_ID, [{ code: HOST_SCREENSHOT_SENSITIVE_SCRIPT }]),
        { withinMs: FIELDS_WITHIN_MS },
      )
      .then(readHostScreenshotSensitive, () => null);
  try {
    const before = await fields();
    const bitmap = decodePng(await page.ask(pictureOf, { holdsPage: true, withinMs: PICTURE_WITHIN_MS }));
    if (!bitmap) return null;
    const { width, height } = bitmap;
    // The page may have moved while its picture was taken.
    const after = await fields();
    return {
      bitmap,
      viewport: after?.viewport ?? { width, height },
      sensitive: before && after && [before, after].flatMap(({ rects, frames }) => [...rects, ...frames]),
      title: after?.title ?? null,
      finalUrl: page.isLive() ? page.page.getURL() : null,
    };
  } catch {
    return null;
  }
}

/** Paints over a copy what nobody may see. Without knowing where that is, nothing is guessed. */
export function maskedPicture({ bitmap, viewport, sensitive }: PagePicture): {
  bitmap: ScreenshotBitmap;
  maskApplied: boolean;
} {
  if (!sensitive) return { bitmap, maskApplied: false };
  const copy = { ...bitmap, data: Uint8Array.from(bitmap.data) };
  fillScreenshotRects(copy, screenshotPixelRects(sensitive, viewport, bitmap, { x: 0, y: 0 }, null));
  return { bitmap: copy, maskApplied: true };
}
