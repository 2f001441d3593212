import { onOneLine } from '../../shared/shownText.ts';
import './FoundRows.css';

export interface FoundRow {
  key: string;
  title: string;
  about: string;
  open(): unknown;
}

/** What a search found beside the chats themselves; nothing when it found nothing. */
export function FoundRows({ title, rows }: { title: string; rows: readonly FoundRow[] }) {
  if (rows.length === 0) return null;
  return (
    <section className="FoundRows" aria-label={title}>
      <h2 className="ConversationList-day">{title}</h2>
      <ul>
        {rows.map(row => (
          <li key={row.key}>
            <button type="button" onClick={() => void row.open()}>
              <span>{onOneLine(row.title)}</span>
              <small>{onOneLine(row.about)}</small>
            </button>
          </li>
        ))}
      </ul>
    </section>
  );
}
