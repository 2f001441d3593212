/** Lets somebody elsewhere watch and drive the browser, while the person has that switched on. Else nothing is sent. */
import {
  BROWSER_FRAME_PUSH_LIMITS,
  type BrowserFramePushDelivery,
  buildBrowserFramePushFrame,
  buildBrowserFramePushRequest,
  type InputAck,
  type PushedFrame,
  type PushedTab,
  readBrowserFramePushResponse,
} from '../../../core-contracts/browser/browserFramePushContracts.ts';
import type { BrowserViewerInput } from '../../../core-contracts/browser/viewerInput.ts';
import { type Cancel, type Clock, steadyNow } from '../../../shared/clock.ts';
import type { Log } from '../../../shared/log.ts';

export const BROWSER_FRAME_PUSH_TIMINGS = Object.freeze({
  watchedMaxGapMs: 1_000,
  minGapMs: 100,
  failureBaseMs: 5_000,
  failureMaxMs: 60_000,
  /** An older Core has no such route. */
  missingRouteMs: 5 * 60_000,
});

export interface Capture {
  data: string;
  width: number;
  height: number;
  viewportWidth: number;
  viewportHeight: number;
}

export interface Screencast {
  start(
    tabId: string,
    of: { maxFps: number },
    onFrame: (capture: Capture) => void,
    onEnd: () => void,
  ): Promise<boolean>;
  stop(): Promise<void>;
}

export interface RemoteExecutor {
  /** True when every event reached the page. Asked before each of them, `isWanted` says whether it still may. */
  input(tabId: string, events: readonly BrowserViewerInput[], isWanted: () => boolean): Promise<boolean>;
  navigate(
    tabId: string,
    action: Extract<BrowserFramePushDelivery, { kind: 'navigate' }>['action'],
    url: string | undefined,
  ): unknown;
  openTab(url: string | null): unknown;
  closeTab(tabId: string): unknown;
  activateTab(tabId: string): unknown;
}

export interface FramePushOptions {
  push(body: unknown): Promise<{ status: number; body: unknown }>;
  tabs(): readonly PushedTab[];
  screencast: Screencast;
  executor: RemoteExecutor;
  clock: Clock;
  log: Pick<Log, 'info' | 'warn'>;
}

export type BrowserFramePushLoop = ReturnType<typeof createFramePushLoop>;

