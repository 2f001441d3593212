/** Pictures are decoded in a view of their own, never in the window's page. */
import { isRecord } from '../../../shared/reading/read.ts';
import { object } from '../../../shared/reading/values.ts';
import {
  type AttachedImage,
  attachedImage,
  type CardInlineImagePolicy,
  type IsolatedImageOpenRequest,
  type IsolatedImageViewState,
  type IsolatedImageZoom,
  type IsolatedImageZoomRequest,
} from '../../viewers/isolatedImage.ts';
import { boundsOrNull, flag, idOrNull, recordOrNone } from '../arguments.ts';
import { boundsOf, choiceOf, event, type PlainGroup, shaped, textIfGiven, textOf } from '../group.ts';
import { guardedRequest, rejectingRequest, request } from '../request.ts';
import type { ViewBounds } from './views.ts';

export const isolatedImageRequests = {
  /** Replaces what was shown. How it ends is told by the state, and so is what was wrong with it. */
  'isolatedImage:open': guardedRequest(
    request<[open: IsolatedImageOpenRequest, bounds?: ViewBounds | null], IsolatedImageViewState>()(
      recordOrNone,
      boundsOrNull,
    ),
  ),
  'isolatedImage:openAttached': guardedRequest(
    request<[open: Omit<IsolatedImageOpenRequest, 'source'>, attached: AttachedImage], IsolatedImageViewState>()(
      object,
      attachedImage,
    ),
  ),
  'isolatedImage:setBounds': rejectingRequest(guardedRequest(request<[bounds: ViewBounds], boolean>()(boundsOrNull))),
  'isolatedImage:close': guardedRequest(request<[], IsolatedImageViewState>()()),
  /** Takes the view out of the window while a dialog of the page lies over it. */
  'isolatedImage:setObscured': guardedRequest(request<[isObscured: boolean], { obscured: boolean }>()(flag)),
  /** Gives the keys to the view. Escape gives them back. */
  'isolatedImage:focus': rejectingRequest(guardedRequest(request<[], boolean>()())),
  'isolatedImage:state': guardedRequest(request<[], IsolatedImageViewState>()()),
  'isolatedImage:inlinePolicy': guardedRequest(request<[], CardInlineImagePolicy>()()),
  'isolatedImage:zoom': guardedRequest(
    request<[zoom: IsolatedImageZoomRequest], { zoom: IsolatedImageZoom | null; code?: string }>()(idOrNull),
  ),
};

export const isolatedImageEvents = { 'isolatedImage:viewState': event<IsolatedImageViewState>() };

type Plain = PlainGroup<'isolatedImage', typeof isolatedImageRequests, typeof isolatedImageEvents>;

export const isolatedImageGroup = (plain: Plain) => ({
  ...plain,
  open(asked: IsolatedImageOpenRequest, bounds?: ViewBounds | null) {
    const { viewId, source, title, brokenText } = isRecord(asked) ? asked : ({} as Partial<IsolatedImageOpenRequest>);
    const plainRequest = shaped<IsolatedImageOpenRequest>({
      viewId: textOf(viewId),
      source: source ?? (null as never),
      title: textIfGiven(title, 200),
      brokenText: textIfGiven(brokenText, 300),
    });
    return plain.open(plainRequest, boundsOf(bounds));
  },
  zoom: (asked: IsolatedImageZoomRequest) => plain.zoom(choiceOf(asked, ['fit', 'in', 'out', 'actual'], 'fit')),
});
