import type { AccountBilling } from '../../../core-adapter/account/accountBilling.ts';
import { useWords } from '../../words/useWords.ts';
import { ChargeList } from '../ChargeList.tsx';
import { planWords } from './planWords.ts';

/** What was charged last, run by run. */
export function Charges({ settlements }: { settlements: AccountBilling['recentSettlements'] }) {
  const t = useWords(planWords);
  const charges = settlements.map(one => ({
    id: `${one.runId} ${one.attemptGeneration}`,
    what: one.subject === 'interrupted_attempt' ? t.interrupted : t[one.taskKind ?? 'other'],
    about: one.model,
    at: one.settledAt,
    credits: one.credits,
  }));
  return <ChargeList title={t.charges} charges={charges} />;
}