export function createFramePushLoop({ push, tabs, screencast, executor, clock, log }: FramePushOptions) {
  const timings = BROWSER_FRAME_PUSH_TIMINGS;
  const now = steadyNow(clock);
  const frames = new Map<string, PushedFrame>();
  const frameSeq = new Map<string, number>();
  let acks: InputAck[] = [];
  let running = false;
  /** What began before the last stop changes nothing any more. */
  let generation = 0;
  let timer: { cancel: Cancel; at: number } | null = null;
  let inFlight = false;
  let watched = false;
  let maxFps = 0;
  let cast: { tabId: string } | null = null;
  let isCasting = false;
  let lastPushAt = 0;
  let failures = 0;
  let lastReason: string | null = null;

  function clearTimer() {
    timer?.cancel();
    timer = null;
  }
  function schedule(ms: number) {
    if (!running) return;
    clearTimer();
    const wait = Math.max(0, ms);
    const cancel = clock.after(wait, () => {
      timer = null;
      void tick();
    });
    timer = { cancel, at: now() + wait };
  }

  async function stopScreencast() {
    // Pictures of a page that nobody watches any more must not wait for the next push.
    frames.clear();
    if (!cast) return;
    cast = null;
    await screencast.stop().catch(() => {});
  }

  function halt(line: string | null) {
    if (running && line) log.info(line);
    running = false;
    generation++;
    clearTimer();
    watched = false;
    acks = [];
    void stopScreencast();
  }

  function onCapture(tabId: string, capture: Capture) {
    const seq = (frameSeq.get(tabId) ?? 0) + 1;
    frameSeq.set(tabId, seq);
    const frame = buildBrowserFramePushFrame({ tabId, seq, ...capture, at: clock.now() });
    if (!frame) return;
    frames.delete(tabId);
    frames.set(tabId, frame);
    if (inFlight) return;
    const gap = maxFps > 0 ? Math.max(timings.minGapMs, Math.ceil(1000 / maxFps)) : timings.watchedMaxGapMs;
    const due = Math.max(now(), lastPushAt + gap);
    if (!timer || due < timer.at) schedule(due - now());
  }

  /** Pushes go on meanwhile: a page that is slow to show itself must not keep the viewers from leaving it. */
  async function ensureScreencast(pushed: readonly PushedTab[]) {
    if (isCasting) return;
    isCasting = true;
    await castActiveTab(pushed);
    isCasting = false;
  }

  async function castActiveTab(pushed: readonly PushedTab[]) {
    const active = listed(pushed).find(tab => tab.active);
    if (!active || maxFps === 0) return stopScreencast();
    if (cast?.tabId === active.tabId) return;
    const before = generation;
    await stopScreencast();
    if (generation !== before || !watched) return;
    const mine = { tabId: active.tabId };
    cast = mine;
    const forget = () => void (cast === mine && (cast = null));
    const onFrame = (capture: Capture) => void (running && cast === mine && onCapture(mine.tabId, capture));
    const started = await screencast.start(mine.tabId, { maxFps }, onFrame, forget).catch(() => false);
    if (!started) forget();
  }

  function listed(otherwise: readonly PushedTab[]): readonly PushedTab[] {
    try {
      return tabs();
    } catch {
      return otherwise;
    }
  }

  async function deliver(deliveries: readonly BrowserFramePushDelivery[], mine: number) {
    for (const one of deliveries) {
      if (generation !== mine) return;
      try {
        if (one.kind === 'input') {
          const { sessionId, tabId, seq, events } = one;
          const isDone = await executor.input(tabId, events, () => generation === mine);
          if (isDone && generation === mine) {
            acks = [...acks, { sessionId, tabId, seq }].slice(-BROWSER_FRAME_PUSH_LIMITS.inputAcks);
          }
        } else if (one.kind === 'navigate') await executor.navigate(one.tabId, one.action, one.url);
        else if (one.kind === 'tab.open') await executor.openTab(one.url);
        else if (one.kind === 'tab.close') await executor.closeTab(one.tabId);
        else await executor.activateTab(one.tabId);
      } catch {
        // The viewer gets no echo of it.
      }
    }
  }

  function failed(status: number | null) {
    failures++;
    watched = false;
    void stopScreencast();
    lastReason = status === null ? 'transport_failed' : status === 404 ? 'route_missing' : `http_${status}`;
    if (failures === 1) log.warn(`Browser frame push failed (${lastReason}); backing off.`);
    const backOff = Math.min(timings.failureMaxMs, timings.failureBaseMs * 2 ** (failures - 1));
    schedule(status === 404 ? timings.missingRouteMs : backOff);
  }

  async function tick() {
    if (!running || inFlight) return;
    const mine = generation;
    const list = listed([]);
    // Only of tabs that it also names: one may have been closed since, or belong to another account.
    const newest = [...frames.values()].filter(({ tabId }) => list.some(tab => tab.tabId === tabId));
    frames.clear();
    const sentAcks = acks.slice(0, BROWSER_FRAME_PUSH_LIMITS.inputAcks);
    acks = acks.slice(sentAcks.length);
    const body = buildBrowserFramePushRequest({
      tabs: list,
      frames: newest.slice(-BROWSER_FRAME_PUSH_LIMITS.framesPerPush),
      inputAcks: sentAcks,
    });
    inFlight = true;
    lastPushAt = now();
    const response = await push(body).catch(() => null);
    inFlight = false;
    if (generation !== mine) {
      // Switched on again meanwhile: nobody else would push.
      if (running && !timer) schedule(0);
      return;
    }
    const isGood = response !== null && response.status >= 200 && response.status <= 299;
    const answer = isGood ? readBrowserFramePushResponse(response.body) : null;
    if (!answer) {
      acks = [...sentAcks, ...acks].slice(0, BROWSER_FRAME_PUSH_LIMITS.inputAcks);
      return failed(response?.status ?? null);
    }
    failures = 0;
    lastReason = answer.reason;
    const { droppedDeliveries } = answer;
    if (droppedDeliveries > 0) {
      log.warn(`Browser frame push: ${droppedDeliveries} delivery(ies) did not read (skipped).`);
    }
    watched = answer.accepted && answer.reason !== 'no_viewer' && answer.viewers > 0;
    maxFps = watched ? answer.maxFps : 0;
    if (!watched) void stopScreencast();
    await deliver(answer.deliveries, mine);
    if (generation !== mine) return;
    if (watched) void ensureScreencast(list);
    schedule(watched ? timings.watchedMaxGapMs : answer.presenceSeconds * 1000);
  }

  return {
    setRemoteControl(on: boolean) {
      if (on === running) return;
      if (!on) return halt('Browser frame push: remote control is off — stopped.');
      running = true;
      failures = 0;
      log.info("Browser frame push: remote control is on — announcing this computer's browser to Core.");
      void tick();
    },
    dispose: () => halt(null),
    state: () => ({ running, watched, screencastTabId: cast?.tabId ?? null, failures, lastReason }),
  };
}
