/** The pane of this window: what lies beside the chat or place that is open. */
import { systemClock } from '../../shared/clock.ts';
import { openerNow } from '../design/openerNow.ts';
import { createStore, useStore } from '../state/createStore.ts';
import { keptValues } from '../state/kept.ts';
import { NEW_CHAT } from '../state/keptByConversation.ts';
import type { Route } from '../state/route.ts';
import { route, session } from '../state/stores.ts';
import { useOffers, viewOf } from './offered.ts';
import { createPanes, NO_PANE, type Pane } from './panes.ts';

export const panes = createPanes({ kept: keptValues, clock: systemClock, wishOf: kind => viewOf(kind)?.wish ?? 440 });

/** Names what the tabs belong to: a chat by its id, other pages by their own. */
export function homeOf(route: Route): string {
  if (route.page === 'chat') return route.conversationId ?? NEW_CHAT;
  if (route.page === 'settings') return `settings:${route.tab}`;
  return `place:${route.id}${route.at === null ? '' : `:${route.at}`}`;
}
/** Null where there is no conversation. */
export const chatOf = (home: string): string | null => (/^(?:place|settings):|^$/.test(home) ? null : home);
/** Where a view is asked for. */
export const openHome = () => homeOf(route.get().route);

/** In a narrow window pane and page take turns. */
export const front = createStore({ isPage: false });

/** Where the focus goes back to when the view is closed. */
const openers = new WeakMap<object, Element>();

/**
 * Shows a view that the person asked for, beside what is open. `ref` is plain data, as its feature reads it. After a request
 * hand in the `openHome()` from before it: who has gone elsewhere meanwhile finds the view where they asked for it.
 */
export function openView(kind: string, ref: unknown = null, home = openHome()) {
  panes.open(home, kind, ref);
  if (home !== openHome()) return;
  front.set({ isPage: false });
  const { tabs, shown } = panes.of(home);
  const opener = openerNow();
  if (opener) openers.set(tabs[shown]!, opener);
}

/** What was chosen under “+”, or in the empty pane. */
export async function openAnother(kind: string, projectId?: string) {
  const home = openHome();
  const ref = await viewOf(kind)?.add?.ref(chatOf(home), projectId);
  if (ref !== null && ref !== undefined) openView(kind, ref, home);
}

/** What was opened with this goes on with something else, wherever its tab stands. */
export function changeView(from: unknown, to: unknown) {
  for (const [home, { tabs }] of panes.get())
    for (const { kind, ref } of tabs) if (ref === from) panes.change(home, kind, from, to);
}

/** Brings a view that VeskBrell opens by itself: in sight only where that disturbs nobody, else as a tab with a dot. */
export function bringView(kind: string, ref: unknown, { chat, runId }: { chat: string; runId: string }) {
  panes.bring(chat, kind, ref, { runId, isInSight: openHome() === chat });
}

/** What was opened before its feature was there had no say in its width. */
export function fitPanes() {
  for (const [home, { isOpen, shown }] of panes.get()) if (isOpen) panes.show(home, shown);
}

export function closeView(at: number) {
  const home = openHome();
  const tab = panes.of(home).tabs[at];
  if (!tab) return;
  viewOf(tab.kind)?.close?.(tab.ref);
  panes.close(home, at);
  leavePane(openers.get(tab));
}

export function togglePane() {
  const home = openHome();
  panes.toggle(home);
  front.set({ isPage: false });
  if (!panes.of(home).isOpen) leavePane();
}

/** What the view showed is gone, wherever its tab stands. Who was in it goes on as if they had closed it. */
export function dropView(kind: string, ref: unknown) {
  const { tabs, shown, isOpen } = panes.of(openHome());
  const seen = isOpen ? tabs[shown] : undefined;
  panes.drop(kind, ref);
  if (seen && !panes.of(openHome()).tabs.some(({ id }) => id === seen.id)) leavePane(openers.get(seen));
}

/** Back to where the view was opened, else to where the person writes. Only for who was in the pane. */
export function leavePane(opener?: Element | null) {
  const { activeElement } = document;
  if (activeElement && activeElement !== document.body && !activeElement.closest('.Pane')) return;
  // After the next picture, when what closes is gone.
  requestAnimationFrame(() => {
    const back = opener?.isConnected ? opener : document.querySelector('.Frame-page textarea');
    if (back instanceof HTMLElement) back.focus({ preventScroll: true });
  });
}

export const usePane = (): Pane => {
  const home = useStore(route, held => homeOf(held.route));
  return useStore(panes, all => all.get(home) ?? NO_PANE);
};

/** Whether “+” has something to open: beside a chat only. */
export const useCanAdd = (): boolean => {
  const isChat = useStore(route, held => held.route.page === 'chat');
  const { views } = useOffers();
  return isChat && views.some(({ add }) => add);
};

session.onSignedIn(panes.enter);
for (const event of ['visibilitychange', 'pagehide']) addEventListener(event, panes.flush);
