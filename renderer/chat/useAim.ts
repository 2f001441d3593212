import { type RefObject, useEffect, useState } from 'react';

/** A person who has brought the pointer to something presses it within this time, or only rests there. */
const PRESSES_WITHIN_MS = 1_000;
const PRESSABLE = 'a, button, summary, label, input, textarea, [role="button"]';

/** What somebody is about to press, and where it stood when the pointer came to it. */
export interface Aim {
  target: Element;
  top: number;
}

/** Null while nobody is about to press anything in the element. What a click does comes first, unless a second one may follow. */
export function useAim(place: RefObject<HTMLElement | null>, secondClickMs = 0): Aim | null {
  const [aim, setAim] = useState<Aim | null>(null);
  useEffect(() => {
    const element = place.current;
    if (!element) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const end = () => {
      clearTimeout(timer);
      setAim(null);
    };
    const onMove = ({ target: under }: PointerEvent) => {
      clearTimeout(timer);
      const target = under instanceof Element ? under.closest(PRESSABLE) : null;
      if (!target) return setAim(null);
      setAim(held => (held?.target === target ? held : { target, top: target.getBoundingClientRect().top }));
      timer = setTimeout(end, PRESSES_WITHIN_MS);
    };
    const onClick = () => {
      clearTimeout(timer);
      timer = setTimeout(end, secondClickMs);
    };
    const ends = ['pointerleave', 'wheel', 'keydown'] as const;
    element.addEventListener('pointermove', onMove);
    element.addEventListener('click', onClick);
    for (const name of ends) element.addEventListener(name, end, { passive: true });
    return () => {
      end();
      element.removeEventListener('pointermove', onMove);
      element.removeEventListener('click', onClick);
      for (const name of ends) element.removeEventListener(name, end);
    };
  }, [place, secondClickMs]);
  return aim;
}
