import { useEffect, useRef, useState } from 'react';
import { useStore } from '../state/createStore.ts';
import { type ChangesOptions, createChanges } from './changes.ts';
import type { ReadAnswer } from './useAnswer.ts';

/** `createChanges` for what a page has asked for. A row of a list hands in its own part of the list. */
export function useChanges<Held extends object>(
  of: { answer: Held | null; again: ReadAnswer<Held>['again'] },
  save: ChangesOptions<Held>['save'],
) {
  const latest = useRef({ of, save });
  latest.current = { of, save };
  const [changes] = useState(() =>
    createChanges<Held>({
      read: () => latest.current.of.again() as Promise<Held | null>,
      save: (...args) => latest.current.save(...args),
    }),
  );
  const { wishes, refusal } = useStore(changes, held => held);
  const { answer } = of;
  useEffect(() => {
    if (answer) changes.read();
  }, [changes, answer]);
  return {
    /** As the person wants it; null until it was read. */
    shown: answer && changes.upon(answer),
    isBusy: wishes.some(one => !one.isDone),
    refusal,
    change: changes.change,
  };
}
