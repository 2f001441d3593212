/** The assistant's own cursor, as it is drawn over pages and over the desktop. */
import { isRecord } from '../../shared/reading/read.ts';

export const BROWSER_CURSOR_MOVE_MS = 200;
export const BROWSER_CURSOR_MOVE_MAX_MS = 250;
export const BROWSER_CURSOR_SIZE_PX = 28;
/** Of the arrow's tip within its box. */
export const BROWSER_CURSOR_HOTSPOT = Object.freeze({ x: 5, y: 4 });
export const BROWSER_CURSOR_ARROW_PATH =
  'M5.2 3.4 20 9.9a1 1 0 0 1-.1 1.9l-6.1 1.9-2.6 5.8a1 1 0 0 1-1.9-.1L3.8 4.7a1 1 0 0 1 1.4-1.3z';
export const BROWSER_CURSOR_FILL = '#0c7f99';
export const BROWSER_CURSOR_FADE_MS = 120;
export const BROWSER_CURSOR_EASING = 'cubic-bezier(.3, .1, .2, 1)';
export const BROWSER_CURSOR_RIPPLE_MS = 400;
export const BROWSER_CURSOR_RIPPLE_DIAMETER_PX = 44;

export const BROWSER_CURSOR_KINDS = ['move', 'click', 'type', 'scroll'] as const;
const DIRECTIONS = ['up', 'down', 'left', 'right'] as const;
export type BrowserCursorDirection = (typeof DIRECTIONS)[number];

/** Fractions of the page's visible width and height. */
export interface CursorPoint {
  x: number;
  y: number;
}
export interface CursorRect extends CursorPoint {
  width: number;
  height: number;
}
export interface BrowserCursorCommand {
  kind: (typeof BROWSER_CURSOR_KINDS)[number];
  to: CursorPoint;
  rect: CursorRect | null;
  label: string | null;
  direction: BrowserCursorDirection | null;
  /** How long bubble or badge stay. */
  holdMs?: number;
}

const FREE_GLIDE_PX = 400;
const PX_FOR_A_MS = 16;
const MAX_HOLD_MS = 30_000;
const MAX_LABEL = 80;

/** How long the arrow is on its way between two points in pixels. */
export function browserCursorMoveMs(from: CursorPoint | null, to: CursorPoint, reducedMotion: boolean): number {
  if (reducedMotion || !from) return 0;
  const distance = Math.hypot(to.x - from.x, to.y - from.y);
  if (distance < 1) return 0;
  const farther = Math.max(0, distance - FREE_GLIDE_PX) / PX_FOR_A_MS;
  return Math.round(Math.min(BROWSER_CURSOR_MOVE_MAX_MS, BROWSER_CURSOR_MOVE_MS + farther));
}

export const browserCursorLabel = (label: unknown): string =>
  typeof label === 'string'
    ? label
        .replace(/[\u0000-\u001f\u007f-\u009f\s]+/g, ' ')
        .trim()
        .slice(0, MAX_LABEL)
    : '';

function numbersOf<const Name extends string>(value: unknown, names: readonly Name[]): Record<Name, number> | null {
  if (!isRecord(value) || !names.every(name => Number.isFinite(value[name]))) return null;
  return Object.fromEntries(names.map(name => [name, value[name]])) as Record<Name, number>;
}

/** @public */
export function readBrowserCursorCommand(value: unknown): BrowserCursorCommand | null {
  if (!isRecord(value)) return null;
  const kind = BROWSER_CURSOR_KINDS.find(one => one === String(value['kind']));
  const to = numbersOf(value['to'], ['x', 'y']);
  const hasRect = value['rect'] !== null && value['rect'] !== undefined;
  const rect = hasRect ? numbersOf(value['rect'], ['x', 'y', 'width', 'height']) : null;
  if (!kind || !to || (hasRect && !rect)) return null;
  const { holdMs } = value;
  return {
    kind,
    to,
    rect,
    label: browserCursorLabel(value['label']),
    direction: DIRECTIONS.find(one => one === value['direction']) ?? null,
    ...(typeof holdMs === 'number' &&
      Number.isFinite(holdMs) && { holdMs: Math.min(Math.max(Math.round(holdMs), 0), MAX_HOLD_MS) }),
  };
}

type Size = { width: number; height: number };

export const browserCursorPointPx = ({ x, y }: CursorPoint, { width, height }: Size): CursorPoint => ({
  x: Math.round(x * width),
  y: Math.round(y * height),
});
export const browserCursorRectPx = (rect: CursorRect, size: Size): CursorRect => ({
  ...browserCursorPointPx(rect, size),
  width: Math.round(rect.width * size.width),
  height: Math.round(rect.height * size.height),
});
