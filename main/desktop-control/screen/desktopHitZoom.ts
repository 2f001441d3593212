/** Judges pictures of the screen: whether a click or a key has done something, and a part of it made larger. */
import { type Bgra, fillScreenshotRects, type Rectangle, type ScreenshotBitmap } from '../../shared/pictures/bitmap.ts';
import { drawScreenshotLabel } from '../../shared/pictures/grid.ts';
import type { PictureCodec } from '../../shared/pictures/pictureCodec.ts';
import { AX_ROLE, recordOf } from '../companion/answers.ts';
import type { AppInFront } from './desktopControlPlatform.ts';

export const DESKTOP_HIT_ZOOM_LIMITS = Object.freeze({
  textChars: 80,
  hitRegionHalfPoints: 40,
  changedDiff: 3,
  zoomMinPoints: 16,
  zoomMaxEdgePx: 1280,
  zoomMaxScale: 4,
});
const EDITABLE = new Set([
  'AXTextField',
  'AXTextArea',
  'AXSecureTextField',
  'AXComboBox',
  'AXSearchField',
  'AXWebArea',
]);
const ZOOM_GRID_BGRA: Bgra = [255, 144, 30, 255];
const THUMB = 16;

export interface HitElement {
  role?: string;
  title?: string;
  label?: string;
}
export type HitAtPoint = HitElement & { otherApp: boolean };
export interface HitFacts {
  atPoint: HitAtPoint | null;
  focusBefore: HitElement | null;
  focusAfter: HitElement | null;
  region: { before: string; after: string; diff: number } | null;
  screenDiff: number | null;
}
export type MissReason = 'other_app' | 'label_mismatch' | 'no_change' | 'not_editable';
export interface HitVerdict {
  result: 'hit' | 'missed' | 'unverified';
  reason: MissReason | null;
}

export function clipText(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined;
  const clean = value
    .replace(/[\u0000-\u001f\u007f]+/g, ' ')
    .replace(/\s+/g, ' ')
    .trim();
  return [...clean].slice(0, DESKTOP_HIT_ZOOM_LIMITS.textChars).join('') || undefined;
}

export function hitElement(raw: unknown): HitElement | null {
  if (typeof raw !== 'object' || raw === null) return null;
  const { role, title, label } = recordOf(raw);
  const [shownTitle, shownLabel] = [clipText(title), clipText(label)];
  return {
    ...(typeof role === 'string' && AX_ROLE.test(role) && { role }),
    ...(shownTitle !== undefined && { title: shownTitle }),
    ...(shownLabel !== undefined && { label: shownLabel }),
  };
}

/** The element under a point, and whether it belongs to another app than the one in front. */
export function hitAtPoint(raw: unknown, front: AppInFront | null): HitAtPoint | null {
  const element = hitElement(raw);
  if (!element) return null;
  const { pid, bundleId } = recordOf(raw);
  const differs = (mine: unknown, theirs: unknown) =>
    mine !== null && mine !== undefined && theirs !== null && theirs !== undefined
      ? String(mine).toLowerCase() !== String(theirs).toLowerCase()
      : null;
  return { ...element, otherApp: differs(pid, front?.pid) ?? differs(bundleId, front?.bundleId) ?? false };
}

/** The mean brightness of the cells of a rectangle, each from a few of its points. */
export function greyThumb({ width, height, data }: ScreenshotBitmap, area: Rectangle, size = THUMB): number[] {
  const x0 = Math.max(0, Math.floor(area.x));
  const y0 = Math.max(0, Math.floor(area.y));
  const w = Math.max(1, Math.min(width, Math.ceil(area.x + area.width)) - x0);
  const h = Math.max(1, Math.min(height, Math.ceil(area.y + area.height)) - y0);
  const span = (from: number, length: number, cell: number, end: number) => {
    const first = from + Math.floor((cell * length) / size);
    const last = Math.max(first + 1, from + Math.floor(((cell + 1) * length) / size));
    return { first, end: Math.min(last, end), step: Math.max(1, Math.floor((last - first) / 4)) };
  };
  const thumb: number[] = [];
  for (let row = 0; row < size; row++) {
    const down = span(y0, h, row, height);
    for (let column = 0; column < size; column++) {
      const across = span(x0, w, column, width);
      let [sum, count] = [0, 0];
      for (let y = down.first; y < down.end; y += down.step) {
        for (let x = across.first; x < across.end; x += across.step) {
          const at = (y * width + x) * 4;
          sum += 0.114 * data[at]! + 0.587 * data[at + 1]! + 0.299 * data[at + 2]!;
          count++;
        }
      }
      thumb.push(count === 0 ? 0 : sum / count);
    }
  }
  return thumb;
}

