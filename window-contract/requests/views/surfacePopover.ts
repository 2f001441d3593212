/** The field beside an element of a previewed page, in which the person says what should change about it. */
import type { PopoverRect } from '../../previews/surfacePopoverPlacement.ts';
import { idOrNull, recordOrNull } from '../arguments.ts';
import { event } from '../group.ts';
import { request } from '../request.ts';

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

type Done = { success: boolean };

export const surfacePopoverRequests = {
  'surfacePopover:show': request<[input: SurfacePopoverShowInput], Done>()(recordOrNull),
  'surfacePopover:hide': request<[ownerId?: string], Done>()(idOrNull),
};
export const SURFACE_POPOVER_APP_EVENT_CHANNEL = 'surfacePopover:appEvent';
export const surfacePopoverEvents = { [SURFACE_POPOVER_APP_EVENT_CHANNEL]: event<SurfacePopoverAppEvent>() };

// Between the main process and the popover's own page.
export const SURFACE_POPOVER_CONTENT_CHANNEL = 'surfacePopover:content';
export const SURFACE_POPOVER_FOCUS_CHANNEL = 'surfacePopover:focus';
export const SURFACE_POPOVER_EVENT_CHANNEL = 'surfacePopover:event';
export const SURFACE_POPOVER_RESIZE_CHANNEL = 'surfacePopover:resize';
export const SURFACE_POPOVER_TEXT_LIMIT = 4_000;
