/** What the window's pages see of the main process: one object, made by the window bridge. */
import type { EventPayload } from './eventPayloads.ts';
import type { RendererEventChannel } from './events.ts';
import type { WindowGroups } from './groups.ts';
import type { StepUpChange } from './requests/account.ts';
import type { Unsubscribe } from './requests/group.ts';

/** A caught render error, window error or unhandled rejection, for the main log. */
export interface RendererErrorReport {
  kind: 'boundary' | 'onerror' | 'unhandledrejection';
  message?: string;
  stack?: string;
  componentStack?: string;
  scope?: string;
  source?: string;
  runId?: string;
  repeat?: number;
}

export interface WindowApi extends WindowGroups {
  minimizeWindow(): Promise<void>;
  maximizeWindow(): Promise<void>;
  closeWindow(): Promise<void>;
  quitApp(): Promise<void>;
  on<Channel extends RendererEventChannel>(
    channel: Channel,
    callback: (payload: EventPayload<Channel>) => void,
  ): Unsubscribe;
  /** Also removes what other parts of the page attached to the channel. */
  removeAllListeners(channel: string): void;
  onStepUpChanged(listener: (change: StepUpChange) => void): Unsubscribe;
  reportRendererError(report: RendererErrorReport): void;
  /** How much larger than it was made the page is drawn now, by View › Zoom. */
  zoomFactor(): number;
  readonly platform: string;
  readonly arch: string;
  readonly version: string;
  readonly appName: 'VeskBrell';
  /** High-risk approvals are finished in a system dialog, so a card shows one review-and-confirm entry. */
  readonly nativeApprovalReview: true;
  readonly sandboxed: boolean;
}

/** The names under which every page finds the object. */
export const API_NAMES = ['veskBrell', 'veskbrell', 'korrant'] as const;
