import { type RefObject, useEffect, useRef, useState } from 'react';
import { Button } from '../design/Button.tsx';
import { Skeleton } from '../design/Skeleton.tsx';
import { Nothing } from '../page/Answered.tsx';
import { chatNames } from '../page/chatNames.ts';
import { firstWords } from '../page/firstWords.ts';
import { startNewChat } from '../page/newChat.ts';
import { PageHeader } from '../page/PageHeader.tsx';
import { useSidebar } from '../page/sidebarPlace.ts';
import { TitleField } from '../page/TitleField.tsx';
import { useConversation } from '../page/useConversation.ts';
import { useTitleOf } from '../page/useTitleOf.ts';
import { useStore } from '../state/createStore.ts';
import { laterModule, useLaterModule } from '../state/later.ts';
import { conversations } from '../state/stores.ts';
import { commonWords } from '../words/common.ts';
import { frameWords } from '../words/frame.ts';
import { useWords } from '../words/useWords.ts';
import './ChatPage.css';
import { NEW_CHAT } from '../state/keptByConversation.ts';
import { ChatMenu } from './ChatMenu.tsx';
import { ChatProblem } from './ChatProblem.tsx';
import { renameChat } from './chatDeeds.ts';
import { useAttachedThings } from './composer/Attachments.tsx';
import { Composer } from './composer/Composer.tsx';
import { useFileDrop } from './composer/useFileDrop.ts';
import { EmptyChat } from './EmptyChat.tsx';
import { SpokenState } from './SpokenState.tsx';
import { chats, outbox } from './state/stores.ts';
import { useSpeech } from './state/useSpeech.ts';

/** Known at once where it was loaded before: what was just sent must not give way to what stands for messages. */
const transcript = laterModule(() => import('./Transcript.tsx'));

export default function ChatPage({ conversationId }: { conversationId: string | null }) {
  const t = useWords(frameWords);
  const titleOf = useTitleOf();
  const conversation = useConversation(conversationId);
  const name = useStore(chatNames, ({ names }) => names.get(conversationId ?? ''));
  const words = useStore(firstWords, held => held.get(conversationId ?? NEW_CHAT));
  const title = name ?? (conversation ? titleOf(conversation) : conversationId ? (words ?? t.untitled) : t.newChat);
  const [isRenaming, setRenaming] = useState(false);
  const { isOpen: hasList } = useSidebar();
  useRenameKey(conversation !== null, () => setRenaming(true));
  function renamed(wished: string | null) {
    setRenaming(false);
    if (wished && conversation) void renameChat(conversation, title, wished);
  }
  const field = useRef<HTMLTextAreaElement>(null);
  const page = useRef<HTMLDivElement>(null);
  const isGone = useIsGone(conversationId);
  const hasDraft = useHasDraft(conversationId ?? NEW_CHAT);
  useEscape(conversationId ?? NEW_CHAT, page);
  // There before the first message is.
  useEffect(() => void transcript.load(), []);
  useEffect(() => (conversationId === null ? undefined : chats.open(conversationId)), [conversationId]);

  return (
    <>
      <PageHeader title={title} {...(isRenaming && { field: <TitleField title={title} onDone={renamed} /> })}>
        {conversationId !== null && !isGone && (
          <ChatMenu chat={conversationId} conversation={conversation} onRename={() => setRenaming(true)} />
        )}
      </PageHeader>
      {!hasList && <ChatProblem />}
      <div className="ChatPage" ref={page} {...useFileDrop(conversationId ?? NEW_CHAT)}>
        <Messages key={conversationId} conversationId={conversationId} field={field} />
        {/* Nothing can be sent there any more, but what was written can still be taken elsewhere. */}
        {(!isGone || hasDraft) && (
          <Composer conversationId={conversationId} field={field} {...(isGone && { onSend: startNewChat })} />
        )}
      </div>
      <SpokenState key={conversationId} chatId={conversationId ?? NEW_CHAT} />
    </>
  );
}

