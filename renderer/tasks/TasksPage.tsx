import { memo, useEffect, useState } from 'react';
import { runningIn } from '../chat/state/chatState.ts';
import { statusOf } from '../chat/state/statusWords.ts';
import { chats } from '../chat/state/stores.ts';
import { useSpeech } from '../chat/state/useSpeech.ts';
import { Button } from '../design/Button.tsx';
import { ChatIcon } from '../design/icons.tsx';
import { MenuItem } from '../design/Menu.tsx';
import { Row, Rows } from '../design/Rows.tsx';
import { Answered, NotAnswered, Nothing } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { asks, notices, ongoingWork, questionKey, withoutEchoes } from '../page/asks.ts';
import { MoreMenu } from '../page/MoreMenu.tsx';
import { startNewChat } from '../page/newChat.ts';
import { openView } from '../page/openView.ts';
import { PlacePage } from '../page/PlacePage.tsx';
import type { OngoingWork } from '../page/slots.ts';
import { useNameOf } from '../page/useTitleOf.ts';
import { isUntitled } from '../state/conversations.ts';
import { useStore } from '../state/createStore.ts';
import { conversations, route } from '../state/stores.ts';
import { frameWords } from '../words/frame.ts';
import { listed } from '../words/joined.ts';
import { useLanguage, useText, useWords } from '../words/useWords.ts';
import { AskRow, DecidedHere } from './AskRow.tsx';
import { HandedOver } from './HandedOver.tsx';
import { Since, Steps } from './HowFar.tsx';
import { EndedTasks, RunningTask } from './LongTasks.tsx';
import { Part } from './Part.tsx';
import { Routines } from './Routines.tsx';
import { lookAround, taskList } from './stores.ts';
import type { ListedTask } from './taskList.ts';
import { tasksWords } from './tasksWords.ts';

/** Of many. One that is stuck is in sight in any case. */
const SHOWN = 20;

