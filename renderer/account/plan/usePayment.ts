import { useEffect, useState } from 'react';
import type { PaymentAnswer } from '../../../window-contract/requests/accountPages.ts';
import { useAction } from '../../page/answers.ts';
import type { Refusal } from '../../state/bridge.ts';

type PaymentRefusal = Refusal & Pick<PaymentAnswer, 'unavailable' | 'reason' | 'note'>;

/**
 * Opens pages of the payment provider in the browser. Nobody tells the application what happens there, so `look` is
 * called each time that the person comes back to the window.
 */
export function usePayment(look: () => void) {
  const opening = useAction((_name: string, request: () => Promise<PaymentAnswer>) => request());
  const [last, setLast] = useState('');
  const isOpen = opening.answer !== null;
  useEffect(() => {
    if (!isOpen) return;
    addEventListener('focus', look);
    return () => removeEventListener('focus', look);
  }, [isOpen, look]);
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