export function averageHash(thumb: readonly number[]): string {
  const cells = Array.from({ length: 64 }, (_, cell) => {
    const at = 2 * Math.floor(cell / 8) * THUMB + 2 * (cell % 8);
    return [at, at + 1, at + THUMB, at + THUMB + 1].reduce((sum, one) => sum + (thumb[one] ?? 0), 0) / 4;
  });
  const mean = cells.reduce((sum, cell) => sum + cell, 0) / 64;
  // Adding up may round the mean of equal cells below them.
  const bits = cells.map(cell => (cell > mean + 1e-6 ? '1' : '0')).join('');
  return bits.replace(/.{4}/g, four => Number.parseInt(four, 2).toString(16));
}

/** Of the cells that differ most, so that a small change on a large screen counts. From 0 to 255. */
export function thumbDiff(left: readonly number[], right: readonly number[]): number {
  const differences = left.map((cell, at) => Math.abs(cell - (right[at] ?? 0))).sort((a, b) => b - a);
  const most = differences.slice(0, Math.max(1, differences.length / 64));
  return most.reduce((sum, one) => sum + one, 0) / most.length;
}

const whole = ({ width, height }: ScreenshotBitmap): Rectangle => ({ x: 0, y: 0, width, height });

export function hitImageFacts(
  before: ScreenshotBitmap | null,
  after: ScreenshotBitmap | null,
  frame: { width: number; height: number },
  point: { x: number; y: number } | null,
): Pick<HitFacts, 'region' | 'screenDiff'> {
  if (!before || !after || before.width !== after.width || before.height !== after.height) {
    return { region: null, screenDiff: null };
  }
  const screenDiff = thumbDiff(greyThumb(before, whole(before)), greyThumb(after, whole(after)));
  if (!point) return { region: null, screenDiff };
  const scaleX = before.width / Math.max(1, frame.width);
  const scaleY = before.height / Math.max(1, frame.height);
  const half = DESKTOP_HIT_ZOOM_LIMITS.hitRegionHalfPoints;
  const square = {
    x: (point.x - half) * scaleX,
    y: (point.y - half) * scaleY,
    width: 2 * half * scaleX,
    height: 2 * half * scaleY,
  };
  const [was, is] = [greyThumb(before, square), greyThumb(after, square)];
  return { region: { before: averageHash(was), after: averageHash(is), diff: thumbDiff(was, is) }, screenDiff };
}

/** What two codings of the same picture differ by. */
const CODING_NOISE = 48;
/** A stroke of a letter has more points than this. */
const FEWEST_CHANGED = 12;

/** Whether the pictures differ in any place, also where the thumbnails agree: a short word is smaller than their points. */
export function picturesDiffer(before: ScreenshotBitmap, after: ScreenshotBitmap): boolean {
  if (before.data.length !== after.data.length) return true;
  let changed = 0;
  for (let at = 1; at < before.data.length; at += 4) {
    if (Math.abs(before.data[at]! - after.data[at]!) <= CODING_NOISE) continue;
    if (++changed >= FEWEST_CHANGED) return true;
  }
  return false;
}

export interface VerdictInput {
  /** The step's capability. */
  action: string;
  /** What the step meant to click. */
  expected: string | null;
  elementAction: 'ax_press' | 'ax_set_value' | null;
  modifierChord: boolean;
  hit: HitFacts;
}

const nameOf = (element: HitElement | null) => element?.title ?? element?.label ?? null;
const plain = (text: string) =>
  text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[\s.…:]+/g, '');

/** Null where either has no name. */
function isCalled(expected: string | null, actual: string | null): boolean | null {
  const [wanted, found] = [plain(expected ?? ''), plain(actual ?? '')];
  return wanted === '' || found === '' ? null : wanted.includes(found) || found.includes(wanted);
}

/** Their names say what a press on them does. Of all else a press often is one on what lies around it. */
const PRESSED =
  /^AX(?:Button|Link|MenuItem|MenuButton|PopUpButton|CheckBox|RadioButton|DisclosureTriangle|TextField|TextArea|ComboBox)$/;
export const isAnother = (element: HitElement | null, expected: string) =>
  PRESSED.test(element?.role ?? '') && isCalled(expected, nameOf(element)) === false;

