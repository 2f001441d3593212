/** Sound and films are decoded in a view of their own, never in the window's page. */
import { isRecord } from '../../../shared/reading/read.ts';
import type { IsolatedMediaOpenRequest, IsolatedMediaViewState } from '../../viewers/isolatedMedia.ts';
import { boundsOrNull, flag, recordOrNone } from '../arguments.ts';
import { boundsOf, event, type PlainGroup, shaped, textIfGiven, textOf } from '../group.ts';
import { guardedRequest, rejectingRequest, request } from '../request.ts';
import type { ViewBounds } from './views.ts';

export const isolatedMediaRequests = {
  /** Ends what was played. How it ends is told by the state, and so is what was wrong with it. */
  'isolatedMedia:open': guardedRequest(
    request<[open: IsolatedMediaOpenRequest, bounds?: ViewBounds | null], IsolatedMediaViewState>()(
      recordOrNone,
      boundsOrNull,
    ),
  ),
  'isolatedMedia:setBounds': rejectingRequest(guardedRequest(request<[bounds: ViewBounds], boolean>()(boundsOrNull))),
  'isolatedMedia:close': guardedRequest(request<[], IsolatedMediaViewState>()()),
  /** Takes the player out of the window while a dialog of the page lies over it. It plays on. */
  'isolatedMedia:setObscured': guardedRequest(request<[isObscured: boolean], { obscured: boolean }>()(flag)),
  /** Gives the keys to the view. Escape gives them back. */
  'isolatedMedia:focus': rejectingRequest(guardedRequest(request<[], boolean>()())),
  'isolatedMedia:state': guardedRequest(request<[], IsolatedMediaViewState>()()),
};

export const isolatedMediaEvents = { 'isolatedMedia:viewState': event<IsolatedMediaViewState>() };

type Plain = PlainGroup<'isolatedMedia', typeof isolatedMediaRequests, typeof isolatedMediaEvents>;

export const isolatedMediaGroup = (plain: Plain) => ({
  ...plain,
  open(asked: IsolatedMediaOpenRequest, bounds?: ViewBounds | null) {
    const { viewId, source, title } = isRecord(asked) ? asked : ({} as Partial<IsolatedMediaOpenRequest>);
    const plainRequest = shaped<IsolatedMediaOpenRequest>({
      viewId: textOf(viewId),
      source: source ?? (null as never),
      title: textIfGiven(title, 200),
    });
    return plain.open(plainRequest, boundsOf(bounds));
  },
});
