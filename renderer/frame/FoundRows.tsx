import type { ReactNode } from 'react';
import { onOneLine } from '../../shared/shownText.ts';
import { wordsPlaces } from '../page/foundWords.ts';
import './FoundRows.css';

export interface FoundRow {
  key: string;
  title: string;
  about: string;
  /** It belongs to what the row above names, and only its own words are shown. */
  isFurther?: boolean;
  /** Missing where it leads nowhere: it is there to be read. */
  open?(): unknown;
}

export interface FoundRowsProps {
  title: string;
  rows: readonly FoundRow[];
  /** What was searched for. */
  words: string;
  /** They were found for other words, and stand until there is news. */
  isOld?: boolean;
}

/** What a search found beside the chats themselves; nothing when it found nothing. */
export function FoundRows({ title, rows, words, isOld = false }: FoundRowsProps) {
  if (rows.length === 0) return null;
  return (
    <section className="FoundRows" aria-label={title} aria-busy={isOld}>
      <h2 className="ConversationList-day">{title}</h2>
      <ul>
        {rows.map(({ key, title, about, isFurther, open }) => {
          const said = (
            <>
              <span className={isFurther ? 'Unseen' : undefined}>{marked(onOneLine(title), words)}</span>
              {about && <small>{marked(onOneLine(about), words)}</small>}
            </>
          );
          return (
            <li key={key}>
              {open ? (
                <button type="button" className="FoundRows-row" onClick={() => void open()}>
                  {said}
                </button>
              ) : (
                <div className="FoundRows-row">{said}</div>
              )}
            </li>
          );
        })}
      </ul>
    </section>
  );
}

function marked(text: string, words: string): ReactNode[] {
  const parts: ReactNode[] = [];
  let shown = 0;
  for (const [from, to] of wordsPlaces(text, words)) {
    parts.push(text.slice(shown, from), <mark key={from}>{text.slice(from, to)}</mark>);
    shown = to;
  }
  return [...parts, text.slice(shown)];
}
