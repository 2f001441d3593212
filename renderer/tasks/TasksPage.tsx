import { useEffect } from 'react';
import { Button } from '../design/Button.tsx';
import { ChatIcon, InfoIcon, ShieldIcon } from '../design/icons.tsx';
import { Answered } from '../page/Answered.tsx';
import { AskChoices } from '../page/AskChoices.tsx';
import { useAction } from '../page/answers.ts';
import { asks, notices, ongoingWork, questionKey, withoutEchoes } from '../page/asks.ts';
import { InSight } from '../page/InSight.tsx';
import { openView } from '../page/openView.ts';
import { PlacePage } from '../page/PlacePage.tsx';
import { questionPlace, useQuestionText } from '../page/questionPlace.ts';
import type { Ask } from '../page/slots.ts';
import { useAskFacts } from '../page/useAskFacts.tsx';
import { useTitleOf } from '../page/useTitleOf.ts';
import { useStore } from '../state/createStore.ts';
import { conversations, route } from '../state/stores.ts';
import { useText, useWords } from '../words/useWords.ts';
import { HandedOver } from './HandedOver.tsx';
import { EndedTasks, RunningTask } from './LongTasks.tsx';
import { Routines } from './Routines.tsx';
import { lookAround, taskList } from './stores.ts';
import './TasksPage.css';
import { tasksWords } from './tasksWords.ts';

/** What waits for the person, what goes on and what is over, in all chats and beside them. */
export default function TasksPage() {
  const t = useWords(tasksWords);
  const say = useText();
  const titleOf = useTitleOf();
  const waiting = withoutEchoes(useStore(asks, held => held.list));
  const told = useStore(notices, held => held.list);
  const beside = useStore(ongoingWork, held => held.list);
  const list = useStore(conversations, held => held.list) ?? [];
  const running = useStore(conversations, held => held.running);
  const titleOfChat = (id: string | null) => {
    const chat = list.find(one => one.id === id);
    return chat && titleOf(chat);
  };
  // A chat that waits for the person does not go on.
  const tasks = useStore(taskList, held => held.tasks);
  const working = tasks.filter(({ group }) => group === 'running');
  const isShown = (id: string) =>
    waiting.some(({ chat }) => chat === id) || working.some(({ conversationId }) => conversationId === id);
  const answering = [...running].filter(id => !isShown(id));
  const { isLoaded, isThere, failure } = useStore(taskList, held => held);
  const isIdle = waiting.length + beside.length + answering.length + tasks.length === 0;
  // Nothing is said to be over before Core has told so; one that keeps no list has nothing to tell.
  const isKnown = !isThere || !isIdle || (isLoaded && !failure);
  const loading = useAction(taskList.load);
  useEffect(() => {
    void taskList.load();
    void lookAround();
  }, []);
  return (
    <PlacePage title={t.tasks}>
      <Answered
        of={{
          answer: isKnown || null,
          refusal: isThere ? failure : null,
          isAsking: loading.isBusy,
          again: () => void loading.run(),
        }}
      >
        {() => isIdle && <p className="TasksPage-none">{t.none}</p>}
      </Answered>
      {waiting.length > 0 && (
        <section>
          <h2>{t.yourTurn}</h2>
          <ul className="TasksPage-list">
            {waiting.map(ask => (
              <AskRow key={questionKey(ask)} ask={ask} chat={titleOfChat(ask.chat)} />
            ))}
          </ul>
        </section>
      )}
      {told.length > 0 && (
        <section>
          <h2>{t.news}</h2>
          <ul className="TasksPage-list">
            {told.map(one => (
              <AskRow key={questionKey(one)} ask={one} chat={titleOfChat(one.chat)} isTold />
            ))}
          </ul>
        </section>
      )}
      {answering.length + beside.length + working.length > 0 && (
        <section>
          <h2>{t.running}</h2>
          <ul className="TasksPage-list">
            {working.map(task => (
              <RunningTask key={task.taskId} task={task} title={titleOfChat(task.conversationId)} />
            ))}
            {answering.map(id => (
              <li key={id}>
                <ChatIcon />
                <div>
                  <p>{titleOfChat(id)}</p>
                  <small>{t.answering}</small>
                </div>
                <Button size="small" onClick={() => route.openChat(id)}>
                  {t.openChat}
                </Button>
              </li>
            ))}
            {beside.map(({ id, chat, words, view, stop }) => (
              <li key={id}>
                <ChatIcon />
                <div>
                  <p>{say(words)}</p>
                  <small>{titleOfChat(chat)}</small>
                </div>
                {view && (
                  <Button size="small" kind="quiet" onClick={() => openView(...view)}>
                    {t.details}
                  </Button>
                )}
                {stop && (
                  <Button size="small" kind="quiet" onClick={stop}>
                    {t.stop}
                  </Button>
                )}
                <Button size="small" onClick={() => route.openChat(chat)}>
                  {t.openChat}
                </Button>
              </li>
            ))}
          </ul>
        </section>
      )}
      <HandedOver />
      <EndedTasks titleOf={titleOfChat} />
      <Routines />
    </PlacePage>
  );
}

/** What belongs to a chat is decided there, before what it is about, unless its own words say it all. */
function AskRow({ ask, chat, isTold = false }: { ask: Ask; chat: string | undefined; isTold?: boolean }) {
  const t = useWords(tasksWords);
  const say = useQuestionText();
  const { question, about, view, isWhole = isTold, icon: Icon = isTold ? InfoIcon : ShieldIcon } = ask;
  const { facts, isShown } = useAskFacts(ask);
  const aboutIt = [chat, about && say(about)].filter(Boolean).join(' · ');
  const toChat = () => route.openChat(ask.chat);
  return (
    <li
      data-turn={isTold ? undefined : ''}
      data-whole={isWhole || undefined}
      {...questionPlace(
        ask,
        [isTold ? say(question) : `${t.yourTurn}: ${say(question)}`, aboutIt].filter(Boolean).join('\n'),
      )}
    >
      <Icon />
      <InSight>
        <p>{say(question)}</p>
        <small>{aboutIt}</small>
        {ask.chat === null && facts}
      </InSight>
      {ask.chat === null || isWhole ? (
        <AskChoices ask={ask} isShown={isShown || ask.chat !== null}>
          {view && (
            <Button size="small" kind="quiet" onClick={() => openView(...view)}>
              {t.lookAtIt}
            </Button>
          )}
          {ask.chat !== null && (
            <Button size="small" kind="quiet" onClick={toChat}>
              {t.openChat}
            </Button>
          )}
        </AskChoices>
      ) : (
        <Button size="small" onClick={toChat}>
          {t.lookAtIt}
        </Button>
      )}
    </li>
  );
}
