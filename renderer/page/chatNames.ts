/** Of chats that stand in no list, since they belong to something else that has the name. */
import { createStore } from '../state/createStore.ts';

export const chatNames = createStore<{ names: ReadonlyMap<string, string> }>({ names: new Map() });
