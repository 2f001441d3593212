/** Carries out what the assistant asks of the browser, one call of a run after the other, for the Runner. */
import {
  HostBrowserActionRequestV1,
  HostBrowserActionResultV1,
  type HostBrowserScreenshotV1,
  IN_APP_BROWSER_V1_LIMITS,
} from '../../../core-contracts/browser/actionRecords.ts';
import { readToolArguments } from '../../../core-contracts/browser/toolArguments.ts';
import type { HostResponseV1 } from '../../../core-contracts/runner/hostRequest.ts';
import { type Clock, steadyClock, systemClock } from '../../../shared/clock.ts';
import type { Log } from '../../../shared/log.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { isRecord, own, type Reader, reasons } from '../../../shared/reading/read.ts';
import { cut, like } from '../../../shared/reading/values.ts';
import type { CursorPoint } from '../../../window-contract/browser/inAppBrowserCursor.ts';
import { USER_TAKEOVER_POLICY } from '../../../window-contract/browser/userTakeoverPolicy.ts';
import { type BrowserRun, createBrowserRuns, type ExecutorHost } from './browserRuns.ts';
import {
  type ActionArgs,
  type ActionResult,
  type Call,
  CallAborted,
  CallRefused,
  Failure,
  HAS_TAB,
  MAY_HAVE_COUNTED,
  type RefusedReason,
} from './calls.ts';
import { type CursorOverlay, createShowCursor } from './cursor.ts';
import { createEchoes } from './echoes.ts';
import { createInputTools } from './inputTools.ts';
import { createNavigation } from './navigation.ts';
import { createPageAccess, NEXT_PAGE_IS_LATE } from './pageAccess.ts';
import { createReadingTools, type PictureCodecs } from './readingTools.ts';
import type { TabDebuggers } from './tabDebuggers.ts';
import { createTakeover, type TakeoverOptions } from './takeover.ts';
import { createTargets } from './targets.ts';

export const IN_APP_BROWSER_EXECUTOR_TIMINGS = Object.freeze({
  navigationMs: 30_000,
  idleReleaseMs: 120_000,
  dispatchGraceMs: USER_TAKEOVER_POLICY.echoWindowMs as number,
  callBudgetMs: 40_000,
  // What stands for longer beside an element was changed once, and not by slides.
  standsMs: 10_000,
  // Of slides. Once they have come round there must be time left for what a press sets off.
  roundMs: 25_000,
  pollMs: 100,
  hoverHintMs: USER_TAKEOVER_POLICY.hoverHintMs as number,
  resumeAttempts: 20,
  resumeRetryMs: 250,
});

/** Whoever sends code wants it to run: no tool takes any. */
const CODE_KEYS = new Set(['code', 'function', 'script', 'expression', 'javascript', 'js', 'eval', 'evaluate']);

export interface ExecutorOptions extends PictureCodecs, Pick<TakeoverOptions, 'sendResume' | 'declineSteps'> {
  host: ExecutorHost;
  cursor: CursorOverlay | null;
  debuggers: TabDebuggers;
  log: Pick<Log, 'info' | 'warn'>;
  pageFactsSupported?(): boolean;
  /** A run was shown a picture of a page. */
  pictureTaken?(of: ActionArgs, picture: HostBrowserScreenshotV1): void;
  timings?: Partial<typeof IN_APP_BROWSER_EXECUTOR_TIMINGS>;
  clock?: Clock;
}

const readRequestId = like(/^[A-Za-z0-9_.:@-]{1,512}$/);
const { messageChars } = IN_APP_BROWSER_V1_LIMITS;
const firstPath = (read: Reader<unknown>, value: unknown) => reasons(read, value)[0]?.path.join('.') ?? '';
const said = (message: string | undefined) => (message ? { message: cut(message, messageChars) } : {});

const TOOK_OVER = 'The user took over the tab.';
const STOPPED = 'The user stopped Vesk in the browser.';
const ENDED = "The user ended Vesk's control of the browser.";

export type InAppBrowserExecutor = ReturnType<typeof createInAppBrowserExecutor>;

