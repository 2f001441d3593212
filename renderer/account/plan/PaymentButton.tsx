import type { PaymentAnswer } from '../../../window-contract/requests/accountPages.ts';
import { Button } from '../../design/Button.tsx';
import { ExternalIcon } from '../../design/icons.tsx';
import { Notice } from '../../design/Notice.tsx';
import { codeOf } from '../../page/Answered.tsx';
import { saidByCore } from '../../page/saidByCore.ts';
import { sentences } from '../../words/sentences.ts';
import { useLanguage, useWords } from '../../words/useWords.ts';
import { planWords } from './planWords.ts';
import type { Payment } from './usePayment.ts';

export interface PaymentButtonProps {
  payment: Payment;
  name: string;
  request(): Promise<PaymentAnswer>;
  label: string;
  /** What the button is for, where its label alone does not say it. */
  about?: string;
}

/** Its icon says that it leads to the browser, and its name says it too. */
export function PaymentButton({ payment, name, request, label, about = label }: PaymentButtonProps) {
  const t = useWords(planWords);
  return (
    <Button
      size="small"
      busy={payment.isOpening(name)}
      onClick={() => payment.open(name, request)}
      aria-label={t.inBrowser(about)}
      title={t.opensInBrowser}
    >
      {label}
      <ExternalIcon size={14} />
    </Button>
  );
}

/** What became of it, under the buttons. */
export function PaymentNotice({ payment: { isOpen, note: toDo, refusal } }: { payment: Payment }) {
  const t = useWords(planWords);
  const language = useLanguage();
  if (!refusal) return isOpen && <Notice>{sentences([t.isOpen, toDo], { language })}</Notice>;
  const { reason, unavailable, note } = refusal;
  return (
    <Notice kind="warning" code={reason ?? codeOf(refusal)}>
      {sentences([unavailable ? t.unavailable : t.notOpened, note ?? saidByCore(refusal)], { language })}
    </Notice>
  );
}
