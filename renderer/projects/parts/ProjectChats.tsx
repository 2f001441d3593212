import { useState } from 'react';
import { Button } from '../../design/Button.tsx';
import { ChatIcon } from '../../design/icons.tsx';
import { Row, Rows } from '../../design/Rows.tsx';
import { Nothing, Refused } from '../../page/Answered.tsx';
import { useLookingOn } from '../../page/useLookingOn.ts';
import { useTitleOf } from '../../page/useTitleOf.ts';
import { useStore } from '../../state/createStore.ts';
import { conversations, route } from '../../state/stores.ts';
import { frameWords } from '../../words/frame.ts';
import { useWords } from '../../words/useWords.ts';
import { projectsWords } from './projectsWords.ts';

const SHOWN_CHATS = 20;

/** The chats that belong to a project. */
export function ProjectChats({ projectId }: { projectId: string | null }) {
  const t = useWords(projectsWords);
  const frame = useWords(frameWords);
  const titleOf = useTitleOf();
  const list = useStore(conversations, held => held.list) ?? [];
  const [isWhole, setWhole] = useState(false);
  const own = projectId === null ? [] : list.filter(one => one.projectId === projectId);
  const hasOlder = useStore(conversations, held => held.hasOlder) && projectId !== null;
  // Only the newest of all chats are listed at first.
  const looking = useLookingOn({
    count: () => conversations.get().list?.filter(one => one.projectId === projectId).length,
    next: conversations.loadOlder,
    hasMore: () => conversations.get().hasOlder,
  });
  return (
    <section className="ProjectsPage">
      <h2>{t.chats}</h2>
      {own.length === 0 ? (
        <Nothing>{hasOlder ? t.noNewChats : t.noChats}</Nothing>
      ) : (
        <Rows>
          {own.slice(0, isWhole ? own.length : SHOWN_CHATS).map(chat => (
            <Row key={chat.id} icon={ChatIcon} title={titleOf(chat)} isThin onPress={() => route.openChat(chat.id)} />
          ))}
        </Rows>
      )}
      {!isWhole && own.length > SHOWN_CHATS && <Button onClick={() => setWhole(true)}>{t.showAll}</Button>}
      {hasOlder && (isWhole || own.length <= SHOWN_CHATS) && (
        <Button
          size="small"
          kind="quiet"
          busy={looking.isBusy}
          onClick={() => void looking.run().then(() => setWhole(true))}
        >
          {frame.showOlder}
        </Button>
      )}
      <Refused refusal={looking.refusal}>{frame.olderNotLoaded}</Refused>
    </section>
  );
}
