/** Keeps the person in charge: their hand in a tab ends the assistant's, and only they give it back. */
import type { Clock } from '../../../shared/clock.ts';
import { pause } from '../../../shared/clock.ts';
import type { Log } from '../../../shared/log.ts';
import type {
  InAppBrowserControlRequest,
  InAppBrowserControlResult,
  InAppBrowserTabInput,
} from '../../../window-contract/browser/inAppBrowserContracts.ts';
import {
  type BrowserOverlayPointerKind,
  browserInputIntent,
  overlayPointerIntent,
  type TakeoverIntent,
} from '../../../window-contract/browser/userTakeoverPolicy.ts';
import type { BrowserRun, BrowserRuns, ExecutorHost } from './browserRuns.ts';
import type { CursorOverlay } from './cursor.ts';
import type { Echoes } from './echoes.ts';

export type ControlResolution = 'handback' | 'end';

export interface TakeoverOptions {
  runs: BrowserRuns;
  host: ExecutorHost;
  echoes: Echoes;
  cursor: CursorOverlay | null;
  /** Tells the Runner. Null when nobody was told. */
  sendResume(to: { runId: string; resolution: ControlResolution }): Promise<{ resumed: number } | null>;
  /** What the run has asked to do in its pages is no more to be allowed: the person has ended its work there. */
  declineSteps?(runId: string): void;
  clock: Clock;
  timings: { resumeAttempts: number; resumeRetryMs: number };
  log: Pick<Log, 'info'>;
}

export type Takeover = ReturnType<typeof createTakeover>;

