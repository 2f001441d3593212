/** Whether the assistant may use this computer, and who has it in hand. */
import type { DesktopControlGrantV1 } from '../../core-contracts/desktop-control/desktopControlGrantContracts.ts';
import { event } from './group.ts';
import { guarded, type Refusal, request, unread } from './request.ts';

export interface ControlGrantStatus {
  /** `off` where Core does not offer it to this account; `unknown` until Core has answered. */
  feature: 'on' | 'off' | 'unknown';
  grant: DesktopControlGrantV1 | null;
  /** The person was not asked yet since this version of the application is there. */
  promptDue: boolean;
}

export interface ControlGrantChange {
  state?: 'granted' | 'revoked';
  sensitiveStepsAsk?: boolean;
}

export interface ControlGrantUpdate extends ControlGrantStatus {
  ok: boolean;
  code?: string;
  /** It was changed elsewhere meanwhile; the status tells how. */
  conflict?: boolean;
}

export const DESKTOP_CONTROL_GRANT_CHANGED_CHANNEL = 'desktopControlGrant:changed';

export const desktopControlRequests = {
  'desktopControlGrant:status': request<[refresh?: boolean], ControlGrantStatus | Refusal>()(unread),
  'desktopControlGrant:update': guarded(request<[change: ControlGrantChange], ControlGrantUpdate | Refusal>()(unread)),
  /** Asked, and answered “not now”. */
  'desktopControlGrant:dismiss': request<[], ControlGrantStatus | Refusal>()(),
};

export const desktopControlEvents = {
  [DESKTOP_CONTROL_GRANT_CHANGED_CHANNEL]: event<ControlGrantStatus>(),
};
