import { EmptyState } from '../design/EmptyState.tsx';
import { useTitleOf } from '../frame/ConversationRow.tsx';
import { PageHeader } from '../frame/PageHeader.tsx';
import { useStore } from '../state/createStore.ts';
import { conversations } from '../state/stores.ts';
import { frameWords } from '../words/frame.ts';
import { useWords } from '../words/useWords.ts';

export default function ChatPage({ conversationId }: { conversationId: string | null }) {
  const t = useWords(frameWords);
  const titleOf = useTitleOf();
  const conversation = useStore(conversations, ({ list }) => list?.find(one => one.id === conversationId));
  const title = conversation ? titleOf(conversation) : t.newChat;
  return (
    <>
      <PageHeader title={title} />
      <EmptyState title={title} />
    </>
  );
}