export function createTakeover(options: TakeoverOptions) {
  const { runs, host, echoes, cursor, sendResume, declineSteps, clock, timings, log } = options;

  const abortCalls = (run: BrowserRun) => {
    for (const call of run.inFlight) call.abort();
  };

  function takeOver(run: BrowserRun, tabId: string | null, cause: string) {
    if (run.takeover !== 'none') return;
    run.takeover = run.inFlight.size > 0 ? 'reported' : 'pending';
    run.waiting = 'takeover';
    log.info(`In-app browser: the user took over a controlled tab (${cause}).`);
    abortCalls(run);
    for (const held of run.tabs) {
      runs.mark(run, held, null, 'taken_over');
      runs.detachTab(held);
    }
    if (tabId !== null) cursor?.clear(tabId);
  }

  function decide(run: BrowserRun, tabId: string, intent: TakeoverIntent, cause: string) {
    if (intent === 'takeover') takeOver(run, tabId, cause);
    else if (intent === 'hover') runs.hover(tabId);
    else if (intent === 'leave') runs.clearHint(tabId, true);
  }

  /** Whether a call that waited goes on, or ends. */
  async function resume({ runId }: BrowserRun, resolution: ControlResolution): Promise<boolean> {
    for (let attempt = 0; attempt < timings.resumeAttempts; attempt++) {
      const answer = await sendResume({ runId, resolution }).catch(() => null);
      if (!answer) break;
      if (answer.resumed > 0) return true;
      // The answer that tells the Runner of it may still be on its way.
      await pause(clock, timings.resumeRetryMs);
    }
    log.info(`In-app browser: browser.control.resume ${resolution} found no waiting call.`);
    return false;
  }

  function finish(run: BrowserRun, ending: string) {
    runs.clearIdle(run);
    const tabId = run.currentTabId ?? [...run.tabs].at(-1) ?? '';
    runs.release(run, run.tabs);
    if (run.steps > 0) {
      const { steps, lastTabTitle: tabTitle } = run;
      host.noteTaskActivity(run.conversationId, { steps, tabTitle, tabId, endedAt: clock.now(), ending });
    }
    host.finishTask(run.conversationId);
  }

  async function end(run: BrowserRun, ending: string) {
    if (run.takeover === 'ended') return;
    run.takeover = 'ended';
    abortCalls(run);
    // The page is the person's at once, whatever the Runner is at.
    finish(run, ending);
    declineSteps?.(run.runId);
    await resume(run, 'end');
  }

  async function handback(run: BrowserRun): Promise<boolean> {
    if (run.takeover === 'ended') return false;
    const wasTold = run.takeover !== 'pending';
    const resumed = resume(run, 'handback').then(
      // A call may have heard of the take-over only now: the Runner waits since then.
      found => (!found && !wasTold && run.takeover === 'reported' ? resume(run, 'handback') : found),
    );
    const settled = resumed.then(() => {
      // Ended meanwhile, or taken over once more.
      if (run.takeover === 'ended' || run.handback !== settled) return;
      Object.assign(run, { takeover: 'none', waiting: null, stopRequested: false, handback: null });
      for (const tabId of run.tabs) if (host.executorTab(tabId)) runs.mark(run, tabId, null);
      runs.scheduleIdle(run);
    });
    run.handback = settled;
    await settled;
    return resumed;
  }

  async function stop(run: BrowserRun) {
    if (run.takeover === 'ended') return;
    const wasStopped = run.stopRequested;
    run.stopRequested = true;
    if (run.inFlight.size > 0) return abortCalls(run);
    const hasWaited = run.takeover === 'reported' || (run.waiting !== null && !wasStopped);
    if (hasWaited) return end(run, 'stopped');
    run.takeover = 'pending';
    runs.release(run, run.tabs);
    declineSteps?.(run.runId);
  }

  function runsFor({ tabId, conversationId }: InAppBrowserControlRequest): BrowserRun[] {
    const named =
      tabId !== undefined
        ? runs.ofTab(tabId)
        : runs
            .all()
            .filter(run => run.conversationId === conversationId && run.takeover !== 'ended')
            .reduce<BrowserRun | null>(
              (last, run) => (last && last.lastActionAt >= run.lastActionAt ? last : run),
              null,
            );
    return named ? [named] : [];
  }

  return {
    takeOver,
    end,
    finish,
    /** After the answer that tells of it has gone out. */
    scheduleEnd: (run: BrowserRun) => void clock.after(0, () => void end(run, 'stopped')),

    onTabInput(input: InAppBrowserTabInput) {
      const { tabId, source, type } = input;
      const run = runs.watchedIn(tabId);
      if (!run) return;
      const isOwn = echoes.consumeEcho(input);
      if (source === 'before-input-event') {
        const isDown = type === 'keyDown' || type === 'rawKeyDown';
        // Letting a key go is the end of what began before.
        if (!isOwn && /key|char/i.test(type) && type !== 'keyUp') takeOver(run, tabId, isDown ? 'key' : type);
        return;
      }
      // Every press is heard before the page gets it, once. Those of the assistant are awaited there, so any other one is the
      // person's, also in the midst of its work.
      const isSure = source === 'before-mouse-event' && type === 'mouseDown';
      if (!isOwn && (isSure || !echoes.isDispatching(tabId))) decide(run, tabId, browserInputIntent(type), type);
    },

    /** The next page is theirs then, not what a press of the assistant led to. */
    onPersonNavigates(tabId: string) {
      const run = runs.watchedIn(tabId);
      if (run) takeOver(run, tabId, 'navigation');
    },

    onPointer(tabId: string, kind: BrowserOverlayPointerKind) {
      const run = runs.watchedIn(tabId);
      if (run) decide(run, tabId, overlayPointerIntent(kind), `overlay:${kind}`);
    },

    async control(request: InAppBrowserControlRequest): Promise<InAppBrowserControlResult> {
      const { action, tabId = null } = request;
      const named = runsFor(request);
      if (named.length === 0 && action !== 'handoff_open') return { ok: false, code: 'browser_control_not_found' };
      for (const run of named) {
        if (action === 'stop') await stop(run);
        // Pressed again, it doesn't begin anew.
        else if (action === 'handback') await (run.handback ?? handback(run));
        else if (action === 'end') await end(run, 'taken_over');
        else if (action === 'takeover') takeOver(run, tabId ?? run.currentTabId, 'button');
        else if (run.takeover === 'none') {
          run.waiting = 'handoff';
          // Until they say that it may go on, the page is the person's.
          for (const held of run.tabs) {
            runs.mark(run, held, null, 'handoff');
            cursor?.clear(held);
          }
        }
      }
      return { ok: true, runs: named.length };
    },
  };
}
