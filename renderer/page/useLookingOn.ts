import { useEffect, useRef } from 'react';
import type { Refusal } from '../state/bridge.ts';
import { useAction } from './answers.ts';

export interface LookingOn {
  /** How much there is of what the person wants. */
  count(): number | undefined;
  /** Lists the next ones of all. */
  next(): Promise<Refusal | null>;
  hasMore(): boolean;
}

/** For a list that comes page by page, of which the person wants a part: looks on until there is more of that, or they left. */
export function useLookingOn({ count, next, hasMore }: LookingOn) {
  const isHere = useRef(false);
  useEffect(() => {
    isHere.current = true;
    return () => void (isHere.current = false);
  }, []);
  return useAction(async () => {
    const before = count();
    for (;;) {
      const refusal = await next();
      if (refusal || !hasMore() || count() !== before || !isHere.current) return refusal;
    }
  });
}
