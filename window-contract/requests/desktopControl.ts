/** Whether the assistant may use this computer, and who has it in hand. */
import type { DesktopControlGrantV1 } from '../../core-contracts/desktop-control/desktopControlGrantContracts.ts';
import { ifReads, or, type Read, record } from '../../shared/reading/read.ts';
import { bool, oneOf } from '../../shared/reading/values.ts';
import { flag } from './arguments.ts';
import { event } from './group.ts';
import { guardedRequest, plainRequest, type Refusal, request } from './request.ts';

export interface ControlGrantStatus {
  /** `off` where Core does not offer it to this account; `unknown` until Core has answered. */
  feature: 'on' | 'off' | 'unknown';
  grant: DesktopControlGrantV1 | null;
  /** The person was not asked yet since this version of the application is there. */
  promptDue: boolean;
}

const change = record({ state: ifReads(oneOf(['granted', 'revoked'])), sensitiveStepsAsk: ifReads(bool) });
export type ControlGrantChange = Read<typeof change>;

export interface ControlGrantUpdate extends ControlGrantStatus {
  ok: boolean;
  code?: string;
  /** It was changed elsewhere meanwhile; the status tells how. */
  conflict?: boolean;
}

export const DESKTOP_CONTROL_GRANT_CHANGED_CHANNEL = 'desktopControlGrant:changed';

/** What the assistant does on the desktop right now. */
export interface DesktopOverlayState {
  /** A run is at work there, or paused. */
  active: boolean;
  visible: boolean;
  /** The person has it in hand. */
  takenOver: boolean;
  app: string | null;
  /** In the language of the window. */
  action: string | null;
  capability: string | null;
  /** Milliseconds since 1970. */
  since: number | null;
}
export const IDLE_OVERLAY: DesktopOverlayState = Object.freeze({
  active: false,
  visible: false,
  takenOver: false,
  app: null,
  action: null,
  capability: null,
  since: null,
});
export const DESKTOP_CONTROL_OVERLAY_STATE_CHANNEL = 'desktopControlOverlay:state';

export const desktopControlRequests = {
  'desktopControlGrant:status': request<[refresh?: boolean], ControlGrantStatus | Refusal>()(flag),
  'desktopControlGrant:update': guardedRequest(
    plainRequest<ControlGrantUpdate | Refusal>()(or(change, {} as ControlGrantChange)),
  ),
  /** Asked, and answered “not now”. */
  'desktopControlGrant:dismiss': request<[], ControlGrantStatus | Refusal>()(),

  'desktopControlOverlay:getState': guardedRequest(request<[], DesktopOverlayState | Refusal>()()),
  'desktopControlOverlay:takeover': guardedRequest(request<[], { takenOver: boolean } | Refusal>()()),
  'desktopControlOverlay:resume': guardedRequest(request<[], { resumed: boolean } | Refusal>()()),
  /** The run's card in the chat was folded. */
  'desktopControlOverlay:release': guardedRequest(request<[], { released: boolean } | Refusal>()()),
};

export const desktopControlEvents = {
  [DESKTOP_CONTROL_GRANT_CHANGED_CHANNEL]: event<ControlGrantStatus>(),
  [DESKTOP_CONTROL_OVERLAY_STATE_CHANNEL]: event<DesktopOverlayState>(),
};
