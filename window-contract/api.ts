/** What the window's pages see of the main process: one object, made by the window bridge. */
import type { WindowChannel, WindowChannels } from './channels.ts';
import type { EventPayload } from './eventPayloads.ts';
import type { RendererEventChannel } from './events.ts';
import type { Answer, Asked } from './requests/request.ts';

type AreaOf<C> = C extends `${infer Area}:${string}` ? Area : never;
/** `conversation:loadMessages` is `api.conversation.loadMessages(…)`. */
export type RequestMethods = {
  [Area in AreaOf<WindowChannel>]: {
    [C in WindowChannel as C extends `${Area}:${infer Action}` ? Action : never]: (
      ...args: Asked<WindowChannels[C]>
    ) => Promise<Answer<WindowChannels[C]>>;
  };
};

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

export interface StepUpChange {
  signedIn: boolean;
  code?: string;
}

export type Unsubscribe = () => void;

export interface WindowApi extends RequestMethods {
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
