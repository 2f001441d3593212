import { createStore } from '../state/createStore.ts';
import { route } from '../state/stores.ts';
import { leaveSidebar } from './sidebarPlace.ts';

/** Counts how often somebody asked for a new chat: they want to write, also where one is open already. */
export const newChats = createStore({ count: 0 });

export function startNewChat() {
  route.openChat(null);
  leaveSidebar();
  newChats.set(({ count }) => ({ count: count + 1 }));
}
