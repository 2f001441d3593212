import { useState } from 'react';
import type { Reader } from '../../../shared/reading/read.ts';
import { useTypedValue } from './useTyped.ts';

/**
 * What a person fills into a dialog. It outlives the application until `forget`, which belongs to cancelling and to having
 * saved. `of` names what is changed; without it, something new is made.
 */
export function useFields<T extends object>(form: string, of: string | undefined, read: Reader<T>, first: () => T) {
  const [begun] = useState(first);
  const [typed, setTyped] = useTypedValue<T | undefined>(`${form}-dialog`, of ?? 'new', read, undefined);
  const fields = typed ?? begun;
  return {
    fields,
    change: (part: Partial<T>) => setTyped({ ...fields, ...part }),
    forget: () => setTyped(undefined),
  };
}
