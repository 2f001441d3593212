/** Where the field for an instruction lies: beside what it is about, and within the preview. */
export const SURFACE_POPOVER_MIN_WIDTH = 320;
export const SURFACE_POPOVER_MAX_WIDTH = 420;
export const SURFACE_POPOVER_GAP = 8;
export const SURFACE_POPOVER_MARGIN = 8;
const MARGIN = SURFACE_POPOVER_MARGIN;
const GAP = SURFACE_POPOVER_GAP;
const OWN_HEIGHT = 160;

export interface PopoverRect {
  x: number;
  y: number;
  width: number;
  height: number;
}
export interface PopoverPlacement {
  left: number;
  top: number;
  width: number;
  maxHeight: number;
  side: 'below' | 'above' | 'right' | 'left' | 'overlap';
}

const number = (value: unknown, otherwise = 0) => (Number.isFinite(value) ? (value as number) : otherwise);
/** The lower bound wins where the two cross. */
const clamped = (value: number, low: number, high: number) => Math.max(low, Math.min(value, high));

export function surfacePopoverWidth(containerWidth: number): number {
  const room = Math.max(0, number(containerWidth) - 2 * MARGIN);
  return Math.round(Math.min(room, clamped(room * 0.45, SURFACE_POPOVER_MIN_WIDTH, SURFACE_POPOVER_MAX_WIDTH)));
}

/** A place that a page gives as parts of its viewport, in pixels of the preview. */
export const surfaceAnchorFromRatio = (
  rect: PopoverRect,
  container: { width: number; height: number },
): PopoverRect => ({
  x: number(rect.x) * number(container.width),
  y: number(rect.y) * number(container.height),
  width: number(rect.width) * number(container.width),
  height: number(rect.height) * number(container.height),
});

export function placeSurfacePopover(of: {
  anchor: PopoverRect;
  container: { width: number; height: number };
  popoverHeight: number;
}): PopoverPlacement {
  const [across, down] = [of.container.width, of.container.height].map(side => Math.max(0, number(side))) as [
    number,
    number,
  ];
  const width = surfacePopoverWidth(across);
  const height = Math.max(1, number(of.popoverHeight, OWN_HEIGHT));
  const [x, y] = [number(of.anchor.x), number(of.anchor.y)];
  // What can be seen of it.
  const [left, top] = [clamped(x, 0, across), clamped(y, 0, down)];
  const right = clamped(x + Math.max(0, number(of.anchor.width)), left, across);
  const bottom = clamped(y + Math.max(0, number(of.anchor.height)), top, down);
  const room = {
    below: down - bottom - GAP - MARGIN,
    above: top - GAP - MARGIN,
    right: across - right - GAP - MARGIN,
    left: left - GAP - MARGIN,
  };
  const [under, over] = [bottom + GAP, top - GAP - height];
  const atLeft = clamped(left, MARGIN, across - width - MARGIN);
  const within = (at: number) => clamped(at, MARGIN, down - height - MARGIN);
  const placed = (side: PopoverPlacement['side'], at: { left: number; top: number }): PopoverPlacement => ({
    ...at,
    side,
    width,
    maxHeight: Math.max(1, down - 2 * MARGIN),
  });
  if (room.below >= height) return placed('below', { left: atLeft, top: under });
  if (room.above >= height) return placed('above', { left: atLeft, top: over });
  if (room.right >= width) return placed('right', { left: right + GAP, top: within(top) });
  if (room.left >= width) return placed('left', { left: left - GAP - width, top: within(top) });
  return placed('overlap', { left: atLeft, top: within(room.below >= room.above ? under : over) });
}
