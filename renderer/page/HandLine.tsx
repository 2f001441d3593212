import { useEffect } from 'react';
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

/** Says who has the hand, and changes it: over a view, and above the message field for the desktop. */
export function HandLine({ hand: { who, says, doing, isSecret, takeOver, handBack, stop, end } }: { hand: Hand }) {
  const t = useWords(frameWords);
  const say = useText();
  const title = says ? say(says) : t[WHO[who]];
  const quote = coreQuote(say(doing), useLanguage());
  useEffect(() => {
    if (!isSecret) return;
    goToAnswer(true);
    return leaveTerminal;
  }, [isSecret]);
  return (
    <section
      className="HandLine"
      data-turn={who !== 'assistant' || undefined}
      data-secret={isSecret}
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
