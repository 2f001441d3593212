/**
 * Shows on the desktop what the assistant does there, and watches the person's hand: a click or a key of theirs takes the
 * desktop over, a move of the mouse only gets the drawing out of the way.
 */
import { type Clock, every, pause, steadyNow, systemClock } from '../../../shared/clock.ts';
import type { Log } from '../../../shared/log.ts';
import { browserCursorMoveMs, type CursorPoint } from '../../../window-contract/browser/inAppBrowserCursor.ts';
import {
  desktopTakeoverCause,
  type InputActivity,
  USER_TAKEOVER_POLICY,
} from '../../../window-contract/browser/userTakeoverPolicy.ts';
import { type DesktopOverlayState, IDLE_OVERLAY } from '../../../window-contract/requests/desktopControl.ts';
import type { StepPresenter } from '../step-kinds/stepPresenter.ts';
import {
  DESKTOP_OVERLAY_APP_CHARS,
  desktopOverlayActionWords,
  desktopOverlayBannerText,
  desktopOverlayLine,
  type OverlayLocale,
} from './desktopControlOverlayWording.ts';
import { createOverlayWindows, type OverlayDisplay, type OverlayWindowsOptions } from './overlayWindows.ts';

export const DESKTOP_CONTROL_OVERLAY_TIMINGS = {
  /** The longest that the arrow glides before an input. */
  moveMaxMs: 300,
  cursorPollMs: USER_TAKEOVER_POLICY.desktopPollMs,
  inputEchoMs: USER_TAKEOVER_POLICY.echoWindowMs,
  /** The line stays for the next step. */
  betweenStepsMs: 6000,
  /** One frame of the system's, so that no picture holds what was just hidden. */
  captureSettleMs: 50,
  /** By then a click has given its window the focus. */
  focusMs: 60,
  loadWaitMaxMs: 400,
  /** So long without the person's hand, and the desktop is the assistant's again. */
  pauseIdleMs: 60_000,
  pausePollMs: 5000,
} as const;
const timings = DESKTOP_CONTROL_OVERLAY_TIMINGS;

export interface OverlayControllerOptions extends OverlayWindowsOptions {
  /** Without an index the primary one. */
  displayForIndex(index?: number): OverlayDisplay | null;
  displayForPoint(point: CursorPoint): OverlayDisplay | null;
  cursorPoint(): CursorPoint;
  /** When the person or the assistant last pressed anything, anywhere; null where nobody can tell. */
  inputActivity?(): Promise<InputActivity | null>;
  /** What goes to this application's own windows is meant for it. */
  appFocused(): boolean;
  onTakeover?(event: { paused: boolean; cause: string }): void;
  /** A step is being done right now. */
  stepActive?(): boolean;
  reducedMotion(): boolean;
  locale(): OverlayLocale;
  onState(state: DesktopOverlayState): void;
  log: Pick<Log, 'info' | 'warn'>;
  clock?: Clock;
}

interface ActiveRun {
  capability: string;
  app: string | null;
  since: number;
  displayId: number | null;
}
type Hand = 'mouse' | 'keys';
const HANDS = { mouse: 'mouseDownAgoMs', keys: 'keyDownAgoMs' } as const;
/** Input after this moment is the person's, by hand. */
type Since = Record<Hand, number>;

export type DesktopControlOverlayController = ReturnType<typeof createDesktopControlOverlayController>;

