/** What is decided about pictures of pages on this computer, without taking any. */
import { loopbackLinkTarget } from '../../../core-contracts/runner/runs/linkTarget.ts';
import { plainAddress } from '../../../core-contracts/runner/runs/previewFact.ts';
import type { ScreenshotBitmap } from '../../shared/pictures/bitmap.ts';
import { AGENT_SCREENSHOT_THUMBNAIL, type FittedPicture, type ThumbnailWish } from './pictureEncoder.ts';

const MAX_ADDRESS = 2_048;
const MAX_FINAL_ADDRESS = 1_024;

/** A page on a port of this computer that its address names; null for all others. */
export function hostScreenshotLoopbackUrl(address: unknown): URL | null {
  if (typeof address !== 'string' || address.length > MAX_ADDRESS) return null;
  const target = loopbackLinkTarget(address);
  const url = target && new URL(target.url);
  return url?.port ? url : null;
}

/** Where the page has led, without what its address may carry for it alone. */
export function hostCaptureFinalUrl(address: unknown, port: number): string | null {
  const url = typeof address === 'string' && address.length <= MAX_ADDRESS ? plainAddress(address) : null;
  if (url?.protocol !== 'http:' || url.hostname !== '127.0.0.1' || Number(url.port || 80) !== port) return null;
  const told = `http://127.0.0.1:${port}${url.pathname}`;
  return told.length <= MAX_FINAL_ADDRESS ? told : null;
}

/** The tallest picture that Core keeps, in pixels. */
const FULL_PAGE_MAX_HEIGHT = 16_384;

/** In points, of which a fine screen makes several pixels. */
export const fullPageHeight = (told: number, screen: number, deviceScaleFactor = 1): number =>
  Math.min(Math.floor(FULL_PAGE_MAX_HEIGHT / deviceScaleFactor), Math.max(screen, Math.ceil(told) || screen));

interface Size {
  width: number;
  height: number;
}

/** The first screen of a tall page; null when the picture is used whole. */
export function thumbnailTopCrop(size: Size, screenAspect: number | null): Size | null {
  const [width, height] = [Math.trunc(size.width), Math.trunc(size.height)];
  if (!(width > 0 && height > 0)) return null;
  const isKnown = screenAspect !== null && Number.isFinite(screenAspect) && screenAspect > 0;
  const aspect = isKnown ? Math.min(4, Math.max(0.25, screenAspect)) : 10 / 16;
  const screen = Math.max(1, Math.round(width * aspect));
  return height > screen ? { width, height: screen } : null;
}

const THUMBNAIL_MAX_HEIGHT = 4 * AGENT_SCREENSHOT_THUMBNAIL.px;
const HOST_THUMBNAIL_QUALITIES = [80, 65, 50, 35];

/** The best one that is small enough. */
export function makeHostScreenshotThumbnail(
  encode: (png: Uint8Array, wish: ThumbnailWish) => FittedPicture | null,
  png: Uint8Array,
  size: Size,
  screenAspect: number | null,
): FittedPicture | null {
  const crop = thumbnailTopCrop(size, screenAspect);
  for (const quality of HOST_THUMBNAIL_QUALITIES) {
    const made = encode(png, { crop, quality });
    if (!made || made.bytes.byteLength === 0) return null;
    if (made.width > AGENT_SCREENSHOT_THUMBNAIL.px || made.height > THUMBNAIL_MAX_HEIGHT) return null;
    if (made.bytes.byteLength <= AGENT_SCREENSHOT_THUMBNAIL.bytes) return made;
  }
  return null;
}

const SAMPLES = 4_096;
const NEAR = 6;
const BLANK_SHARE = 0.995;

/** Whether a page shows one colour alone; null when nobody could say. */
export function bitmapLooksBlank({ width, height, data }: ScreenshotBitmap): boolean | null {
  if (!(width > 0 && height > 0) || data.byteLength < width * height * 4) return null;
  const step = Math.max(1, Math.floor(Math.sqrt((width * height) / SAMPLES)));
  const places: number[] = [];
  for (let y = Math.floor(step / 2); y < height; y += step) {
    for (let x = Math.floor(step / 2); x < width; x += step) places.push((y * width + x) * 4);
  }
  const alike = new Map<number, number[]>();
  for (const at of places) {
    const colour = ((data[at]! >> 4) << 8) | ((data[at + 1]! >> 4) << 4) | (data[at + 2]! >> 4);
    const held = alike.get(colour);
    if (held) held.push(at);
    else alike.set(colour, [at]);
  }
  let most: number[] = [];
  for (const held of alike.values()) if (held.length > most.length) most = held;
  if (most.length === 0) return null;
  const mean = [0, 1, 2].map(part => most.reduce((sum, at) => sum + data[at + part]!, 0) / most.length);
  const near = places.filter(at => mean.every((value, part) => Math.abs(data[at + part]! - value) <= NEAR));
  return near.length / places.length >= BLANK_SHARE;
}
