/** Reads what the popover's own page reports, and finds its place. */
import { either, record } from '../../../shared/reading/read.ts';
import { number, oneOf } from '../../../shared/reading/values.ts';
import { type PopoverRect, placeSurfacePopover } from '../../../window-contract/previews/surfacePopoverPlacement.ts';
import {
  SURFACE_POPOVER_TEXT_LIMIT,
  type SurfacePopoverContent,
  type SurfacePopoverPageEvent,
  type SurfacePopoverRequest,
  textUpTo,
} from '../../../window-contract/requests/views/surfacePopover.ts';

const pageEvent = either(
  record({ type: oneOf(['submit', 'input']), text: textUpTo(SURFACE_POPOVER_TEXT_LIMIT) }),
  record({ type: oneOf(['cancel', 'stop', 'retry']) }),
);
export const parseSurfacePopoverPageEvent = (value: unknown): SurfacePopoverPageEvent | null =>
  pageEvent(value) ?? null;

const reported = record({ height: number(1, 2_000) });
export const reportedHeight = (value: unknown): number | null => {
  const read = reported(value);
  return read ? Math.round(read.height) : null;
};

const LEAST_FORM = 80;
const STATUS = { width: 260, height: 40 };

/** On the screen, where `area` is the content of the main window. */
export function surfacePopoverScreenBounds(
  area: { x: number; y: number },
  of: Pick<SurfacePopoverRequest, 'anchor' | 'container'> & { mode: SurfacePopoverContent['mode']; height: number },
): PopoverRect {
  const isStatus = of.mode === 'status';
  const popoverHeight = isStatus ? STATUS.height : Math.max(LEAST_FORM, Math.round(of.height));
  const { left, top, width, maxHeight } = placeSurfacePopover({ ...of, popoverHeight });
  return {
    x: Math.round(area.x + of.container.x + left),
    y: Math.round(area.y + of.container.y + top),
    width: Math.max(1, Math.round(isStatus ? Math.min(width, STATUS.width) : width)),
    height: Math.max(1, Math.round(Math.min(popoverHeight, maxHeight))),
  };
}
