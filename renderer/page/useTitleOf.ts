import { type Conversation, isUntitled } from '../state/conversations.ts';
import { frameWords } from '../words/frame.ts';
import { useWords } from '../words/useWords.ts';

export function useTitleOf() {
  const t = useWords(frameWords);
  return (conversation: Conversation) => (isUntitled(conversation) ? t.untitled : conversation.label);
}
