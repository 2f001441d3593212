/** The ways through the window by keyboard: from the menu, and from region to region. */

import { latinKey } from '../../shared/latinKey.ts';
import type { MenuCommand } from '../../window-contract/eventPayloads.ts';
import { asks } from '../page/asks.ts';
import { asksForSecret, fieldInReach, focus } from '../page/chatField.ts';
import { startNewChat } from '../page/newChat.ts';
import { togglePane } from '../page/openView.ts';
import { leaveSidebar, toggleSidebar } from '../page/sidebarPlace.ts';
import type { Ask } from '../page/slots.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { route } from '../state/stores.ts';
import { canFocus, focusableIn, keepFocus, questionAround } from './keepFocus.ts';

/** Pages load, and what is meant may only be coming. */
const WAITS_MS = 5_000;
let stopWaiting = () => {};

/** Does it as soon as there is something to do it with. Whoever does something else by then is not carried away from that. */
function soon<Found>(look: () => Found | null | undefined, work: (found: Found) => void) {
  stopWaiting();
  const end = performance.now() + WAITS_MS;
  const input = new AbortController();
  let frame = 0;
  stopWaiting = () => {
    input.abort();
    cancelAnimationFrame(frame);
  };
  for (const type of ['pointerdown', 'keydown']) {
    addEventListener(type, stopWaiting, { capture: true, signal: input.signal });
  }
  const tryIt = () => {
    const found = look() ?? null;
    if (found === null && performance.now() < end) {
      frame = requestAnimationFrame(tryIt);
      return;
    }
    stopWaiting();
    if (found !== null) work(found);
  };
  tryIt();
}
/** A menu belongs to where the person was: it would lie over what they go to. */
const leaveMenu = () =>
  document.activeElement
    ?.closest('[role="menu"], [role="listbox"]')
    ?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true }));
const focusSoon = (look: () => HTMLElement | null | undefined) => soon(look, found => found.focus());

function search() {
  if (route.get().route.page === 'settings') route.backToChat();
  if (!document.querySelector('.Sidebar')) toggleSidebar();
  soon(
    () => document.querySelector<HTMLInputElement>('.Sidebar [type="search"]'),
    // What was searched before makes way for the next words.
    field => field.select(),
  );
}

/** Only to it: the question takes the focus, none of its buttons. After a start, questions come later than the page. */
const goToWhatWaits = () => soon(nextWaiting, goTo);

function nextWaiting(): Ask | undefined {
  const { route: now } = route.get();
  const open = now.page === 'chat' ? now.conversationId : null;
  const { list } = asks.get();
  return list.find(({ chat }) => chat !== null && chat === open) ?? list.find(({ chat }) => chat !== null) ?? list[0];
}

function goTo({ chat, isInAnswer, choices }: Ask) {
  if (chat === null) route.openPlace('tasks');
  else route.openChat(chat);
  if (isInAnswer && choices.length === 0) {
    return focusSoon(() => document.querySelector<HTMLElement>('.Composer textarea'));
  }
  // Those of the page before may still stand there.
  const isMeant = ({ dataset }: HTMLElement) =>
    asks.get().list.some(one => one.chat === chat && one.id === dataset['question']);
  focusSoon(() => [...document.querySelectorAll<HTMLElement>('[data-question]')].find(isMeant));
}

const COMMANDS = {
  newChat: startNewChat,
  openSettings: () => route.openSettings(),
  toggleSidebar,
  togglePane,
  search,
  goToWhatWaits,
  leaveView: () => goOn(1, VIEW),
  leaveViewBack: () => goOn(-1, VIEW),
  writeOn: () => focus(fieldInReach()),
};
/** These lead on from where the person is, which may be the sidebar. */
const STAYS = new Set<MenuCommand>(['toggleSidebar', 'search', 'leaveView', 'leaveViewBack', 'writeOn']);

/** The last one holds a page of its own, which only the main process can give the keys to. */
const REGIONS = ['.Sidebar', '.PageHeader, .Transcript, .EmptyChat, .PlacePage', '.Composer', '.Pane', '.ViewPlace'];
const VIEW = REGIONS.length - 1;

/** Each region is entered where it was left, else at what is chosen there, else at its beginning. */
const left = new WeakMap<Element, HTMLElement>();

async function goOn(step: 1 | -1, from?: number) {
  const regions = REGIONS.map(selector => [...document.querySelectorAll(selector)]);
  const { activeElement: active } = document;
  const at = from ?? regions.findIndex(places => places.some(place => place.contains(active)));
  const here = regions[at]?.find(place => place.contains(active));
  if (here && active instanceof HTMLElement) left.set(here, active);
  for (let tries = 1; tries <= regions.length; tries++) {
    const next = (at + step * tries + 2 * regions.length) % regions.length;
    const places = regions[next]!;
    if (next === VIEW && places.length > 0) {
      const entered = await ask(api.view.enter(false, ''));
      if (!isRefusal(entered) && entered.success) return;
    }
    const within = places.flatMap(focusableIn);
    const before = places.map(place => left.get(place)).find(one => one?.isConnected && canFocus(one));
    const field = within.find(one => one === fieldInReach());
    const target =
      (asksForSecret() ? field : null) ??
      before ??
      field ??
      within.find(one => one.matches('textarea, [aria-current], [aria-selected="true"], .Transcript-scroller')) ??
      // The pane with nothing in it begins below its bar.
      within.find(one => !one.closest('.PaneBar')) ??
      within[0];
    if (target) return (before ? target : (questionAround(target) ?? target)).focus();
  }
}

export function startWays(): () => void {
  const onKeyDown = (event: KeyboardEvent) => {
    const { ctrlKey, metaKey, shiftKey, altKey } = event;
    if (latinKey(event) === 'f' && (ctrlKey || metaKey) && !shiftKey && !altKey && !event.defaultPrevented) {
      // Everywhere else it finds something. The menu names the other keys for the same.
      event.preventDefault();
      search();
    }
    if (event.key !== 'F6' || event.defaultPrevented || document.querySelector('[role="dialog"]')) return;
    event.preventDefault();
    leaveMenu();
    void goOn(event.shiftKey ? -1 : 1);
  };
  document.addEventListener('keydown', onKeyDown);
  const stops = [
    api.on('app:menuCommand', ({ command }) => {
      leaveMenu();
      COMMANDS[command]?.();
      if (!STAYS.has(command)) leaveSidebar();
    }),
    api.on('app:openSupport', () => route.openSettings('support')),
    () => document.removeEventListener('keydown', onKeyDown),
    () => stopWaiting(),
    keepFocus(),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