/** What waits for the person, what goes on and what is over, in all chats and beside them. */
export default function TasksPage() {
  const t = useWords(tasksWords);
  const frame = useWords(frameWords);
  const language = useLanguage();
  const nameOf = useNameOf();
  const asked = useStore(asks, held => held.list);
  const waiting = withoutEchoes(asked);
  const told = useStore(notices, held => held.list);
  const running = useStore(conversations, held => held.running);
  const tasks = useStore(taskList, held => held.tasks);
  const working = tasks.filter(({ group }) => group === 'running');
  const [isWhole, setWhole] = useState(false);
  const inSight = working.filter(({ isStuck }, at) => isWhole || at < SHOWN || isStuck);
  // A long task may also be told of beside its chat, also one that waits for the person.
  const beside = useStore(ongoingWork, held => held.list).filter(
    ({ id }) => !tasks.some(({ taskId }) => id === `task:${taskId}`),
  );
  // A chat that waits for the person does not go on.
  const isShown = (id: string) =>
    asked.some(({ chat }) => chat === id) || working.some(({ conversationId }) => conversationId === id);
  const answering = [...running].filter(id => !isShown(id));
  const { isLoaded, isThere, failure, isAsking } = useStore(taskList, held => held);
  const isIdle = waiting.length + beside.length + answering.length + tasks.length === 0;
  // Nothing is said to be over before Core has told so; one that keeps no list has nothing to tell.
  const isKnown = !isThere || !isIdle || (isLoaded && !failure);
  const list = {
    answer: isKnown || null,
    refusal: isThere ? failure : null,
    isAsking,
    again: () => void taskList.load(),
  };
  useEffect(() => {
    void taskList.load();
    void lookAround();
  }, []);

  const titleIn = (task: ListedTask | undefined) => {
    const title = task?.conversationTitle;
    return title && !isUntitled({ label: title }) ? title : undefined;
  };
  /** Core tells with a task how its chat is called, which may be too old to be listed. */
  const nameOfChat = (chat: string | null) =>
    nameOf(chat) ?? titleIn(tasks.find(({ conversationId }) => conversationId === chat));
  /** Several chats may wait for the same answer. */
  const whereOf = (question: string) =>
    listed(
      asked.flatMap(one => (questionKey(one) === question && nameOfChat(one.chat)) || []),
      language,
    );
  const nameOfTask = (task: ListedTask): string =>
    nameOf(task.conversationId) ?? titleIn(task) ?? task.currentStep ?? t.untitled;
  return (
    <PlacePage title={t.tasks}>
      <Answered of={isKnown ? { ...list, refusal: null } : list}>
        {() =>
          isIdle && (
            <section>
              <Nothing
                action={
                  <Button size="small" onClick={startNewChat}>
                    {frame.newChat}
                  </Button>
                }
              >
                {t.none}
              </Nothing>
            </section>
          )
        }
      </Answered>
      {waiting.length > 0 && (
        <Part title={t.yourTurn}>
          <Rows label={t.yourTurn}>
            {waiting.map(ask => (
              <AskRow key={questionKey(ask)} ask={ask} where={whereOf(questionKey(ask))} />
            ))}
          </Rows>
        </Part>
      )}
      {told.length > 0 && (
        <Part title={t.news}>
          <Rows label={t.news}>
            {told.map(one => (
              <DecidedHere key={questionKey(one)} ask={one} where={nameOfChat(one.chat)} isTold />
            ))}
          </Rows>
        </Part>
      )}
      {answering.length + beside.length + working.length > 0 && (
        <Part title={t.running}>
          <Rows label={t.running}>
            {inSight.map(task => (
              <RunningTask key={task.taskId} task={task} name={nameOfTask(task)} />
            ))}
            {answering.map(id => (
              <AnsweringChat key={id} chat={id} name={nameOfChat(id)} />
            ))}
            {beside.map(one => (
              <BesideChat key={one.id} work={one} where={nameOfChat(one.chat)} />
            ))}
          </Rows>
          {inSight.length < working.length && (
            <Button size="small" kind="quiet" onClick={() => setWhole(true)}>
              {t.showAll(working.length)}
            </Button>
          )}
        </Part>
      )}
      <HandedOver />
      <Routines />
      <EndedTasks nameOf={nameOfTask} />
      {isKnown && <NotAnswered of={list} />}
    </PlacePage>
  );
}

const AnsweringChat = memo(({ chat, name }: { chat: string; name: string | undefined }) => {
  const t = useWords(tasksWords);
  const frame = useWords(frameWords);
  const speech = useSpeech();
  const live = useStore(chats, held => {
    const found = held.get(chat);
    return found ? runningIn(found) : null;
  });
  return (
    <Row
      icon={ChatIcon}
      title={name ?? frame.untitled}
      about={live ? statusOf(live, speech).text : t.answering}
      end={<Since at={live?.run?.createdAt} />}
      onPress={() => route.openChat(chat)}
    />
  );
});

const BesideChat = memo(({ work, where }: { work: OngoingWork; where: string | undefined }) => {
  const t = useWords(tasksWords);
  const say = useText();
  const { chat, icon = ChatIcon, words, about = work.hand?.doing, progress, view, stop } = work;
  const stopping = useAction(async () => (await stop?.()) ?? true);
  const title = say(words);
  return (
    <Row
      isBusy={stopping.isBusy}
      icon={icon}
      title={title}
      about={[about && say(about), where].filter(Boolean).join(' · ')}
      end={progress && <Steps at={progress[0]} of={progress[1]} isDone />}
      // What belongs to no chat stands in each of them.
      onPress={() => (chat === null ? route.backToChat() : route.openChat(chat))}
    >
      {(view || stop) && (
        <MoreMenu of={title}>
          {view && <MenuItem onClick={() => openView(...view)}>{t.details}</MenuItem>}
          {stop && <MenuItem onClick={() => void stopping.run()}>{t.stop}</MenuItem>}
        </MoreMenu>
      )}
    </Row>
  );
});
