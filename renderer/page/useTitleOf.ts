import { type Conversation, isUntitled } from '../state/conversations.ts';
import { useStore } from '../state/createStore.ts';
import { frameWords } from '../words/frame.ts';
import { useWords } from '../words/useWords.ts';
import { asName, firstWords } from './firstWords.ts';

export function useTitleOf() {
  const t = useWords(frameWords);
  const words = useStore(firstWords, held => held);
  return (conversation: Conversation) => {
    if (!isUntitled(conversation)) return conversation.label;
    const { id, messageCount, lastMessage = '' } = conversation;
    // Of a chat that was begun elsewhere the list knows the newest message, which may be the only one.
    return words.get(id) ?? ((messageCount <= 1 && asName(lastMessage)) || t.untitled);
  };
}
