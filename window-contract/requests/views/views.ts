/** Native views lie over the page, at a place that the page keeps free for them. */
import { record } from '../../../shared/reading/read.ts';
import { bool, int, text } from '../../../shared/reading/values.ts';
import { request } from '../request.ts';

/** Whole points of the window, which are not those of a page that is drawn larger or smaller. */
export interface ViewBounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface ViewPlacement {
  bounds: ViewBounds;
  /** False while another tab or page is in its place. The view lives on. */
  isShown: boolean;
  /** A dialog or menu of the page lies over the place: the view leaves the window until that is gone. */
  isObscured: boolean;
}

export interface ViewPlacedAnswer {
  /** False when there is no such view, or the place is not in the window. */
  success: boolean;
  /** What the view shows, as a data URL: the page draws it in its place while the view is obscured. */
  snapshot?: string;
}

const pixels = int(-100_000, 100_000);

export const viewRequests = {
  /** `id` is the one under which the view's own subject opened it. The newest placement holds. */
  'view:place': request<[id: string, placement: ViewPlacement], ViewPlacedAnswer>()(
    text(200),
    record({
      bounds: record({ x: pixels, y: pixels, width: pixels, height: pixels }),
      isShown: bool,
      isObscured: bool,
    }),
  ),
  /**
   * The person goes on in the view that can be seen. `isBrought`: not by their own choice. `key`: what they have just typed
   * is for it, too, or is empty. False where there is none.
   */
  'view:enter': request<[isBrought: boolean, key: string], { success: boolean }>()(bool, text(2, 0)),
  /** Back to the page, where they were brought into the view and have pressed nothing there. False where it isn't so. */
  'view:leave': request<[], { success: boolean }>()(),
  /** Whether the page beside the chat shows a field for a password or its like. `hasCaret`: and has its caret in a field. */
  'view:showsSecret': request<[hasCaret: boolean], { success: boolean }>()(bool),
  /** While a secret is asked for, whoever writes in a page beside the chat is brought back from there once they rest. */
  'view:callBack': request<[isAsked: boolean], void>()(bool),
};
