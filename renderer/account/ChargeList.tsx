import { useState } from 'react';
import { Button } from '../design/Button.tsx';
import { Card } from '../design/Card.tsx';
import { whenOf } from '../words/dates.ts';
import { useLanguage, useWords } from '../words/useWords.ts';
import { chargeWords } from './chargeWords.ts';
import './ChargeList.css';

const SHOWN = 5;

export interface Charge {
  id: string;
  what: string;
  about?: string | null;
  at: string | null;
  credits: number;
}

/** What credits went to, the newest first; a long list opens by its button. */
export function ChargeList({ title, charges }: { title: string; charges: readonly Charge[] }) {
  const t = useWords(chargeWords);
  const language = useLanguage();
  const [isAll, setAll] = useState(false);
  if (charges.length === 0) return null;
  return (
    <Card title={title}>
      <table className="ChargeList">
        <thead className="Unseen">
          <tr>
            <th>{t.chargedFor}</th>
            <th>{t.chargedAt}</th>
            <th>{t.credits}</th>
          </tr>
        </thead>
        <tbody>
          {(isAll ? charges : charges.slice(0, SHOWN)).map(({ id, what, about, at, credits }) => (
            <tr key={id}>
              <td>
                {what}
                {about && <span className="ChargeList-about">{about}</span>}
              </td>
              <td className="ChargeList-when">{at && whenOf(at, language)}</td>
              <td className="ChargeList-credits">{credits.toLocaleString(language)}</td>
            </tr>
          ))}
        </tbody>
      </table>
      {!isAll && charges.length > SHOWN && (
        <div className="ChargeList-more">
          <Button kind="quiet" size="small" onClick={() => setAll(true)}>
            {t.showAll(charges.length)}
          </Button>
        </div>
      )}
    </Card>
  );
}
