/** Reads what the window asks of the popover, and what the popover's own page reports. */
import { either, or, type Reader, record, where } from '../../../shared/reading/read.ts';
import { cut, int, like, number, oneOf } from '../../../shared/reading/values.ts';
import { type PopoverRect, placeSurfacePopover } from '../../../window-contract/previews/surfacePopoverPlacement.ts';
import {
  SURFACE_POPOVER_TEXT_LIMIT,
  type SurfacePopoverContent,
  type SurfacePopoverPageEvent,
} from '../../../window-contract/requests/views/surfacePopover.ts';

const BOUND = 16_384;
const LABEL = 200;
const HINT = 600;

/** Cut to its beginning; what is no text is the empty one. */
const textUpTo =
  (max: number): Reader<string> =>
  value =>
    typeof value === 'string' ? cut(value, max) : '';
const isTrue: Reader<boolean> = value => value === true;

const at = number(-BOUND, BOUND);
const side = number(0, BOUND);
const anchor = record({ x: at, y: at, width: side, height: side });
const container = where(anchor, ({ width, height }) => width >= 1 && height >= 1);

const label = textUpTo(LABEL);
const labels = record({
  dialog: label,
  input: label,
  placeholder: label,
  submit: label,
  cancel: label,
  stop: label,
  retry: label,
});
const noLabels = { dialog: '', input: '', placeholder: '', submit: '', cancel: '', stop: '', retry: '' };

const content: Reader<SurfacePopoverContent> = record({
  mode: oneOf(['input', 'status', 'failed']),
  summary: label,
  contextLabel: label,
  statusText: label,
  fileHint: textUpTo(HINT),
  error: textUpTo(HINT),
  value: textUpTo(SURFACE_POPOVER_TEXT_LIMIT),
  valueNonce: or(int(), 0),
  submitDisabled: isTrue,
  labels: or(labels, noLabels),
});
const show = record({ ownerId: like(/^[A-Za-z0-9_-]{1,64}$/), anchor, container, focus: isTrue, content });
export interface SurfacePopoverRequest {
  ownerId: string;
  anchor: PopoverRect;
  container: PopoverRect;
  focus: boolean;
  content: SurfacePopoverContent;
}
export const parseSurfacePopoverShowInput = (value: unknown): SurfacePopoverRequest | null => show(value) ?? null;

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
