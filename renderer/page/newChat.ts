import { createStore } from '../state/createStore.ts';
import { route } from '../state/stores.ts';
import { leaveSidebar } from './sidebarPlace.ts';

/** Counts how often somebody asked for a new chat: they want to write, also where one is open already. */
export const newChats = createStore({ count: 0 });

export function startNewChat() {
  // Whatever is still on its way in the last one stands aside first.
  newChats.set(({ count }) => ({ count: count + 1 }));
  route.openChat(null);
  leaveSidebar();
}
