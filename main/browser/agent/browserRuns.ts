/** The runs that work in the browser, the tabs they hold, and the marks by which the window shows it. */
import type { HostBrowserActionRequestV1 } from '../../../core-contracts/browser/actionRecords.ts';
import { IN_APP_BROWSER_V1_LIMITS } from '../../../core-contracts/browser/actionRecords.ts';
import type { Cancel, Clock } from '../../../shared/clock.ts';
import { cut } from '../../../shared/reading/values.ts';
import type { InAppBrowserControlState } from '../../../window-contract/browser/inAppBrowserContracts.ts';
import type { InAppBrowserHost } from '../openBrowser.ts';
import type { ControlMark } from '../taskGroups.ts';
import { type ActionResult, type Call, CallRefused, Failure } from './calls.ts';
import type { CursorOverlay } from './cursor.ts';
import type { Echoes } from './echoes.ts';
import type { Terms } from './page/agreeing.ts';
import type { TabDebuggers } from './tabDebuggers.ts';

type Args = HostBrowserActionRequestV1['args'];
export type ExecutorHost = InAppBrowserHost['executor'];

export interface BrowserRun {
  readonly runId: string;
  readonly groupId: string | null;
  /** Names its group of tabs. */
  readonly conversationId: string;
  readonly tabs: Set<string>;
  currentTabId: string | null;
  /**
   * `pending`: taken over between two calls, the next one hears it. `reported`: the Runner knows, and waits. `ended`: the
   * person ended the assistant's control.
   */
  takeover: 'none' | 'pending' | 'reported' | 'ended';
  /** What the Runner waits for: the person's own input is no take-over then. */
  waiting: null | 'takeover' | 'sensitive_field' | 'handoff';
  stopRequested: boolean;
  /** What each step was about that the person was asked for, by its call: what they allow counts for nothing else. */
  readonly asked: Map<string, { site: string; terms: Terms | null }>;
  /** Under way: calls that come meanwhile wait for its outcome. */
  handback: Promise<unknown> | null;
  steps: number;
  lastTabTitle: string;
  lastActionAt: number;
  marked: boolean;
  /** Of the calls that run now. */
  readonly inFlight: Set<AbortController>;
  cancelIdle: Cancel | null;
}

export interface SnapshotRef {
  backendNodeId: number;
  /** The element that it was read at, where it stands elsewhere by now. */
  readAt?: [number];
  name: string;
  /** What lies in it and is pressed by itself, though only a script makes it so. */
  holds?: number[];
}
export interface PageSnapshot {
  /** Another page counts its elements anew: without this a ref would name some other one there. */
  document: string | null;
  refs: ReadonlyMap<string, SnapshotRef>;
  /** The assistant has pressed or written something since: what has gone may have gone by that. */
  isWorkedOn?: true;
}

export interface BrowserRunsOptions {
  host: ExecutorHost;
  clock: Clock;
  cursor: CursorOverlay | null;
  debuggers: TabDebuggers;
  echoes: Echoes;
  timings: { idleReleaseMs: number; hoverHintMs: number };
}

const HOLDER = 'executor';
const MAX_TITLE = 200;

export type BrowserRuns = ReturnType<typeof createBrowserRuns>;

