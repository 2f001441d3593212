/** What waits for the person, and what they are told, as rows of the list of all chats. */
import { memo } from 'react';
import { onOneLine } from '../../shared/shownText.ts';
import { Button } from '../design/Button.tsx';
import { InfoIcon, ShieldIcon } from '../design/icons.tsx';
import { MenuItem } from '../design/Menu.tsx';
import { Row } from '../design/Rows.tsx';
import { AskChoices } from '../page/AskChoices.tsx';
import { chosenAsk } from '../page/asks.ts';
import { InSight } from '../page/InSight.tsx';
import { MoreMenu } from '../page/MoreMenu.tsx';
import { openView } from '../page/openView.ts';
import { questionPlace, useQuestionText } from '../page/questionPlace.ts';
import type { Ask } from '../page/slots.ts';
import { useAskFacts } from '../page/useAskFacts.tsx';
import { usePassingTime } from '../page/usePassingTime.ts';
import { route } from '../state/stores.ts';
import { whenOf } from '../words/dates.ts';
import { labelled } from '../words/joined.ts';
import { useLanguage, useWords } from '../words/useWords.ts';
import './AskRow.css';
import { tasksWords } from './tasksWords.ts';

export interface AskRowProps {
  ask: Ask;
  /** The chat that wants to know it, by its name. */
  where: string | undefined;
}

/** What belongs to a chat is decided there, before what it is about, unless its own words say it all. */
export const AskRow = memo(({ ask, where }: AskRowProps) =>
  ask.chat === null || ask.isWhole ? (
    <DecidedHere ask={ask} where={where} />
  ) : (
    <DecidedThere ask={ask} chat={ask.chat} where={where} />
  ),
);

function DecidedThere({ ask, chat, where }: AskRowProps & { chat: string }) {
  const t = useWords(tasksWords);
  const say = useQuestionText();
  const language = useLanguage();
  const { question, since, icon = ShieldIcon, isInWords, choices } = ask;
  // Where only the message field can answer it, the rest tells of that field.
  const about = isInWords && choices.length === 0 ? undefined : ask.about;
  function open() {
    chosenAsk.set({ id: ask.id });
    route.openChat(chat);
  }
  const asked = usePassingTime(() => (since > 0 ? whenOf(new Date(since).toISOString(), language) : ''));
  return (
    <Row
      icon={icon}
      is="turn"
      title={onOneLine(say(question))}
      about={[where, about ? onOneLine(say(about)) : asked].filter(Boolean).join(' · ')}
      onPress={open}
    >
      <Button size="small" onClick={open}>
        {isInWords ? t.answerThere : t.review}
      </Button>
    </Row>
  );
}

/** All of it is to be read here. */
export function DecidedHere({ ask, where, isTold = false }: AskRowProps & { isTold?: boolean }) {
  const t = useWords(tasksWords);
  const language = useLanguage();
  const say = useQuestionText();
  const { facts, isShown } = useAskFacts(ask);
  const { question, about, chat, view, icon: Icon = isTold ? InfoIcon : ShieldIcon } = ask;
  const [words, aboutIt] = [say(question), [where, about && say(about)].filter(Boolean).join(' · ')];
  const spoken = [isTold ? words : `${t.yourTurn}: ${words}`, aboutIt].filter(Boolean).join('\n');
  return (
    <li className="AskRow" {...questionPlace(ask, spoken)}>
      <div className="Row" data-is={isTold ? undefined : 'turn'}>
        <Icon />
        {chat !== null && (
          <button
            type="button"
            className="Row-press"
            aria-label={labelled(t.openChat, onOneLine(words), language)}
            onClick={() => route.openChat(chat)}
          />
        )}
        <InSight className="Row-words">
          <p>{words}</p>
          {aboutIt && <p className="AskRow-about">{aboutIt}</p>}
          {facts}
        </InSight>
        <div className="Row-actions">
          <AskChoices ask={ask} isShown={isShown} isBrief={chat !== null} />
          {view && (
            <MoreMenu of={words}>
              <MenuItem onClick={() => openView(...view)}>{t.details}</MenuItem>
            </MoreMenu>
          )}
        </div>
      </div>
    </li>
  );
}
