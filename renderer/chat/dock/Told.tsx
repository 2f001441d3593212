import { InfoIcon } from '../../design/icons.tsx';
import { AskChoices } from '../../page/AskChoices.tsx';
import { notices, questionKey } from '../../page/asks.ts';
import { InSight } from '../../page/InSight.tsx';
import { questionPlace, useQuestionText } from '../../page/questionPlace.ts';
import { useStore } from '../../state/createStore.ts';
import './Told.css';
import type { AsksProps } from './Asks.tsx';

/** What the person is told in this chat, the newest first: it may be the answer to what they have just pressed. */
export function Told({ conversationId, field }: AsksProps) {
  const say = useQuestionText();
  const told = useStore(notices, ({ list }) => list.findLast(one => one.chat !== null && one.chat === conversationId));
  const { question = '', about = '' } = told ?? {};
  return (
    <>
      <p className="Unseen" role="status">
        {[question, about].map(say).filter(Boolean).join(' ')}
      </p>
      {told && (
        <section className="Told" key={questionKey(told)} {...questionPlace(told, say(question))}>
          <InfoIcon />
          <InSight className="Told-words">
            <p>{say(question)}</p>
            {about && <p>{say(about)}</p>}
          </InSight>
          <AskChoices ask={told} isShown onDecided={() => field.current?.focus({ preventScroll: true })} />
        </section>
      )}
    </>
  );
}
