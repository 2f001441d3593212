/** New pages of the window, and new versions of the whole application. */
import { orNull } from '../../shared/reading/read.ts';
import { bool, text } from '../../shared/reading/values.ts';
import { rejectingRequest, request } from './request.ts';

/** `pending`: new pages wait for a moment at which nobody would notice. `rolled_back`: the earlier ones are back. */
export type HotPhase = 'builtin' | 'checking' | 'pending' | 'active' | 'rolled_back' | 'error';

/** The window's pages. Each update has an id; null stands for the pages that came with the application, or for none. */
export interface HotState {
  phase: HotPhase;
  active: string | null;
  pending: string | null;
  lastGood: string | null;
  /** A code. */
  error?: string;
  checkedAt?: string;
}

export type UpdatePhase =
  | 'idle'
  | 'checking'
  | 'up_to_date'
  | 'available'
  | 'downloading'
  | 'downloaded'
  | 'cancelled'
  | 'error'
  /** Nobody looks for new versions: the updater could not be set up, or this is a developer's build. */
  | 'unavailable'
  | 'dev_build';

/** The whole application. */
export interface UpdateState {
  channel: 'stable';
  currentVersion: string;
  phase: UpdatePhase;
  checkedAt?: string;
  version?: string;
  percent?: number;
  transferred?: number;
  total?: number;
  /** A code. */
  error?: string;
}

export const updateRequests = {
  'hot:getState': request<[], HotState>()(),
  'hot:check': request<[], HotState>()(),
  /** Empty unless these pages are on trial. */
  'hot:readyNonce': rejectingRequest(request<[], string>()()),
  /** The pages say that they work. */
  'hot:ready': rejectingRequest(request<[nonce: string], boolean>()(text(48))),
  /** Whether a reload would lose something. To be told every few seconds: what is older counts as busy. */
  'hot:activity': request<[isBusy: boolean], void>()(orNull(bool)),
  /** Back to the pages that came with the application. False when that is not possible right now. */
  'hot:useBuiltin': rejectingRequest(request<[], boolean>()()),

  'update:getState': request<[], UpdateState>()(),
  'update:check': request<[], { status: 'checking' | 'unavailable' | 'dev_build' }>()(),
  'update:cancel': request<[], UpdateState>()(),
  'update:retry': request<[], UpdateState>()(),
  /** Ends the application and starts the new one. False when there is none. */
  'update:apply': rejectingRequest(request<[], boolean>()()),
};

/** The shell answers them, all others the hub. */
export type UpdateChannel = keyof typeof updateRequests;
