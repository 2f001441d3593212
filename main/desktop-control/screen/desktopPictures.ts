/** Pictures of a display or of one window, small enough for Core. */
import type { Rectangle } from '../../shared/pictures/bitmap.ts';
import {
  DESKTOP_SCREENSHOT_JPEG_QUALITY,
  type DesktopCapture,
  type Displays,
  displayAt,
} from '../../shared/pictures/desktopScreenshotMask.ts';
import { recordOf } from '../companion/answers.ts';
import { DesktopControlError } from '../companion/desktopControlError.ts';

export const DESKTOP_ATTACHMENT_MAX_BYTES = 5 * 1024 * 1024;
export const MAX_CAPTURE_EDGE_PX = 2560;
const MOST_HALVINGS = 3;

interface Size {
  width: number;
  height: number;
}
interface Picture {
  isEmpty(): boolean;
  getSize(): Size;
  resize(size: Size): Picture;
  toJPEG(quality: number): Uint8Array;
}
export interface PlatformDisplay {
  id: number;
  bounds: Rectangle;
  scaleFactor: number;
}

export interface DesktopPicturesOptions {
  screen: Displays<PlatformDisplay> & { getDisplayMatching(area: Rectangle): PlatformDisplay };
  getSources(options: {
    types: ['screen'];
    thumbnailSize: Size;
  }): Promise<{ display_id: string; thumbnail: Picture }[]>;
  createFromBuffer(bytes: Buffer): Picture;
}

const atLeastOne = (size: number) => Math.max(1, Math.round(size));
const shrunk = ({ width, height }: Size, by: number): Size => ({
  width: atLeastOne(width * by),
  height: atLeastOne(height * by),
});
const longest = ({ width, height }: Size) => Math.max(width, height, 1);

function encoded(picture: Picture): Uint8Array {
  let bytes = picture.toJPEG(DESKTOP_SCREENSHOT_JPEG_QUALITY);
  let smaller = picture;
  for (let left = MOST_HALVINGS; left > 0 && bytes.byteLength > DESKTOP_ATTACHMENT_MAX_BYTES; left--) {
    smaller = smaller.resize(shrunk(smaller.getSize(), 0.5));
    bytes = smaller.toJPEG(DESKTOP_SCREENSHOT_JPEG_QUALITY);
  }
  return bytes;
}

function captureOf(bytes: Uint8Array, { bounds, scaleFactor }: PlatformDisplay): DesktopCapture {
  return {
    bytes,
    mimeType: 'image/jpeg',
    width: bounds.width,
    height: bounds.height,
    scale: scaleFactor || 1,
    origin: { x: bounds.x, y: bounds.y },
  };
}

export function createDesktopPictures({ screen, getSources, createFromBuffer }: DesktopPicturesOptions) {
  return {
    async captureScreen(displayId?: number, { resolution }: { resolution?: 'full' } = {}): Promise<DesktopCapture> {
      const display = displayAt(screen, displayId);
      if (!display) {
        throw new DesktopControlError('desktop_display_not_found', 'The target display is not connected.');
      }
      const factor = resolution === 'full' ? display.scaleFactor || 1 : 1;
      const pixels = shrunk(display.bounds, factor);
      const thumbnailSize = shrunk(pixels, Math.min(1, MAX_CAPTURE_EDGE_PX / longest(pixels)));
      const sources = await getSources({ types: ['screen'], thumbnailSize });
      const source =
        sources.find(one => one.display_id === String(display.id)) ?? (sources.length === 1 ? sources[0] : undefined);
      if (!source || source.thumbnail.isEmpty()) {
        throw new DesktopControlError('desktop_screenshot_failed', 'The screen could not be captured.');
      }
      return captureOf(encoded(source.thumbnail), display);
    },

    /** From the companion's own answer: a picture of the window alone, and where it lies. */
    windowCapture(answer: unknown): DesktopCapture {
      const { bytesBase64, bounds } = recordOf(answer);
      const picture = createFromBuffer(Buffer.from(typeof bytesBase64 === 'string' ? bytesBase64 : '', 'base64'));
      const { x, y, width, height } = recordOf(bounds);
      if (picture.isEmpty() || ![x, y, width, height].every(Number.isFinite)) {
        throw new DesktopControlError('desktop_screenshot_failed', 'The window could not be captured.');
      }
      const window = {
        x: Math.round(Number(x)),
        y: Math.round(Number(y)),
        width: atLeastOne(Number(width)),
        height: atLeastOne(Number(height)),
      };
      const edge = Math.min(MAX_CAPTURE_EDGE_PX, longest(window));
      const size = picture.getSize();
      const shrink = Math.min(1, edge / longest(size));
      const fitting = shrink < 1 ? picture.resize(shrunk(size, shrink)) : picture;
      const display = screen.getDisplayMatching(window);
      return {
        ...captureOf(encoded(fitting), display),
        bounds: { ...window, x: window.x - display.bounds.x, y: window.y - display.bounds.y },
      };
    },
  };
}