export function createInAppBrowserExecutor(options: ExecutorOptions) {
  const { host, cursor, debuggers, log, pageFactsSupported = () => false } = options;
  const clock = steadyClock(options.clock ?? systemClock);
  const timings = { ...IN_APP_BROWSER_EXECUTOR_TIMINGS, ...options.timings };
  const echoes = createEchoes(clock, timings.dispatchGraceMs);
  const runs = createBrowserRuns({ host, clock, cursor, debuggers, echoes, timings });
  const takeover = createTakeover({ ...options, runs, echoes, clock, timings });
  const lastCursor = new Map<string, CursorPoint>();
  const showCursor = createShowCursor(cursor, lastCursor, clock);
  const access = createPageAccess({ runs, host, debuggers, echoes });
  const targets = createTargets(runs, access);
  const navigation = createNavigation({ runs, host, access, showCursor, clock, timings, pageFactsSupported });
  const { waitLoaded, withPageFacts } = navigation;
  const reading = createReadingTools({ ...options, clock, runs, access, targets, withPageFacts });
  const input = createInputTools({
    runs,
    host,
    access,
    targets,
    echoes,
    cursor,
    showCursor,
    lastCursor,
    waitLoaded,
    clock,
    timings,
  });
  const unsubscribe = [
    host.onTabInput(takeover.onTabInput),
    host.onPersonNavigates(takeover.onPersonNavigates),
    cursor?.onPointer((tabId, _at, kind) => takeover.onPointer(tabId, kind)),
  ];

  /** Its arguments are those of its tool: they were read by the tool's own reader. */
  const of = <Tool extends Call['tool']>(call: Call) => call as unknown as Call<Tool>;
  const TOOLS: Readonly<Record<Call['tool'], (call: Call) => Promise<ActionResult>>> = {
    'browser.navigate': call => navigation.navigate(of(call)),
    'browser.back': call => navigation.history(call, 'back'),
    'browser.forward': call => navigation.history(call, 'forward'),
    'browser.reload': call => navigation.history(call, 'reload'),
    'browser.tabs': call => navigation.tabs(of(call)),
    'browser.snapshot': call => reading.snapshot(of(call)),
    'browser.screenshot': call => reading.screenshot(of(call)),
    'browser.read': call => reading.read(of(call)),
    'browser.click': call => input.pointer(of(call)),
    'browser.hover': call => input.pointer(of(call)),
    'browser.type': call => input.type(of(call)),
    'browser.select_option': call => input.select(of(call)),
    'browser.press_key': call => input.pressKey(of(call)),
    'browser.scroll': call => input.scroll(of(call)),
    'browser.wait': call => input.wait(of(call)),
  };

  const refOf = (run: BrowserRun) => ({ tabRef: runs.tabRef(run, run.currentTabId) });
  const refused = (run: BrowserRun, reason: RefusedReason, message?: string): ActionResult => ({
    outcome: 'refused',
    ...refOf(run),
    reason,
    ...said(message),
  });

  function tookOver(run: BrowserRun): ActionResult {
    const message = run.stopRequested ? STOPPED : TOOK_OVER;
    if (run.takeover !== 'ended') Object.assign(run, { takeover: 'reported', waiting: 'takeover' });
    if (run.stopRequested) takeover.scheduleEnd(run);
    return { outcome: 'user_takeover', ...refOf(run), message };
  }

  function failed(run: BrowserRun, tool: string, error: unknown): ActionResult {
    if (error instanceof CallAborted) return tookOver(run);
    if (error instanceof CallRefused) return refused(run, error.reason, error.detail);
    const known = error instanceof Failure;
    if (!known) log.warn(`In-app browser ${tool} failed unexpectedly: ${messageOf(error).slice(0, 160) || 'unknown'}`);
    return {
      outcome: 'failed',
      ...refOf(run),
      reason: known ? error.code : 'executor_error',
      ...said(known ? error.detail : undefined),
    };
  }

  /** Its time, and the person's hand, end it whatever it waits for. */
  async function runCall(run: BrowserRun, request: ActionArgs, args: Call['args']): Promise<ActionResult> {
    const controller = new AbortController();
    const { signal } = controller;
    const { promise: ended, reject: end } = Promise.withResolvers<never>();
    signal.addEventListener('abort', () => end(new CallAborted()));
    const stopBudget = clock.after(timings.callBudgetMs, () => {
      const tabId = run.currentTabId;
      if (tabId !== null) access.noteLate(tabId);
      const isOnItsWay = tabId !== null && host.executorTab(tabId)?.state.loading;
      end(new Failure('executor_timeout', isOnItsWay ? NEXT_PAGE_IS_LATE : MAY_HAVE_COUNTED));
    });
    run.inFlight.add(controller);
    runs.clearIdle(run);
    try {
      const call: Call = { run, request, tool: request.tool, args, signal };
      const result = await Promise.race([TOOLS[request.tool](call), ended]);
      if (result.outcome === 'done') run.steps++;
      if (result.outcome === 'done' && result.screenshot) options.pictureTaken?.(request, result.screenshot);
      return result;
    } catch (error) {
      return failed(run, request.tool, error);
    } finally {
      stopBudget();
      run.inFlight.delete(controller);
      // What of it still waits must not act any more.
      controller.abort();
      run.lastActionAt = clock.now();
      if (run.takeover === 'none') runs.scheduleIdle(run);
    }
  }

  async function execute(request: ActionArgs): Promise<ActionResult> {
    if (request.headless) {
      const message = 'This desktop has no headless browser instances.';
      return { outcome: 'failed', tabRef: null, reason: 'headless_unavailable', message };
    }
    const run = runs.of(request);
    // The Runner's next call may come before the answer to the one that told it to go on.
    if (run.takeover === 'reported' && run.handback) await run.handback;
    if (run.takeover === 'pending') {
      const answer = tookOver(run);
      return { ...answer, message: TOOK_OVER };
    }
    if (run.takeover !== 'none') return refused(run, 'taken_over', run.takeover === 'ended' ? ENDED : HAS_TAB);
    // It came through, so a hand-back that still asks the Runner has nothing to change any more.
    Object.assign(run, { waiting: null, handback: null });
    if (Object.keys(request.arguments).some(key => CODE_KEYS.has(key.toLowerCase()))) {
      return refused(run, 'evaluate_forbidden', 'No code runs in a page.');
    }
    const read = readToolArguments(request.tool, request.arguments);
    if ('problem' in read) return refused(run, 'argument_forbidden', read.problem);
    return runCall(run, request, read.args);
  }

  return {
    execute,
    control: takeover.control,

    /** Null when there is nobody to answer to. */
    async handle(params: unknown): Promise<HostResponseV1 | null> {
      const requestId = isRecord(params) ? readRequestId(own(params, 'requestId')) : undefined;
      if (requestId === undefined) return null;
      const request = HostBrowserActionRequestV1(params);
      if (!request) {
        const path = firstPath(HostBrowserActionRequestV1, params);
        log.warn(`In-app browser: an invalid browser.action request was refused (${path}).`);
        return { requestId, ok: false, code: 'app_invalid_input' };
      }
      const { tool, seq } = request.args;
      const answer = await execute(request.args);
      const result = HostBrowserActionResultV1(answer);
      if (!result) {
        const path = firstPath(HostBrowserActionResultV1, answer);
        log.warn(`In-app browser: an executor answer did not match the contract (${path}); answered failed.`);
        return { requestId, ok: true, result: { outcome: 'failed', tabRef: null, reason: 'executor_result_invalid' } };
      }
      const reason = 'reason' in result ? ` (${result.reason})` : '';
      log.info(`In-app browser ${tool} #${seq}: ${result.outcome}${reason}.`);
      return { requestId, ok: true, result };
    },

    /** The Runner says that it is over. */
    runFinished(runId: string) {
      const run = runs.find(runId);
      if (!run || run.takeover === 'ended') return;
      run.takeover = 'ended';
      for (const call of run.inFlight) call.abort();
      takeover.finish(run, 'finished');
    },

    /** The Runner says that the person did not allow a step. */
    stepDeclined(runId: string) {
      const run = runs.find(runId);
      if (run?.takeover === 'none') runs.declined(run);
    },

    /** Everything is the person's again: the application ends, or another account signs in. */
    dispose() {
      for (const run of runs.all()) {
        runs.clearIdle(run);
        for (const call of run.inFlight) call.abort();
        runs.release(run, run.tabs);
      }
      runs.forgetAll();
    },
    stop() {
      this.dispose();
      for (const end of unsubscribe) end?.();
    },
  };
}
