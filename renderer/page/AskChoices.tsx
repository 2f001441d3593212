import { type ReactNode, useRef, useState } from 'react';
import { systemClock } from '../../shared/clock.ts';
import { Button } from '../design/Button.tsx';
import type { Refusal } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { frameWords } from '../words/frame.ts';
import { useLanguage, useText, useWords } from '../words/useWords.ts';
import './AskChoices.css';
import { asks } from './asks.ts';
import { saidInWords } from './saidByCore.ts';
import type { Ask, AskChoice } from './slots.ts';
import { useReady } from './useReady.ts';

/** Longer than a decided question stands. */
const STAYS_MS = 10_000;

export interface AskChoicesProps {
  ask: Ask;
  /** The focus is free again. */
  onDecided?(): void;
  /** Further buttons. */
  children?: ReactNode;
}

/** The buttons that decide it, wherever it stands. */
export function AskChoices({ ask, onDecided, children }: AskChoicesProps) {
  const t = useWords(frameWords);
  const say = useText();
  const language = useLanguage();
  const isReady = useReady(useStore(asks, held => held.moves));
  const [chosen, setChosen] = useState<AskChoice | null>(null);
  const [refusal, setRefusal] = useState<Refusal | null>(null);
  const place = useRef<HTMLDivElement>(null);

  async function choose(choice: AskChoice) {
    if (chosen || !isReady) return;
    setChosen(choice);
    setRefusal(null);
    const refused = await choice.run();
    const { activeElement } = document;
    if (refused) {
      setChosen(null);
      setRefusal(refused);
      return;
    }
    // Who asked takes the question away. Where that doesn't come, it can be decided again.
    systemClock.after(STAYS_MS, () => setChosen(null));
    // It may be gone already, and the focus with it.
    if (activeElement === document.body || place.current?.contains(activeElement)) onDecided?.();
  }
  return (
    <div ref={place} className="AskChoices">
      {refusal && <p role="alert">{saidInWords(refusal, language) ?? t.notDecided}</p>}
      {ask.choices.map((choice, at) => (
        <Button
          // biome-ignore lint/suspicious/noArrayIndexKey: the choices of a question stand where they are.
          key={at}
          size="small"
          kind={choice.kind ?? 'plain'}
          busy={chosen === choice}
          aria-disabled={chosen !== null || !isReady || undefined}
          // It would take the focus, and the next Enter would decide.
          onMouseDown={event => !isReady && event.preventDefault()}
          onClick={() => void choose(choice)}
        >
          {say(choice.verb)}
        </Button>
      ))}
      {children}
    </div>
  );
}
