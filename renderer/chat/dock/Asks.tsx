import { type ReactNode, type RefObject, useEffect, useId, useState } from 'react';
import { Button } from '../../design/Button.tsx';
import { IconButton } from '../../design/IconButton.tsx';
import { ChevronRightIcon, ShieldIcon } from '../../design/icons.tsx';
import { AskChoices } from '../../page/AskChoices.tsx';
import { asks, asksOf, chosenAsk, questionKey } from '../../page/asks.ts';
import { fieldInReach, focus, goToAnswer } from '../../page/chatField.ts';
import { decisions } from '../../page/decisions.ts';
import { InSight } from '../../page/InSight.tsx';
import { openView } from '../../page/openView.ts';
import { questionPlace, useQuestionText } from '../../page/questionPlace.ts';
import type { Ask } from '../../page/slots.ts';
import { useAskFacts } from '../../page/useAskFacts.tsx';
import { useStore } from '../../state/createStore.ts';
import './Asks.css';
import { outbox } from '../state/stores.ts';
import { useSpeech } from '../state/useSpeech.ts';

export interface AsksProps {
  conversationId: string | null;
  /** Where the focus goes once something is decided. */
  field: RefObject<HTMLTextAreaElement | null>;
}

/** What waits for the person in this chat: one card, the oldest first. */
export function Asks({ conversationId, field }: AsksProps) {
  const { t } = useSpeech();
  const say = useQuestionText();
  const list = useStore(asks, held => held.list);
  const own = conversationId === null ? [] : asksOf(list, conversationId);
  const chosenId = useStore(chosenAsk, held => held.id);
  const [shownId, setShownId] = useState<string | null>(null);
  const chosen = own.findIndex(({ id }) => id === chosenId);
  const at =
    chosen >= 0
      ? chosen
      : Math.max(
          0,
          own.findIndex(({ id }) => id === shownId),
        );
  const shown = own[at];
  useEffect(() => {
    // A newer one never takes the place of the one that is being read.
    if (shown) setShownId(shown.id);
    if (chosenId !== null) chosenAsk.set({ id: null });
  }, [shown, chosenId]);
  // What the answer itself asks has no card, and nobody reads a growing answer aloud.
  const newest = own.at(-1) ?? list.findLast(({ chat }) => chat === conversationId && chat !== null);
  const heard = newest && [`${t.yourTurn}: ${say(newest.question)}`, newest.subject, newest.about && say(newest.about)];
  return (
    <>
      <p className="Unseen" role="status">
        {heard?.filter(Boolean).join(' ')}
      </p>
      {shown && (
        <AskCard key={questionKey(shown)} ask={shown} field={field}>
          {own.length > 1 && (
            <span className="Ask-count">
              {t.oneOf(at + 1, own.length)}
              <IconButton
                size="small"
                icon={ChevronRightIcon}
                label={t.nextAsk}
                side="top"
                onClick={() => setShownId(own[(at + 1) % own.length]!.id)}
              />
            </span>
          )}
        </AskCard>
      )}
    </>
  );
}

const TELLING_CHARS = 6;
/** Whoever first took the message for where it goes leaves it there, and would send it with their next words. */
function takeSecretOut(chat: string) {
  const given = document.querySelector<HTMLInputElement>('.Ask [data-secret="hidden"]')?.value;
  const text = outbox.textOf(chat);
  // A short one may stand in any word.
  const isThere = given && (text === given || (given.length >= TELLING_CHARS && text.includes(given)));
  if (isThere) outbox.write(chat, text.replaceAll(given, ''));
}

interface AskCardProps extends Pick<AsksProps, 'field'> {
  ask: Ask;
  children: ReactNode;
}

function AskCard({ ask, field, children }: AskCardProps) {
  const { t } = useSpeech();
  const say = useQuestionText();
  const bodyId = useId();
  const { question, about, choices, view, icon: Icon = ShieldIcon } = ask;
  const { facts, isShown } = useAskFacts(ask);
  const isDecided = useStore(decisions, () => decisions.of(ask).chosen !== null);
  useEffect(() => {
    if (!isShown) return;
    goToAnswer(true);
    return () => goToAnswer();
  }, [isShown]);
  useEffect(() => {
    if (!isDecided) return;
    if (ask.chat !== null) takeSecretOut(ask.chat);
    // Whoever has answered it writes on in the message, also while the card still stands there.
    if (document.activeElement?.closest('.Ask')) focus(fieldInReach());
  }, [isDecided, ask.chat]);
  return (
    <section
      className="Ask"
      data-decided={isDecided || undefined}
      aria-describedby={bodyId}
      {...questionPlace(ask, `${t.yourTurn}: ${say(question)}`)}
    >
      <div className="Ask-head">
        <Icon />
        <InSight className="Ask-question">
          <h2>{say(question)}</h2>
        </InSight>
        {children}
      </div>
      <InSight className="Ask-body" id={bodyId}>
        {about && <p>{say(about)}</p>}
        {facts}
      </InSight>
      {(choices.length > 0 || view) && (
        <div className="Ask-actions">
          <AskChoices ask={ask} isShown={isShown} onDecided={() => field.current?.focus({ preventScroll: true })}>
            {view && (
              <Button size="small" kind="quiet" onClick={() => openView(...view)}>
                {t.lookAtIt}
              </Button>
            )}
          </AskChoices>
        </div>
      )}
    </section>
  );
}
