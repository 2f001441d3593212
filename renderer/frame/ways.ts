/** The ways through the window by keyboard: from the menu, and from region to region. */

import { asks } from '../page/asks.ts';
import { startNewChat } from '../page/newChat.ts';
import { togglePane } from '../page/openView.ts';
import { leaveSidebar, toggleSidebar } from '../page/sidebarPlace.ts';
import { api } from '../state/bridge.ts';
import { route } from '../state/stores.ts';
import { canFocus, focusableIn, keepFocus } from './keepFocus.ts';

/** Once it is drawn: what is to be focused may only be coming. */
function focusSoon(selector: string, triesLeft = 20) {
  const found = document.querySelector<HTMLElement>(selector);
  if (found) found.focus();
  else if (triesLeft > 0) requestAnimationFrame(() => focusSoon(selector, triesLeft - 1));
}

function search() {
  if (route.get().route.page === 'settings') route.backToChat();
  if (!document.querySelector('.Sidebar')) toggleSidebar();
  focusSoon('.Sidebar [type="search"]');
}

/** Only to it: the card takes the focus, none of its buttons. */
function goToWhatWaits() {
  const { route: now } = route.get();
  const open = now.page === 'chat' ? now.conversationId : null;
  const { list } = asks.get();
  const next = list.find(({ chat }) => chat !== null && chat === open) ?? list.find(({ chat }) => chat !== null);
  if (!next) {
    if (list.length > 0) route.openPlace('tasks');
    return;
  }
  route.openChat(next.chat);
  focusSoon(next.isInAnswer && next.choices.length === 0 ? '.Composer textarea' : '.Ask');
}

const COMMANDS = {
  newChat: startNewChat,
  openSettings: () => route.openSettings(),
  toggleSidebar,
  togglePane,
  search,
  goToWhatWaits,
};

const REGIONS = ['.Sidebar', '.PageHeader, .Transcript, .EmptyChat, .PlacePage', '.Composer', '.Pane'];

/** Each region is entered where it was left, else at what is chosen there, else at its beginning. */
const left = new WeakMap<Element, HTMLElement>();

function goOn(step: 1 | -1) {
  const regions = REGIONS.map(selector => [...document.querySelectorAll(selector)]);
  const { activeElement: active } = document;
  const at = regions.findIndex(places => places.some(place => place.contains(active)));
  const here = regions[at]?.find(place => place.contains(active));
  if (here && active instanceof HTMLElement) left.set(here, active);
  for (let tries = 1; tries <= regions.length; tries++) {
    const places = regions[(at + step * tries + 2 * regions.length) % regions.length]!;
    const within = places.flatMap(focusableIn);
    const before = places.map(place => left.get(place)).find(one => one?.isConnected && canFocus(one));
    const next =
      before ?? within.find(one => one.matches('textarea, [aria-current], [aria-selected="true"]')) ?? within[0];
    if (next) return next.focus();
  }
}

export function startWays(): () => void {
  const onKeyDown = (event: KeyboardEvent) => {
    const { key, ctrlKey, metaKey, shiftKey, altKey } = event;
    if (key.toLowerCase() === 'f' && (ctrlKey || metaKey) && !shiftKey && !altKey && !event.defaultPrevented) {
      // Everywhere else it finds something. The menu names the other keys for the same.
      event.preventDefault();
      search();
    }
    if (event.key !== 'F6' || event.defaultPrevented || document.querySelector('[role="dialog"]')) return;
    event.preventDefault();
    goOn(event.shiftKey ? -1 : 1);
  };
  document.addEventListener('keydown', onKeyDown);
  const stops = [
    api.on('app:menuCommand', ({ command }) => {
      COMMANDS[command]?.();
      if (command !== 'toggleSidebar' && command !== 'search') leaveSidebar();
    }),
    api.on('app:openSupport', () => route.openSettings('support')),
    () => document.removeEventListener('keydown', onKeyDown),
    keepFocus(),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
