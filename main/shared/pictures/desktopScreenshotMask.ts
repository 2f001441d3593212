/**
 * What every screenshot passes before it leaves this process: password fields and notifications are painted over, and a
 * grid is drawn where one is asked for. Nothing is guessed: what could not be masked says so.
 */
import { fillScreenshotRects, type Rectangle, screenshotPixelRects } from './bitmap.ts';
import { drawScreenshotGrid } from './grid.ts';
import { createPictureCodec, type EncodedPicture, type PictureCodec, type PlatformPictures } from './pictureCodec.ts';

export const DESKTOP_SCREENSHOT_JPEG_QUALITY = 75;

export interface DesktopCapture extends EncodedPicture {
  /** Of the captured display, in points. */
  width: number;
  height: number;
  /** Pixels for each point of that display. */
  scale: number;
  /** Of a captured window, seen from the origin of the display that holds it. */
  bounds?: Rectangle | null;
  /** Where that display begins, in the points of the whole desktop. For a window it need not be the one asked for. */
  origin?: { x: number; y: number };
  /** What had to be hidden when the picture was taken: some of it may be gone by the time of the mask. */
  hiddenThen?: Promise<SensitiveRegions>;
}

/** In the points of the whole desktop. Null when they cannot be read, and `partly` when there may be more of them. */
export type SensitiveRegions = readonly Rectangle[] | { partly: readonly Rectangle[] } | null;

export interface ScreenshotFilterOptions {
  grid?: boolean;
  /** Absent or 0 is the primary display. */
  displayId?: number;
  bounds?: Rectangle | null;
}

export interface FilteredScreenshot extends EncodedPicture {
  maskApplied: boolean;
  gridApplied: boolean;
}

export interface ScreenshotMaskDeps extends PictureCodec {
  /** In the points of the whole desktop; null when there is no such display. */
  displayOrigin(displayId: number | undefined): { x: number; y: number } | null;
  /** What has to be hidden. */
  sensitiveRegions(): Promise<SensitiveRegions> | SensitiveRegions;
}

export interface DesktopScreenshotFilter {
  (capture: DesktopCapture, options?: ScreenshotFilterOptions): Promise<FilteredScreenshot>;
  /** Reads what has to be hidden, while the picture is still being taken. */
  prefetch(): Promise<SensitiveRegions>;
}

const listed = (regions: SensitiveRegions | undefined): readonly Rectangle[] =>
  regions ? ('partly' in regions ? regions.partly : regions) : [];

export function createDesktopScreenshotFilter(deps: ScreenshotMaskDeps): DesktopScreenshotFilter {
  const readRegions = async () => {
    try {
      return await deps.sensitiveRegions();
    } catch {
      return null;
    }
  };

  async function filter(capture: DesktopCapture, options: ScreenshotFilterOptions = {}): Promise<FilteredScreenshot> {
    const { grid = false, displayId, bounds = null } = options;
    const { bytes, mimeType } = capture;
    const unchanged = (maskApplied: boolean) => ({ bytes, mimeType, maskApplied, gridApplied: false });

    const [then, now] = await Promise.all([capture.hiddenThen, readRegions()]);
    const isWhole = now !== null && !('partly' in now);
    // A window may lie on another display than the one that was asked for: its own origin counts, or the mask misses.
    const origin = capture.origin ?? deps.displayOrigin(displayId);
    const maskApplied = origin !== null && isWhole;
    const hidden = origin ? [...listed(then), ...listed(now)] : [];
    if (!grid && hidden.length === 0) return unchanged(maskApplied);

    const bitmap = orNull(() => deps.decode(bytes, mimeType));
    if (!bitmap) return unchanged(false);
    if (origin) fillScreenshotRects(bitmap, screenshotPixelRects(hidden, capture, bitmap, origin, bounds));
    if (grid) {
      const { width: pointsWide, height: pointsHigh } = bounds ?? capture;
      drawScreenshotGrid(bitmap, { pointsWide, pointsHigh, displayId: displayId ?? 0 });
    }
    const encoded = orNull(() => deps.encode(bitmap, mimeType));
    return encoded ? { ...encoded, maskApplied, gridApplied: grid } : unchanged(false);
  }

  return Object.assign(filter, { prefetch: readRegions });
}

function orNull<T>(work: () => T | null): T | null {
  try {
    return work();
  } catch {
    return null;
  }
}

export interface Displays<Display> {
  getPrimaryDisplay(): Display;
  getAllDisplays(): Display[];
}

/** Absent or 0 is the primary display, any other number its place in the system's list. */
export const displayAt = <Display>(screen: Displays<Display>, displayId?: number): Display | null =>
  (displayId ? screen.getAllDisplays()[displayId] : screen.getPrimaryDisplay()) ?? null;

/** The platform's pictures and displays. */
export interface ScreenshotShell {
  nativeImage: PlatformPictures;
  screen: Displays<{ bounds: Rectangle }>;
}

export function createScreenshotMaskDeps(
  { nativeImage, screen }: ScreenshotShell,
  sensitiveRegions: ScreenshotMaskDeps['sensitiveRegions'],
): ScreenshotMaskDeps {
  return {
    ...createPictureCodec(nativeImage, DESKTOP_SCREENSHOT_JPEG_QUALITY),
    displayOrigin(displayId) {
      const display = displayAt(screen, displayId);
      return display ? { x: display.bounds.x, y: display.bounds.y } : null;
    },
    sensitiveRegions,
  };
}

let registered: DesktopScreenshotFilter | null = null;
let inputGeneration = 0;

/** Once, before the first step on the desktop can run. */
export function registerDesktopScreenshotFilter(filter: DesktopScreenshotFilter): void {
  registered = filter;
}

/** Null while no filter is registered: the caller keeps the picture as one without a mask. */
export async function applyDesktopScreenshotFilter(
  capture: DesktopCapture,
  options: ScreenshotFilterOptions = {},
): Promise<FilteredScreenshot | null> {
  if (!registered) return null;
  return registered(capture, { ...options, bounds: options.bounds ?? capture.bounds ?? null });
}

export const prefetchDesktopScreenshotMask = (): Promise<SensitiveRegions> =>
  registered?.prefetch() ?? Promise.resolve(null);

/** Called right before every input on the desktop: regions that were read before it may hide the wrong places. */
export function noteDesktopScreenshotInput(): void {
  inputGeneration++;
}
export const desktopScreenshotInputGeneration = (): number => inputGeneration;
