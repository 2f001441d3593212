import { useRef, useState } from 'react';

function movedList<T>(list: readonly T[], from: number, to: number): readonly T[] {
  const place = Math.min(Math.max(to, 0), list.length - 1);
  return place === from ? list : list.toSpliced(from, 1).toSpliced(place, 0, list[from]!);
}

/**
 * An order that the person changes step by step. One request at a time carries the latest wish, so that none can
 * overtake a later one; when it is refused, the order is again as it was last saved.
 */
export function useOrder(initial: readonly string[], save: (order: string[]) => Promise<boolean>) {
  const [order, setOrder] = useState(initial);
  const wish = useRef(initial);
  const saved = useRef(initial);
  const isSaving = useRef(false);

  async function send() {
    if (isSaving.current) return;
    isSaving.current = true;
    while (wish.current !== saved.current) {
      const sent = wish.current;
      if (await save([...sent])) saved.current = sent;
      else wish.current = saved.current;
    }
    isSaving.current = false;
    setOrder(saved.current);
  }

  return {
    order,
    move(from: number, to: number) {
      const next = movedList(wish.current, from, to);
      if (next === wish.current) return;
      wish.current = next;
      setOrder(next);
      void send();
    },
  };
}