export function createDesktopControlOverlayController(options: OverlayControllerOptions) {
  const { displayForIndex, displayForPoint, clock = systemClock, log } = options;
  // The person's hand counts also after they have set the clock back.
  const now = steadyNow(clock);
  const windows = createOverlayWindows(options);
  let active: ActiveRun | null = null;
  let isStepShown = false;
  /** The person's mouse is on its way: nothing is drawn until the next step. */
  let movedAway = false;
  let takenOver = false;
  let lastPoint: CursorPoint | null = null;
  let baseline: CursorPoint | null = null;
  let injecting: Hand | null = null;
  let echoUntil: Since = { mouse: 0, keys: 0 };
  let countsSince: Since = { mouse: 0, keys: 0 };
  let isReading = false;
  let lastInputAt = 0;
  let capturing = 0;
  const hiddenForCapture = new Set<number>();
  const waits: Record<'grace' | 'hand' | 'pause', (() => void) | null> = { grace: null, hand: null, pause: null };

  function cancel(...names: (keyof typeof waits)[]) {
    for (const name of names) {
      waits[name]?.();
      waits[name] = null;
    }
  }
  const ask = (question: (() => boolean) | undefined): boolean => {
    try {
      return question?.() === true;
    } catch {
      return false;
    }
  };
  const isDrawn = () => active !== null && !movedAway && !takenOver;

  function state(): DesktopOverlayState {
    if (!active) return IDLE_OVERLAY;
    const { app, capability, since } = active;
    const action = desktopOverlayActionWords(options.locale(), capability);
    return { active: true, visible: isDrawn(), takenOver, app, action, capability, since };
  }
  const emit = () => options.onState(state());

  function sendBanner(display: OverlayDisplay) {
    const to = windows.of(display.id);
    if (!to || !active) return;
    const locale = options.locale();
    windows.send(to, {
      type: 'banner',
      text: desktopOverlayBannerText(locale, {
        app: active.app,
        action: desktopOverlayActionWords(locale, active.capability),
      }),
      // Below the menu bar.
      top: Math.max(8, display.workArea.y - display.bounds.y + 8),
      pulse: !options.reducedMotion(),
    });
  }

  function showOn(display: OverlayDisplay) {
    const shown = windows.ensureWindow(display);
    if (active && active.displayId !== display.id) {
      windows.hideAll({ but: display.id });
      // The arrow never glides across displays.
      lastPoint = null;
      active = { ...active, displayId: display.id };
    }
    if (!shown) return;
    const { window } = shown;
    sendBanner(display);
    if (capturing > 0) hiddenForCapture.add(display.id);
    else if (!window.isVisible()) window.showInactive();
  }

  function hide() {
    lastPoint = null;
    windows.hideAll();
  }

  function end(reason: string) {
    cancel('grace', 'hand', 'pause');
    const [wasActive, wasPaused] = [active !== null, takenOver];
    active = null;
    movedAway = takenOver = isStepShown = false;
    injecting = null;
    baseline = null;
    hide();
    if (wasActive) {
      log.info(`Desktop control overlay hidden (${reason}).`);
      emit();
    }
    if (wasPaused) options.onTakeover?.({ paused: false, cause: `ended:${reason}` });
  }

  function endIdleLater() {
    cancel('grace');
    waits.grace = clock.after(timings.betweenStepsMs, () => end('idle'));
  }

  function checkMove() {
    if (movedAway) return;
    let point: CursorPoint;
    try {
      point = options.cursorPoint();
    } catch {
      return;
    }
    if (injecting === 'mouse' || now() < echoUntil.mouse || !baseline) {
      baseline = point;
      return;
    }
    // The baseline stays, so that small moves add up.
    if (Math.hypot(point.x - baseline.x, point.y - baseline.y) <= USER_TAKEOVER_POLICY.desktopMoveHidePx) return;
    movedAway = true;
    hide();
    log.info('Desktop control overlay hidden: the user moved the mouse (presentation only; the run goes on).');
    emit();
  }

  async function checkActivity() {
    if (!options.inputActivity || isReading) return;
    isReading = true;
    const readAt = now();
    const activity = await options.inputActivity().catch(() => null);
    const pressed = activity && pressedSince(activity, readAt);
    if (pressed && !ask(options.appFocused)) await pause(clock, timings.focusMs);
    isReading = false;
    if (!pressed || !active || takenOver) return;
    if (!ask(options.appFocused)) return void takeOver(pressed.cause);
    // It was for this application. Only then the mark moves on: a press must not fall between two readings.
    countsSince = { ...countsSince, [pressed.hand]: readAt };
  }

  function pressedSince(activity: InputActivity, readAt: number): { hand: Hand; cause: string } | null {
    for (const hand of ['mouse', 'keys'] as const) {
      // Typing may take minutes: a click takes over all the same.
      if (injecting === hand) continue;
      const own = { mouseDownAgoMs: null, keyDownAgoMs: null, [HANDS[hand]]: activity[HANDS[hand]] };
      const since = { since: countsSince[hand], echoUntil: echoUntil[hand] };
      const cause = desktopTakeoverCause({ activity: own, readAt, ...since, injecting: false, appFocused: false });
      if (cause) return { hand, cause };
    }
    return null;
  }

  function watchHand() {
    waits.hand ??= every(clock, timings.cursorPollMs, () => {
      checkMove();
      void checkActivity();
    });
  }

  function takeOver(cause: string): boolean {
    if (!active || takenOver) return false;
    takenOver = true;
    cancel('grace', 'hand');
    hide();
    log.info(
      `Desktop control overlay: the user took over (${cause.slice(0, 40)}); the run pauses at the step boundary.`,
    );
    emit();
    options.onTakeover?.({ paused: true, cause });
    lastInputAt = now();
    waits.pause = every(clock, timings.pausePollMs, () => void checkPauseIdle());
    return true;
  }

  async function checkPauseIdle() {
    if (!takenOver || isReading) return;
    isReading = true;
    const readAt = now();
    const activity = (await options.inputActivity?.().catch(() => null)) ?? null;
    isReading = false;
    if (!takenOver) return;
    for (const ago of activity ? Object.values(activity) : []) {
      if (typeof ago === 'number' && Number.isFinite(ago) && ago >= 0)
        lastInputAt = Math.max(lastInputAt, readAt - ago);
    }
    if (now() - lastInputAt < timings.pauseIdleMs || ask(options.stepActive)) return;
    log.info(
      `Desktop control overlay: no input for ${timings.pauseIdleMs / 1000} s while paused; handed back to Vesk.`,
    );
    end('takeover_idle');
  }

  function delivered(hand: Hand) {
    if (injecting === hand) injecting = null;
    echoUntil = { ...echoUntil, [hand]: now() + timings.inputEchoMs };
  }

  const presenter: StepPresenter = {
    stepStarted({ capability, app, displayIndex }) {
      isStepShown = desktopOverlayActionWords('en', capability) !== null;
      if (!isStepShown) return;
      cancel('grace');
      const at = now();
      active = {
        capability,
        app: desktopOverlayLine(app, DESKTOP_OVERLAY_APP_CHARS) || (active?.app ?? null),
        since: active?.since ?? clock.now(),
        displayId: active?.displayId ?? null,
      };
      movedAway = false;
      baseline = null;
      // What was pressed since the last reading still counts.
      if (!waits.hand) countsSince = { mouse: at, keys: at };
      if (!takenOver) {
        const named = displayIndex === undefined ? null : displayForIndex(displayIndex);
        const display = named ?? windows.of(active.displayId)?.display ?? displayForIndex();
        if (display) showOn(display);
        watchHand();
      }
      emit();
    },

    appKnown(name) {
      const app = desktopOverlayLine(name, DESKTOP_OVERLAY_APP_CHARS);
      if (!active || app === '' || app === active.app) return;
      active = { ...active, app };
      const on = windows.of(active.displayId);
      if (on && isDrawn()) sendBanner(on.display);
      emit();
    },

    async beforeInput({ x, y, kind }) {
      const display = isDrawn() ? displayForPoint({ x, y }) : null;
      if (!display) return;
      showOn(display);
      await Promise.race([windows.ensureWindow(display)?.loaded, pause(clock, timings.loadWaitMaxMs)]);
      const to = windows.of(display.id);
      if (!isDrawn() || !to) return;
      const glide = browserCursorMoveMs(lastPoint, { x, y }, options.reducedMotion());
      const moveMs = Math.min(timings.moveMaxMs, glide);
      lastPoint = { x, y };
      const { bounds } = display;
      windows.send(to, { type: 'cursor', kind, x: Math.round(x - bounds.x), y: Math.round(y - bounds.y), moveMs });
      if (moveMs > 0) await pause(clock, moveMs);
    },

    injecting(hand) {
      if (injecting && injecting !== hand) delivered(injecting);
      injecting = hand;
      return () => delivered(hand);
    },

    async aroundCapture(capture) {
      const hidden = windows.visible();
      capturing++;
      for (const { window, display } of hidden) {
        hiddenForCapture.add(display.id);
        window.hide();
      }
      try {
        // Another capture may have hidden them only just now.
        if (hiddenForCapture.size > 0) await pause(clock, timings.captureSettleMs);
        return await capture();
      } finally {
        capturing--;
        if (capturing === 0) {
          const on = isDrawn() && hiddenForCapture.has(active!.displayId!) ? windows.of(active!.displayId) : null;
          on?.window.showInactive();
          hiddenForCapture.clear();
        }
      }
    },

    stepEnded(outcome) {
      if (injecting) delivered(injecting);
      if (!active) return;
      // The person has the desktop: whatever became of the step, it stays theirs.
      if (takenOver) return;
      if (outcome === 'revoked' || outcome === 'stopped') end(outcome);
      else if (isStepShown) endIdleLater();
    },
  };

  return {
    presenter,
    state,
    takeOver,
    end,
    /** The hand-back. False while nobody has taken over. */
    resume(): boolean {
      if (!takenOver) return false;
      cancel('pause');
      takenOver = movedAway = false;
      log.info('Desktop control overlay: handed back to Vesk.');
      emit();
      options.onTakeover?.({ paused: false, cause: 'resume' });
      endIdleLater();
      return true;
    },
    destroy() {
      cancel('grace', 'hand', 'pause');
      windows.destroy();
    },
  };
}