export function createBrowserRuns({ host, clock, cursor, debuggers, echoes, timings }: BrowserRunsOptions) {
  const runs = new Map<string, BrowserRun>();
  const marks = new Map<string, ControlMark>();
  const hints = new Map<string, Cancel>();
  /** Each tab's latest: the only way by which the model names an element. */
  const snapshots = new Map<string, PageSnapshot>();

  const ofTab = (tabId: string) => [...runs.values()].find(run => run.tabs.has(tabId)) ?? null;
  const watching = (run: BrowserRun) => run.marked && run.takeover === 'none' && run.waiting === null;
  /** The run whose work the person's hand in the tab would end. Who is asked about a step may look around first. */
  function watchedIn(tabId: string) {
    const run = ofTab(tabId);
    return run && watching(run) && marks.get(tabId)?.state !== 'confirm' ? run : null;
  }

  /** `isPushed` shows the mark without it again. */
  function clearHint(tabId: string, isPushed: boolean) {
    const cancel = hints.get(tabId);
    if (!cancel) return;
    cancel();
    hints.delete(tabId);
    const held = marks.get(tabId);
    if (isPushed && held) host.setTabControl(tabId, held);
  }

  function mark(run: BrowserRun, tabId: string, label: string | null, state: InAppBrowserControlState = 'operating') {
    run.marked = true;
    clearHint(tabId, false);
    const next = { conversationId: run.conversationId, runId: run.runId, label, state };
    marks.set(tabId, next);
    host.setTabControl(tabId, next);
    cursor?.shield(tabId, state === 'operating' && watching(run));
  }

  function detachTab(tabId: string) {
    snapshots.delete(tabId);
    debuggers.drop(tabId, HOLDER);
  }

  function release(run: BrowserRun, tabIds: Iterable<string>) {
    const released = new Set(tabIds);
    for (const tabId of released) {
      clearHint(tabId, false);
      marks.delete(tabId);
      cursor?.shield(tabId, false);
      host.setTabControl(tabId, null);
      detachTab(tabId);
      echoes.forget(tabId);
      cursor?.clear(tabId);
    }
    if (run.tabs.isSubsetOf(released)) run.marked = false;
  }

  function adopt(run: BrowserRun, tabId: string) {
    for (const other of runs.values()) {
      if (other === run || !other.tabs.delete(tabId)) continue;
      if (other.currentTabId === tabId) other.currentTabId = null;
    }
    run.tabs.add(tabId);
    run.currentTabId = tabId;
    const isOurs = host.groupTabs(run.conversationId).some(tab => tab.tabId === tabId);
    if (!isOurs) host.adoptTab(tabId, { conversationId: run.conversationId });
    return tabId;
  }

  function clearIdle(run: BrowserRun) {
    run.cancelIdle?.();
    run.cancelIdle = null;
  }
  function scheduleIdle(run: BrowserRun) {
    clearIdle(run);
    run.cancelIdle = clock.after(timings.idleReleaseMs, () => {
      if (run.takeover !== 'none' || run.waiting !== null || run.inFlight.size > 0) return;
      const asking = askingTabs(run);
      release(run, run.tabs.difference(asking));
      // People may take their time: what they are asked about is still to be there, and to be found, once they say yes.
      for (const tabId of asking) debuggers.drop(tabId, HOLDER);
    });
  }
  const askingTabs = ({ tabs }: BrowserRun) => new Set([...tabs].filter(id => marks.get(id)?.state === 'confirm'));

  const tabRef = (run: BrowserRun, tabId: string | null) => (tabId === null ? null : { tabId, groupId: run.groupId });

  return {
    all: () => [...runs.values()],
    forgetAll: () => runs.clear(),
    of({ runId, groupId }: Pick<Args, 'runId' | 'groupId'>): BrowserRun {
      let run = runs.get(runId);
      if (!run) {
        run = {
          runId,
          groupId,
          conversationId: groupId ?? runId,
          tabs: new Set(),
          currentTabId: null,
          takeover: 'none',
          waiting: null,
          stopRequested: false,
          asked: new Map(),
          handback: null,
          steps: 0,
          lastTabTitle: '',
          lastActionAt: clock.now(),
          marked: false,
          inFlight: new Set(),
          cancelIdle: null,
        };
        runs.set(runId, run);
      }
      return run;
    },
    find: (runId: string) => runs.get(runId) ?? null,
    ofTab,
    watchedIn,
    mark,
    markOf: (tabId: string) => marks.get(tabId) ?? null,
    clearHint,
    /** The pointer moves over the page: the mark says how to take over. */
    hover(tabId: string) {
      const held = marks.get(tabId);
      if (!held || (held.state ?? 'operating') !== 'operating') return;
      if (hints.has(tabId)) hints.get(tabId)!();
      else host.setTabControl(tabId, { ...held, hint: 'takeover' });
      hints.set(
        tabId,
        clock.after(timings.hoverHintMs, () => clearHint(tabId, true)),
      );
    },
    snapshots,
    detachTab,
    release,
    adopt,
    clearIdle,
    scheduleIdle,
    /** The person has said no: nothing in its pages waits for them any more. */
    declined(run: BrowserRun) {
      const asking = askingTabs(run);
      for (const tabId of asking) mark(run, tabId, null);
      if (asking.size > 0) scheduleIdle(run);
    },
    tabRef,

    actingTab({ run, args }: Call, isRequired: boolean): string | null {
      const { tabId } = args;
      const group = host.groupTabs(run.conversationId);
      if (tabId !== undefined) {
        if (!run.tabs.has(tabId) && !group.some(tab => tab.tabId === tabId))
          throw new CallRefused('tab_not_controlled');
        return adopt(run, tabId);
      }
      if (run.currentTabId !== null && host.executorTab(run.currentTabId)) return run.currentTabId;
      run.currentTabId = null;
      const latest = group.at(-1);
      if (latest) return adopt(run, latest.tabId);
      if (isRequired) throw new Failure('no_tab', 'No page is open yet: open one with browser.navigate.');
      return null;
    },

    done({ run }: Pick<Call, 'run'>, tabId: string, extra: object = {}): ActionResult {
      const tab = host.executorTab(tabId)?.state;
      const title = tab ? cut(tab.title, MAX_TITLE) : null;
      if (title) run.lastTabTitle = title;
      return {
        outcome: 'done',
        tabRef: tabRef(run, tabId),
        url: tab?.url.slice(0, IN_APP_BROWSER_V1_LIMITS.urlBytes) || null,
        title,
        ...extra,
      } as ActionResult;
    },
  };
}
