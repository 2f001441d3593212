import { useState } from 'react';
import type { AccountBilling } from '../../../core-adapter/account/accountBilling.ts';
import { accountBillingReconciliationView } from '../../../core-adapter/account/billingReconciliation.ts';
import { text } from '../../../shared/reading/values.ts';
import { IconButton } from '../../design/IconButton.tsx';
import { CloseIcon } from '../../design/icons.tsx';
import { Notice } from '../../design/Notice.tsx';
import { keptValues } from '../../state/kept.ts';
import { commonWords } from '../../words/common.ts';
import { useWords } from '../../words/useWords.ts';
import { planWords } from './planWords.ts';

const SEEN = 'seenUnverifiedCharges';

/** Charges that are still being checked. Once dismissed it stays away until there is something new. */
export function Reconciliation({ billing }: { billing: Pick<AccountBilling, 'reconciliation'> }) {
  const t = useWords(planWords);
  const common = useWords(commonWords);
  const [seen, setSeen] = useState(() => keptValues.read(SEEN, text()));
  const { pending, unverifiableNotice, unverifiableNoticeKey } = accountBillingReconciliationView(billing);
  const dismiss = () => {
    keptValues.write(SEEN, unverifiableNoticeKey);
    setSeen(unverifiableNoticeKey ?? undefined);
  };
  return (
    <>
      {pending > 0 && <Notice>{t.pendingCharges(pending)}</Notice>}
      {unverifiableNoticeKey !== null && unverifiableNoticeKey !== seen && (
        <Notice
          kind="warning"
          action={<IconButton size="small" icon={CloseIcon} label={common.dismiss} onClick={dismiss} />}
        >
          {t.uncheckedCharges(unverifiableNotice)}
        </Notice>
      )}
    </>
  );
}