export function desktopHitVerdict(input: VerdictInput): HitVerdict & { actual: string | null } {
  const { action, expected, elementAction, modifierChord, hit } = input;
  const { atPoint, focusBefore, focusAfter, region, screenDiff } = hit;
  const actual = atPoint?.otherApp ? null : nameOf(atPoint);
  const verdict = (result: HitVerdict['result'], reason: MissReason | null = null) => ({ result, reason, actual });

  if (elementAction !== null) return verdict('hit');
  const aims = action === 'desktop.click' || action === 'desktop.type';
  if (aims && atPoint?.otherApp) return verdict('missed', 'other_app');
  const matches = action === 'desktop.click' ? isCalled(expected, actual) : null;
  if (matches === false) return verdict('missed', 'label_mismatch');

  const { changedDiff } = DESKTOP_HIT_ZOOM_LIMITS;
  const regionSame = region ? region.diff < changedDiff : null;
  const screenSame = screenDiff === null ? null : screenDiff < changedDiff;
  const focusSame = JSON.stringify(focusBefore) === JSON.stringify(focusAfter);
  const isShortcut = action === 'desktop.key' && modifierChord;
  if (screenSame === true && regionSame !== false && focusSame && !isShortcut) {
    const role = focusAfter?.role;
    const notEditable = action === 'desktop.type' && role !== undefined && !EDITABLE.has(role);
    return verdict('missed', notEditable ? 'not_editable' : 'no_change');
  }
  const moved = matches === true || regionSame === false || screenSame === false || !focusSame;
  return verdict(moved ? 'hit' : 'unverified');
}

/** Null when the region shows too little of the picture. */
export function zoomBitmap(
  { width, height, data }: ScreenshotBitmap,
  frame: { width: number; height: number },
  region: Rectangle,
): ScreenshotBitmap | null {
  const { zoomMinPoints, zoomMaxEdgePx, zoomMaxScale } = DESKTOP_HIT_ZOOM_LIMITS;
  const scaleX = width / Math.max(1, frame.width);
  const scaleY = height / Math.max(1, frame.height);
  const x0 = Math.max(0, Math.round(region.x * scaleX));
  const y0 = Math.max(0, Math.round(region.y * scaleY));
  const cropWidth = Math.min(width, Math.round((region.x + region.width) * scaleX)) - x0;
  const cropHeight = Math.min(height, Math.round((region.y + region.height) * scaleY)) - y0;
  if (cropWidth < zoomMinPoints || cropHeight < zoomMinPoints) return null;

  const factor = Math.min(zoomMaxEdgePx / Math.max(cropWidth, cropHeight), zoomMaxScale);
  const size = (length: number) => Math.max(1, Math.min(zoomMaxEdgePx, Math.round(length * factor)));
  const zoom = { width: size(cropWidth), height: size(cropHeight) };
  const pixels = new Uint8Array(zoom.width * zoom.height * 4);
  for (let y = 0; y < zoom.height; y++) {
    const row = (y0 + Math.floor((y * cropHeight) / zoom.height)) * width;
    for (let x = 0; x < zoom.width; x++) {
      const from = (row + x0 + Math.floor((x * cropWidth) / zoom.width)) * 4;
      const to = (y * zoom.width + x) * 4;
      for (let part = 0; part < 4; part++) pixels[to + part] = data[from + part]!;
    }
  }
  return { ...zoom, data: pixels };
}

/** So that some ten lines cross the longer side. */
function zoomGridStep({ width, height }: Rectangle): number {
  const wanted = Math.max(width, height) / 10;
  return [5, 10, 20, 25, 50, 100, 200].find(step => step >= wanted) ?? 500;
}

/** Labels are points of the display, whatever part of it is shown. Answers the points between two lines. */
export function drawZoomGrid(zoom: ScreenshotBitmap, region: Rectangle): number {
  const step = zoomGridStep(region);
  const cell = Math.max(1, Math.round(Math.min(zoom.width, zoom.height) / 320));
  const lines = (from: number, length: number, pixels: number) => {
    const first = Math.ceil(from / step) * step;
    const count = Math.max(0, Math.ceil((from + length - first) / step));
    return Array.from({ length: count }, (_, at) => {
      const points = first + at * step;
      return { points, at: Math.round(((points - from) * pixels) / length) };
    });
  };
  const columns = lines(region.x, region.width, zoom.width);
  const rows = lines(region.y, region.height, zoom.height);
  fillScreenshotRects(
    zoom,
    [
      ...columns.map(({ at }) => ({ x: at, y: 0, width: 1, height: zoom.height })),
      ...rows.map(({ at }) => ({ x: 0, y: at, width: zoom.width, height: 1 })),
    ],
    ZOOM_GRID_BGRA,
  );
  for (const { points, at } of columns) drawScreenshotLabel(zoom, String(points), at + 2, 0, cell);
  for (const { points, at } of rows) drawScreenshotLabel(zoom, String(points), 0, at + 2, cell);
  return step;
}

let codec: PictureCodec | null = null;
/** Once, before the first step on the desktop can run. */
export function registerDesktopImageCodec(registered: PictureCodec): void {
  codec = registered;
}
export const desktopImageCodec = (): PictureCodec | null => codec;
