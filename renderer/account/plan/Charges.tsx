import { useState } from 'react';
import type { AccountBilling } from '../../../core-adapter/account/accountBilling.ts';
import { Button } from '../../design/Button.tsx';
import { Card } from '../../design/Card.tsx';
import { useLanguage, useWords } from '../../words/useWords.ts';
import { whenOf } from '../dates.ts';
import { planWords } from './planWords.ts';
import './Charges.css';

const SHOWN = 5;

/** What was charged last, run by run. */
export function Charges({ settlements }: { settlements: AccountBilling['recentSettlements'] }) {
  const t = useWords(planWords);
  const language = useLanguage();
  const [isAll, setAll] = useState(false);
  if (settlements.length === 0) return null;
  return (
    <Card title={t.charges}>
      <table className="Charges">
        <thead className="Unseen">
          <tr>
            <th>{t.chargedFor}</th>
            <th>{t.chargedAt}</th>
            <th>{t.credits}</th>
          </tr>
        </thead>
        <tbody>
          {(isAll ? settlements : settlements.slice(0, SHOWN)).map(one => (
            <tr key={`${one.runId} ${one.attemptGeneration}`}>
              <td>
                {one.subject === 'interrupted_attempt' ? t.interrupted : t[one.taskKind ?? 'other']}
                {one.model && <span className="Charges-model">{one.model}</span>}
              </td>
              <td className="Charges-when">{one.settledAt && whenOf(one.settledAt, language)}</td>
              <td className="Charges-credits">{one.credits.toLocaleString(language)}</td>
            </tr>
          ))}
        </tbody>
      </table>
      {!isAll && settlements.length > SHOWN && (
        <div className="Charges-more">
          <Button kind="quiet" size="small" onClick={() => setAll(true)}>
            {t.showAll(settlements.length)}
          </Button>
        </div>
      )}
    </Card>
  );
}
