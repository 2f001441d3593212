import type { Conversation } from '../state/conversations.ts';
import { useStore } from '../state/createStore.ts';
import { conversations } from '../state/stores.ts';

/** Also of a chat that is not in the list, once the service was asked for it. */
export const useConversation = (id: string | null): Conversation | null =>
  useStore(conversations, ({ list, unlisted }) => list?.find(one => one.id === id) ?? unlisted.get(id ?? '') ?? null);
