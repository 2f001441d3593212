import type { UserInsights } from '../../../core-contracts/account/userInsights.ts';
import { Card } from '../../design/Card.tsx';
import { useLanguage, useWords } from '../../words/useWords.ts';
import { usageWords } from './usageWords.ts';
import './Rankings.css';

const KINDS = ['models', 'skills', 'tools', 'mcp'] as const;
const SHOWN = 5;

type Entry = UserInsights['rankings']['models']['entries'][number];
const sizeOf = ({ count, tokens }: Entry) => count ?? tokens.total.value ?? 0;

/** What the year was spent with, the most used first. */
export function Rankings({ rankings }: { rankings: UserInsights['rankings'] }) {
  const t = useWords(usageWords);
  const language = useLanguage();
  const kinds = KINDS.filter(kind => rankings[kind].entries.length > 0);
  if (kinds.length === 0) return null;
  return (
    <Card title={t.mostUsed}>
      <div className="Rankings">
        {kinds.map(kind => {
          const entries = rankings[kind].entries.toSorted((a, b) => sizeOf(b) - sizeOf(a)).slice(0, SHOWN);
          const most = Math.max(1, ...entries.map(sizeOf));
          return (
            <section key={kind}>
              <h3>{t[kind]}</h3>
              <ol>
                {entries.map(entry => {
                  const size = sizeOf(entry).toLocaleString(language, { notation: 'compact' });
                  return (
                    <li key={entry.id}>
                      <span className="Rankings-label">{entry.label}</span>
                      <span className="Rankings-size">{entry.count === null ? t.tokens(size) : t.times(size)}</span>
                      <span className="Rankings-bar" style={{ width: `${(sizeOf(entry) / most) * 100}%` }} />
                    </li>
                  );
                })}
              </ol>
            </section>
          );
        })}
      </div>
    </Card>
  );
}
