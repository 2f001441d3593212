import { onOneLine } from '../../shared/shownText.ts';
import './FoundRows.css';

export interface FoundRow {
  key: string;
  title: string;
  about: string;
  /** Missing where it leads nowhere: it is there to be read. */
  open?(): unknown;
}

export interface FoundRowsProps {
  title: string;
  rows: readonly FoundRow[];
  /** They were found for other words, and stand until there is news. */
  isOld?: boolean;
}

/** What a search found beside the chats themselves; nothing when it found nothing. */
export function FoundRows({ title, rows, isOld = false }: FoundRowsProps) {
  if (rows.length === 0) return null;
  return (
    <section className="FoundRows" aria-label={title} aria-busy={isOld}>
      <h2 className="ConversationList-day">{title}</h2>
      <ul>
        {rows.map(({ key, title, about, open }) => {
          const words = (
            <>
              <span>{onOneLine(title)}</span>
              <small>{onOneLine(about)}</small>
            </>
          );
          return (
            <li key={key}>
              {open ? (
                <button type="button" className="FoundRows-row" onClick={() => void open()}>
                  {words}
                </button>
              ) : (
                <div className="FoundRows-row">{words}</div>
              )}
            </li>
          );
        })}
      </ul>
    </section>
  );
}
