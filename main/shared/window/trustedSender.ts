import { type Clock, pause, systemClock } from '../../../shared/clock.ts';

/** What every message of a page tells about its sender. */
export interface IpcSenderEvent {
  readonly sender: object;
  /** Null once the frame is gone. */
  readonly senderFrame: { readonly url: string; readonly parent: object | null } | null;
}

export type SenderCheck<Event = IpcSenderEvent> = (event: Event) => boolean | Promise<boolean>;

export interface TrustedSenderOptions {
  /** The page of the main window, while it lives. */
  contents(): object | null;
  /** Whether an address is the application's own page. */
  appUrlTrust(url: string): boolean;
}

/** True only for the main window's top frame on the application's own page. */
export function createTrustedIpcSender({ contents, appUrlTrust }: TrustedSenderOptions) {
  return ({ sender, senderFrame }: IpcSenderEvent): boolean =>
    senderFrame != null && sender === contents() && senderFrame.parent === null && appUrlTrust(senderFrame.url);
}

export interface SandboxVerdict<Page> {
  isVerified(page: Page): boolean;
  /** Resolves when the running self-check ends; null when none runs. */
  pending(): Promise<unknown> | null;
}

export interface VerifiedSenderOptions<Event extends IpcSenderEvent> {
  isMainPage(event: Event): boolean;
  sandbox: SandboxVerdict<Event['sender']>;
  clock?: Clock;
}

/** A little longer than the self-check may take. */
const SENDER_VERDICT_MAX_WAIT_MS = 7000;

/**
 * Adds the window's sandbox self-check. The page asks as soon as it runs, before that check can have ended: such a
 * request waits for it and is then judged anew. Every other sender is refused at once.
 */
export function createVerifiedSenderCheck<Event extends IpcSenderEvent>(
  options: VerifiedSenderOptions<Event>,
): SenderCheck<Event> {
  const { isMainPage, sandbox, clock = systemClock } = options;
  const isTrusted = (event: Event) => isMainPage(event) && sandbox.isVerified(event.sender);
  return event => {
    if (isTrusted(event)) return true;
    const pending = isMainPage(event) ? sandbox.pending() : null;
    if (!pending) return false;
    const decided = new AbortController();
    return Promise.race([pending, pause(clock, SENDER_VERDICT_MAX_WAIT_MS, decided.signal)]).then(() => {
      decided.abort();
      return isTrusted(event);
    });
  };
}
