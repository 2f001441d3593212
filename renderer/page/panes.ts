/** The tabs of the pane beside each chat and place. */
import type { Clock } from '../../shared/clock.ts';
import { sameJson } from '../../shared/json.ts';
import { optional, readable, record } from '../../shared/reading/read.ts';
import { any, bool, count, is, text } from '../../shared/reading/values.ts';
import type { KeptValues } from '../state/kept.ts';
import { createKeptByConversation } from '../state/keptByConversation.ts';

export interface Tab {
  /** Stays with it, whatever its ref becomes. */
  id: string;
  kind: string;
  ref: unknown;
  /** It came by itself, and nobody has looked at it yet. */
  isNew?: true;
}

export interface Pane {
  tabs: readonly Tab[];
  /** Which of them is in sight. */
  shown: number;
  isOpen: boolean;
  /** Of the widest view since it was opened: going from tab to tab moves nothing. */
  wish: number;
}

export const NO_PANE: Pane = { tabs: [], shown: 0, isOpen: false, wish: 0 };

const readPane = record({
  tabs: readable(record({ id: text(64), kind: text(64), ref: any, isNew: optional(is(true)) })),
  shown: count,
  isOpen: bool,
  wish: count,
});

export interface PanesOptions {
  kept: Pick<KeptValues, 'read' | 'write'>;
  clock: Clock;
  /** How much room a view wants. */
  wishOf(kind: string): number;
  makeId?: () => string;
}

export function createPanes({ kept, clock, wishOf, makeId = () => crypto.randomUUID() }: PanesOptions) {
  const store = createKeptByConversation<Pane>({ name: 'pane', read: readPane, kept, clock });
  /** Runs that have opened something by themselves: each may do so once. */
  const opened = new Set<string>();

  const of = (home: string): Pane => store.of(home) ?? NO_PANE;
  const set = (home: string, pane: Pane) =>
    store.set(home, pane.tabs.length > 0 || pane.isOpen ? { ...pane, shown: shownIn(pane) } : undefined);
  const placeOf = ({ tabs }: Pane, kind: string, ref: unknown) =>
    tabs.findIndex(tab => tab.kind === kind && sameJson(tab.ref, ref));

  function show(home: string, at: number) {
    const pane = of(home);
    const tab = pane.tabs[at];
    if (!tab) return;
    const { isNew, ...seen } = tab;
    const tabs = isNew ? pane.tabs.with(at, seen) : pane.tabs;
    set(home, { tabs, shown: at, isOpen: true, wish: Math.max(pane.isOpen ? pane.wish : 0, wishOf(tab.kind)) });
  }

  function add(home: string, kind: string, ref: unknown, isNew: boolean): number {
    const pane = of(home);
    const at = placeOf(pane, kind, ref);
    if (at >= 0) return at;
    const next = pane.tabs.length > 0 ? pane.shown + 1 : 0;
    const tab: Tab = { id: makeId(), kind, ref, ...(isNew && { isNew }) };
    set(home, { ...pane, tabs: pane.tabs.toSpliced(isNew ? pane.tabs.length : next, 0, tab) });
    return isNew ? pane.tabs.length : next;
  }

  /** The last one takes the pane along. */
  function close(home: string, at: number) {
    const pane = of(home);
    const tabs = pane.tabs.toSpliced(at, 1);
    const shown = at < pane.shown ? pane.shown - 1 : pane.shown;
    set(home, { ...pane, tabs, shown, isOpen: pane.isOpen && tabs.length > 0 });
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    enter: store.enter,
    flush: store.flush,
    of,
    show,

    /** For what the person asked for: it is in sight at once. */
    open: (home: string, kind: string, ref: unknown = null) => show(home, add(home, kind, ref, false)),

    /** For what VeskBrell opens: in sight only where that disturbs nobody, else a tab with a dot. */
    bring(home: string, kind: string, ref: unknown, { runId, isInSight }: { runId: string; isInSight: boolean }) {
      const at = add(home, kind, ref, true);
      if (!isInSight || of(home).isOpen || opened.has(runId)) return;
      opened.add(runId);
      show(home, at);
    },

    /** Its ref has changed, such as the address that a tab shows: the tab stays where it is. */
    change(home: string, kind: string, from: unknown, to: unknown) {
      const pane = of(home);
      const at = placeOf(pane, kind, from);
      if (at >= 0) set(home, { ...pane, tabs: pane.tabs.with(at, { ...pane.tabs[at]!, ref: to }) });
    },

    /** What a view showed goes on as another one, wherever its tab stands. */
    become(from: Pick<Tab, 'kind' | 'ref'>, to: Pick<Tab, 'kind' | 'ref'>) {
      for (const [home, pane] of store.get()) {
        const at = placeOf(pane, from.kind, from.ref);
        if (at < 0) continue;
        if (placeOf(pane, to.kind, to.ref) >= 0) close(home, at);
        else set(home, { ...pane, tabs: pane.tabs.with(at, { ...pane.tabs[at]!, ...to }) });
      }
    },

    close,

    /** Closes it wherever it stands. */
    drop(kind: string, ref: unknown) {
      for (const [home, pane] of store.get()) {
        const at = placeOf(pane, kind, ref);
        if (at >= 0) close(home, at);
      }
    },

    toggle(home: string) {
      const pane = of(home);
      if (!pane.isOpen && pane.tabs.length > 0) show(home, pane.shown);
      else set(home, { ...pane, isOpen: !pane.isOpen, wish: 0 });
    },

    /** The new chat has got its conversation. */
    move(from: string, to: string) {
      const pane = store.of(from);
      if (pane) store.set(to, pane);
      store.set(from, undefined);
    },
  };
}

const shownIn = ({ tabs, shown }: Pane) => Math.max(0, Math.min(shown, tabs.length - 1));
