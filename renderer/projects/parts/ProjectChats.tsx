import { useState } from 'react';
import { Button } from '../../design/Button.tsx';
import { ChatIcon } from '../../design/icons.tsx';
import { Row, Rows } from '../../design/Rows.tsx';
import { Nothing } from '../../page/Answered.tsx';
import { useTitleOf } from '../../page/useTitleOf.ts';
import { useStore } from '../../state/createStore.ts';
import { conversations, route } from '../../state/stores.ts';
import { useWords } from '../../words/useWords.ts';
import { projectsWords } from './projectsWords.ts';

const SHOWN_CHATS = 20;

/** The chats that belong to a project. */
export function ProjectChats({ projectId }: { projectId: string | null }) {
  const t = useWords(projectsWords);
  const titleOf = useTitleOf();
  const list = useStore(conversations, held => held.list) ?? [];
  const [isWhole, setWhole] = useState(false);
  const own = projectId === null ? [] : list.filter(one => one.projectId === projectId);
  return (
    <section className="ProjectsPage">
      <h2>{t.chats}</h2>
      {own.length === 0 ? (
        <Nothing>{t.noChats}</Nothing>
      ) : (
        <Rows>
          {own.slice(0, isWhole ? own.length : SHOWN_CHATS).map(chat => (
            <Row key={chat.id} icon={ChatIcon} title={titleOf(chat)} isThin onPress={() => route.openChat(chat.id)} />
          ))}
        </Rows>
      )}
      {!isWhole && own.length > SHOWN_CHATS && <Button onClick={() => setWhole(true)}>{t.showAll}</Button>}
    </section>
  );
}
