/** The field beside an element of a previewed page, in which the person says what should change about it. */

import { or, type Reader, record, where } from '../../../shared/reading/read.ts';
import { cut, int, like, number, oneOf } from '../../../shared/reading/values.ts';
import type { PopoverRect } from '../../previews/surfacePopoverPlacement.ts';
import { flag, idOrNull } from '../arguments.ts';
import { event } from '../group.ts';
import { refusedWith, request } from '../request.ts';

export interface SurfacePopoverContent {
  /** `failed` is the form again, after something went wrong; `status` a line while the change is being made. */
  mode: 'input' | 'status' | 'failed';
  summary: string;
  contextLabel: string;
  fileHint: string;
  error: string;
  statusText: string;
  /** Taken over only with a new `valueNonce`, so that nothing is lost of what the person writes. */
  value: string;
  valueNonce: number;
  submitDisabled: boolean;
  labels: Record<'dialog' | 'input' | 'placeholder' | 'submit' | 'cancel' | 'stop' | 'retry', string>;
}

export interface SurfacePopoverShowInput {
  ownerId: string;
  /** Of the element, within the container. */
  anchor: PopoverRect;
  /** Of the preview, in the content of the window. */
  container: PopoverRect;
  focus?: boolean;
  content: Partial<Omit<SurfacePopoverContent, 'labels'>> &
    Pick<SurfacePopoverContent, 'mode'> & {
      labels?: Partial<SurfacePopoverContent['labels']>;
    };
}

export type SurfacePopoverPageEvent =
  { type: 'submit' | 'input'; text: string } | { type: 'cancel' | 'stop' | 'retry' };
export type SurfacePopoverAppEvent = { ownerId: string } & (SurfacePopoverPageEvent | { type: 'hidden' });

export const SURFACE_POPOVER_TEXT_LIMIT = 4_000;
const BOUND = 16_384;
const LABEL = 200;
const HINT = 600;

/** Cut to its beginning; what is no text is the empty one. */
export const textUpTo =
  (max: number): Reader<string> =>
  value =>
    typeof value === 'string' ? cut(value, max) : '';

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
  submitDisabled: flag,
  labels: or(labels, noLabels),
});
export interface SurfacePopoverRequest {
  ownerId: string;
  anchor: PopoverRect;
  container: PopoverRect;
  focus: boolean;
  content: SurfacePopoverContent;
}
export const parseSurfacePopoverShowInput: Reader<SurfacePopoverRequest> = record({
  ownerId: like(/^[A-Za-z0-9_-]{1,64}$/),
  anchor,
  container,
  focus: flag,
  content,
});

type Done = { success: boolean };

export const surfacePopoverRequests = {
  'surfacePopover:show': refusedWith(
    { success: false },
    request<[input: SurfacePopoverShowInput], Done>()(parseSurfacePopoverShowInput),
  ),
  'surfacePopover:hide': request<[ownerId?: string], Done>()(idOrNull),
};
export const SURFACE_POPOVER_APP_EVENT_CHANNEL = 'surfacePopover:appEvent';
export const surfacePopoverEvents = { [SURFACE_POPOVER_APP_EVENT_CHANNEL]: event<SurfacePopoverAppEvent>() };

// Between the main process and the popover's own page.
export const SURFACE_POPOVER_CONTENT_CHANNEL = 'surfacePopover:content';
export const SURFACE_POPOVER_FOCUS_CHANNEL = 'surfacePopover:focus';
export const SURFACE_POPOVER_EVENT_CHANNEL = 'surfacePopover:event';
export const SURFACE_POPOVER_RESIZE_CHANNEL = 'surfacePopover:resize';
