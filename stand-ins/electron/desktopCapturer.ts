import { pictureOfDesktop, playedMac } from './playedMac.ts';
import { type Bitmap, newBitmap } from './surfaces/image/bitmap.ts';
import { type NativeImage, nativeImage } from './surfaces/nativeImage.ts';
import { screen } from './surfaces/screen.ts';
import { settings } from './surfaces/settings.ts';
import { windows } from './windows.ts';

interface Source {
  id: string;
  name: string;
  display_id: string;
  thumbnail: NativeImage;
  appIcon: null;
}

/** The displays as they would look with nothing on them but the windows of this application. */
export const desktopCapturer = {
  async getSources({
    types,
    thumbnailSize: { width, height } = { width: 150, height: 150 },
  }: Electron.SourcesOptions): Promise<Source[]> {
    if (!types.includes('screen') || settings.mediaAccess.screen === 'denied') return [];
    if (playedMac())
      return Promise.all(screen.getAllDisplays().map(display => sourceOfMac(display, { width, height })));
    const shown = await Promise.all(windows.stacked().map(window => window.seen()));
    return screen.getAllDisplays().map(({ id, label, bounds }) => {
      const picture = nativeImage.createFromBitmap(Buffer.from(drawn(bounds, shown).data), bounds);
      const shrink = Math.min(width / bounds.width, height / bounds.height);
      const size = { width: Math.round(bounds.width * shrink), height: Math.round(bounds.height * shrink) };
      const thumbnail = picture.resize(size);
      return { id: `screen:${id}:0`, name: label, display_id: `${id}`, thumbnail, appIcon: null };
    });
  },
};

async function sourceOfMac({ id, label, bounds }: Electron.Display, wanted: Electron.Size): Promise<Source> {
  const shrink = Math.min(wanted.width / bounds.width, wanted.height / bounds.height);
  const size = { width: Math.round(bounds.width * shrink), height: Math.round(bounds.height * shrink) };
  const picture = await pictureOfDesktop(bounds, size);
  const thumbnail = nativeImage.createFromBitmap(Buffer.from(picture.data), size);
  return { id: `screen:${id}:0`, name: label, display_id: `${id}`, thumbnail, appIcon: null };
}

type Seen = { bounds: Electron.Rectangle; picture: NativeImage } | null;

/** One colour, whichever way round the processor reads its bytes. */
const DESKTOP = 0xff484848;

function drawn(display: Electron.Rectangle, shown: Seen[]): Bitmap {
  const canvas = newBitmap(display.width, display.height);
  new Uint32Array(canvas.data.buffer).fill(DESKTOP);
  for (const window of shown) {
    if (!window) continue;
    const { x, y, width, height } = window.bounds;
    const pixels = window.picture.resize({ width, height }).toBitmap();
    for (let row = Math.max(0, display.y - y); row < height && row + y < display.y + display.height; row++) {
      for (
        let column = Math.max(0, display.x - x);
        column < width && column + x < display.x + display.width;
        column++
      ) {
        const from = (row * width + column) * 4;
        const to = ((row + y - display.y) * display.width + column + x - display.x) * 4;
        const opaque = pixels[from + 3]! / 255;
        for (let part = 0; part < 3; part++) {
          canvas.data[to + part] = Math.round(pixels[from + part]! * opaque + canvas.data[to + part]! * (1 - opaque));
        }
      }
    }
  }
  return canvas;
}
