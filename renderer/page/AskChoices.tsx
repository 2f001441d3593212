import { type ReactNode, useRef } from 'react';
import { Button } from '../design/Button.tsx';
import { isUnclear } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { commonWords } from '../words/common.ts';
import { frameWords } from '../words/frame.ts';
import { useLanguage, useText, useWords } from '../words/useWords.ts';
import './AskChoices.css';
import { LOOK_AGAIN } from './askCodes.ts';
import { asks, notices } from './asks.ts';
import { decisions } from './decisions.ts';
import { saidInWords } from './saidByCore.ts';
import type { Ask } from './slots.ts';
import { useReady } from './useReady.ts';

export interface AskChoicesProps {
  ask: Ask;
  /** All that is to be known of it stands there. */
  isShown: boolean;
  /** The focus is free again. */
  onDecided?(): void;
  /** Further buttons. */
  children?: ReactNode;
}

/** The buttons that decide it, wherever it stands. */
export function AskChoices({ ask, isShown, onDecided, children }: AskChoicesProps) {
  const t = useWords(frameWords);
  const common = useWords(commonWords);
  const say = useText();
  const language = useLanguage();
  const { question, about = '', choices } = ask;
  const moves = useStore(asks, held => held.moves) + useStore(notices, held => held.moves);
  // What the person reads may change in its place, too.
  const words = [question, about, ...choices.map(({ verb }) => verb)].map(say);
  const isReady = useReady([moves, isShown, ...words].join('\n')) && isShown;
  const { chosen, refusal } = useStore(decisions, () => decisions.of(ask));
  const place = useRef<HTMLDivElement>(null);

  async function choose(at: number) {
    if (!isReady || !(await decisions.choose(ask, at))) return;
    // It may be gone already, and the focus with it.
    const { activeElement } = document;
    if (activeElement === document.body || place.current?.contains(activeElement)) onDecided?.();
  }
  return (
    <div ref={place} className="AskChoices">
      {refusal && (
        <p role="alert">
          {(isUnclear(refusal) && common.unclear) ||
            (refusal.code === LOOK_AGAIN && t.lookAgain) ||
            (saidInWords(refusal, language) ?? t.notDecided)}
        </p>
      )}
      {choices.map((choice, at) => (
        <Button
          // biome-ignore lint/suspicious/noArrayIndexKey: the choices of a question stand where they are.
          key={at}
          size="small"
          kind={choice.kind ?? 'plain'}
          busy={chosen === at}
          aria-disabled={chosen !== null || !isReady || undefined}
          // It would take the focus, and the next Enter would decide.
          onMouseDown={event => !isReady && event.preventDefault()}
          onClick={() => void choose(at)}
        >
          {say(choice.verb)}
        </Button>
      ))}
      {children}
    </div>
  );
}
