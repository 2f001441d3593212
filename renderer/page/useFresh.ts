import { useEffect } from 'react';
import { onLookAgain } from '../state/stores.ts';
import type { ReadAnswer } from './useAnswer.ts';

/** For an answer in sight that may change on another device: it is read again now and then, and what is shown stays meanwhile. */
export function useFresh({ again }: Pick<ReadAnswer<unknown>, 'again'>): void {
  useEffect(() => onLookAgain(() => void again()), [again]);
}
