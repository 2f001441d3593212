import { useEffect, useState } from 'react';
import type { PaymentAnswer } from '../../../window-contract/requests/accountPages.ts';
import { useAction } from '../../page/answers.ts';
import { type AskedAnswer, useLookAgain } from '../../page/useAnswer.ts';
import type { Refusal } from '../../state/bridge.ts';

type PaymentRefusal = Refusal & Pick<PaymentAnswer, 'unavailable' | 'reason' | 'note'>;

const LOOK_EVERY_MS = 5_000;

/**
 * Opens pages of the payment provider in the browser. Nobody tells the application what happens there, so the billing is
 * read anew when the person comes back to the window. What they paid for shows only once Core has heard of it: until then
 * it seems to be missing, and would be bought a second time. So it is read on.
 */
export function usePayment(billing: AskedAnswer<unknown>) {
  const opening = useAction((_name: string, request: () => Promise<PaymentAnswer>) => request());
  const [last, setLast] = useState('');
  const isOpen = opening.answer !== null;
  const look = billing.again;
  useEffect(() => {
    if (!isOpen) return;
    addEventListener('focus', look);
    return () => removeEventListener('focus', look);
  }, [isOpen, look]);
  useLookAgain(billing, isOpen, LOOK_EVERY_MS);
  return {
    /** Whether the page of this name is being opened. */
    isOpening: (name: string) => opening.isBusy && last === name,
    isOpen,
    /** What Core has to say about this order, such as what has to be done by hand. */
    note: opening.answer?.result?.message ?? null,
    refusal: opening.refusal as PaymentRefusal | null,
    open(name: string, request: () => Promise<PaymentAnswer>) {
      setLast(name);
      void opening.run(name, request);
    },
  };
}

export type Payment = ReturnType<typeof usePayment>;