/** F2 renames the open chat, unless it is meant for a row of the list. */
function useRenameKey(canRename: boolean, rename: () => void) {
  const latest = useRef(rename);
  latest.current = rename;
  useEffect(() => {
    if (!canRename) return;
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'F2' || event.defaultPrevented || event.repeat) return;
      event.preventDefault();
      latest.current();
    };
    document.addEventListener('keydown', onKeyDown);
    return () => document.removeEventListener('keydown', onKeyDown);
  }, [canRename]);
}

/** Core neither loads it nor knows of it. */
const useIsGone = (id: string | null) => {
  const hasFailed = useStore(chats, all => Boolean(all.get(id ?? NEW_CHAT)?.failure));
  const isUnknown = useStore(conversations, ({ unlisted }) => unlisted.get(id ?? NEW_CHAT) === null);
  return hasFailed && isUnknown;
};

const useHasDraft = (chatId: string) => {
  const hasText = useStore(outbox, () => outbox.textOf(chatId) !== '');
  return useAttachedThings(chatId).count > 0 || hasText;
};

/** Escape stops the answer, unless it is meant for something that is open over the page. */
function useEscape(chatId: string, page: RefObject<HTMLDivElement | null>) {
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing) return;
      // Opened with the mouse it has no focus.
      if (document.querySelector('.PopUp:not([data-closed])')) return;
      const isHere = event.target === document.body || page.current?.contains(event.target as Node);
      if (isHere && outbox.stateOf(chatId) !== 'ready' && !outbox.isStopping(chatId)) outbox.stop(chatId);
    };
    document.addEventListener('keydown', onKeyDown);
    return () => document.removeEventListener('keydown', onKeyDown);
  }, [chatId, page]);
}

type MessagesProps = Parameters<typeof EmptyChat>[0];

function Messages({ conversationId, field }: MessagesProps) {
  const { t } = useSpeech();
  const common = useWords(commonWords);
  const frame = useWords(frameWords);
  const chatId = conversationId ?? NEW_CHAT;
  const hasMessages = useStore(chats, all => (all.get(chatId)?.messages.length ?? 0) > 0);
  const isLoaded = useStore(chats, all => all.get(chatId)?.isLoaded ?? false);
  const isLoading = useStore(chats, all => all.get(chatId)?.isLoading ?? false);
  const failure = useStore(chats, all => all.get(chatId)?.failure ?? null);
  const isUnknown = useStore(conversations, ({ list }) => list !== null && !list.some(({ id }) => id === chatId));
  const isGone = useIsGone(conversationId);
  const shown = useLaterModule(transcript, hasMessages);
  useEffect(() => {
    if (conversationId !== null && (isUnknown || failure)) void conversations.lookUp(conversationId);
  }, [conversationId, isUnknown, failure]);
  const isDeleted = useStore(conversations, ({ unlisted }) => unlisted.get(chatId) === null);
  useEffect(() => {
    // Deleted elsewhere while it was open here.
    if (conversationId !== null && isDeleted && !failure) void chats.load(conversationId);
  }, [conversationId, isDeleted, failure]);
  if (isGone) {
    return (
      <Nothing title={t.gone} action={<Button onClick={startNewChat}>{frame.newChat}</Button>}>
        {t.goneAbout}
      </Nothing>
    );
  }
  if (hasMessages) return shown ? <shown.Transcript chatId={chatId} /> : <Coming />;
  if (conversationId === null || isLoaded) return <EmptyChat conversationId={conversationId} field={field} />;
  if (failure) {
    const retry = (
      <Button busy={isLoading} onClick={() => void chats.load(conversationId)}>
        {common.retry}
      </Button>
    );
    return (
      <Nothing title={t.notLoaded} action={retry}>
        {t.notLoadedAbout}
      </Nothing>
    );
  }
  return <Coming />;
}

const Coming = () => (
  <div className="ChatPage-coming">
    <Skeleton lines={4} />
    <Skeleton lines={6} />
  </div>
);
