import { useEffect, useRef } from 'react';
import { quoted } from '../../shared/shownText.ts';
import { Button } from '../design/Button.tsx';
import { PointerIcon } from '../design/icons.tsx';
import { frameWords } from '../words/frame.ts';
import { useLanguage, useText, useWords } from '../words/useWords.ts';
import './HandLine.css';
import { goToAnswer, leaveTerminal } from './chatField.ts';
import { coreQuote } from './saidByCore.ts';
import type { Hand } from './slots.ts';

const WHO = { assistant: 'handAssistant', person: 'handPerson', waits: 'handWaits' } as const;

export interface HandLineProps {
  hand: Hand;
  /** Whether a secret is asked for there, also out of sight. */
  asksStill?(): boolean;
}

/** Says who has the hand, and changes it: over a view, and above the message field for the desktop. */
export function HandLine({ hand, asksStill = () => false }: HandLineProps) {
  const { who, says, doing, isSecret, isSignIn, takeOver, handBack, stop, end } = hand;
  const t = useWords(frameWords);
  const say = useText();
  const title = says ? say(says) : t[WHO[who]];
  const quote = coreQuote(say(doing), useLanguage());
  const latest = useRef(asksStill);
  latest.current = asksStill;
  useEffect(() => {
    if (!isSecret) return;
    goToAnswer(true);
    return () => leaveTerminal(latest.current());
  }, [isSecret]);
  return (
    <section
      className="HandLine"
      data-turn={who !== 'assistant' || undefined}
      data-secret={isSecret}
      data-sign-in={isSignIn}
      aria-label={title}
    >
      <PointerIcon />
      <p>
        <b>{title}</b>
        {say(doing) && <span lang={quote && 'en'}>{quote ? quoted(quote) : say(doing)}</span>}
      </p>
      {stop && (
        <Button size="small" onClick={stop}>
          {t.stop}
        </Button>
      )}
      {takeOver && (
        <Button size="small" kind={who === 'assistant' ? 'primary' : 'plain'} onClick={takeOver}>
          {t.takeOver}
        </Button>
      )}
      {handBack && (
        <Button size="small" kind="primary" onClick={handBack}>
          {who === 'waits' ? t.goOn : t.handBack}
        </Button>
      )}
      {end && (
        <Button size="small" onClick={end}>
          {t.end}
        </Button>
      )}
    </section>
  );
}
