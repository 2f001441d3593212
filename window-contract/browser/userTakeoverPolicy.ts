/**
 * When the person's own hand ends the assistant's control, of a page or of the desktop: only a press, the wheel, a touch
 * or a key does. Moving the pointer never takes over.
 */

export const USER_TAKEOVER_POLICY = Object.freeze({
  /** Input this soon after the assistant's own is its echo. */
  echoWindowMs: 250,
  /** How long the hint to take over stays after the pointer moved. */
  hoverHintMs: 1_500,
  hoverThrottleMs: 100,
  desktopPollMs: 50,
  /** A pointer that moved farther hides the drawn cursor. */
  desktopMoveHidePx: 8,
});

export const BROWSER_OVERLAY_POINTER_KINDS = ['move', 'leave', 'down', 'wheel'] as const;
export type BrowserOverlayPointerKind = (typeof BROWSER_OVERLAY_POINTER_KINDS)[number];

export type TakeoverIntent = 'takeover' | 'hover' | 'leave' | 'none';

const INPUT_INTENTS: Readonly<Record<string, TakeoverIntent>> = {
  mouseDown: 'takeover',
  mouseWheel: 'takeover',
  touchStart: 'takeover',
  keyDown: 'takeover',
  rawKeyDown: 'takeover',
  char: 'takeover',
  mouseMove: 'hover',
  mouseEnter: 'hover',
  mouseLeave: 'leave',
};

/** By the engine's name of the input. */
export const browserInputIntent = (type: string): TakeoverIntent =>
  Object.hasOwn(INPUT_INTENTS, type) ? INPUT_INTENTS[type]! : 'none';

const POINTER_INTENTS: Readonly<Record<BrowserOverlayPointerKind, TakeoverIntent>> = {
  down: 'takeover',
  wheel: 'takeover',
  move: 'hover',
  leave: 'leave',
};
export const overlayPointerIntent = (kind: BrowserOverlayPointerKind): TakeoverIntent => POINTER_INTENTS[kind];

/** Milliseconds since the last press anywhere in the system; null where nobody can tell. */
export interface InputActivity {
  mouseDownAgoMs: number | null;
  keyDownAgoMs: number | null;
}

export interface DesktopInputReading {
  activity: InputActivity | null;
  /** When the timing was asked for. */
  readAt: number;
  /** Older input does not count. */
  since: number;
  /** Until then it may be the echo of the assistant's own input. */
  echoUntil: number;
  injecting: boolean;
  /** What goes to a window of this application is meant for it. */
  appFocused: boolean;
}

/** What the person did that takes the desktop over; null for nothing. */
export function desktopTakeoverCause(reading: DesktopInputReading): 'click' | 'key' | null {
  const { activity, readAt, since, echoUntil, injecting, appFocused } = reading;
  if (activity === null || injecting || appFocused) return null;
  const counts = (agoMs: number | null) => agoMs !== null && readAt - agoMs > since && readAt - agoMs > echoUntil;
  if (counts(activity.mouseDownAgoMs)) return 'click';
  return counts(activity.keyDownAgoMs) ? 'key' : null;
}
