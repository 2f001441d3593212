import { type Conversation, isUntitled } from '../state/conversations.ts';
import { useStore } from '../state/createStore.ts';
import { conversations } from '../state/stores.ts';
import { frameWords } from '../words/frame.ts';
import { useWords } from '../words/useWords.ts';
import { chatNames } from './chatNames.ts';
import { asName, firstWords } from './firstWords.ts';

/** Until it has a title, a chat is called by its first words, or by what the list tells of one that was begun elsewhere. */
const nameIn = (chat: Conversation, words: ReadonlyMap<string, string>): string | undefined =>
  isUntitled(chat) ? (words.get(chat.id) ?? (asName(chat.lastMessage ?? '') || undefined)) : chat.label;

export function useTitleOf() {
  const t = useWords(frameWords);
  const words = useStore(firstWords, held => held);
  return (conversation: Conversation) => nameIn(conversation, words) ?? t.untitled;
}

/** Of any chat by its id; undefined where nothing is known to call it by. */
export function useNameOf() {
  const { list, unlisted } = useStore(conversations, held => held);
  const words = useStore(firstWords, held => held);
  const names = useStore(chatNames, held => held.names);
  return (id: string | null): string | undefined => {
    if (id === null) return undefined;
    const chat = list?.find(one => one.id === id) ?? unlisted.get(id);
    return names.get(id) ?? (chat ? nameIn(chat, words) : words.get(id));
  };
}
