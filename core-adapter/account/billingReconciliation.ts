/** Charges that Core could not match with what the models' providers say, for the page of plan and credits. */
import { RECONCILIATION_NO_PROVIDER_RECORD } from '../../core-contracts/account/billing.ts';
import type { AccountBilling } from './accountBilling.ts';

const ROWS = 10;

type Entry = AccountBilling['reconciliation']['entries'][number];
const timeOf = ({ settledAt, createdAt }: Entry) => Date.parse(settledAt ?? createdAt ?? '') || 0;

export function accountBillingReconciliationView({ reconciliation }: Pick<AccountBilling, 'reconciliation'>) {
  const { pending, unverifiable, entries } = reconciliation;
  const open = entries.filter(entry => entry.state === 'unverifiable');
  const notable = open.filter(entry => entry.reasonCode !== RECONCILIATION_NO_PROVIDER_RECORD);
  const withoutRecord = open.length - notable.length;
  // Core lists only some of them; of the others nobody can say that there is no record.
  const unverifiableNotice = Math.max(0, unverifiable - withoutRecord);
  const names = notable.map(({ runId, attemptGeneration }) => `${runId}#${attemptGeneration ?? 0}`).sort();
  return {
    pending,
    unverifiableNotice,
    /** Changes whenever there is something new to notice. */
    unverifiableNoticeKey: unverifiableNotice > 0 ? `${unverifiableNotice}:${names.join(',')}` : null,
    unverifiableNoProviderRecord: withoutRecord,
    /** What is not settled yet, newest first. */
    rows: entries
      .filter(entry => entry.state !== 'reconciled')
      .sort((a, b) => timeOf(b) - timeOf(a))
      .slice(0, ROWS),
  };
}
