import { type RefObject, useEffect, useRef } from 'react';

/** Tells whether something is in sight in what scrolls around it, or so many pixels away. */
export function useSight(place: RefObject<Element | null>, tell: (isInSight: boolean) => void, margin = 0) {
  const latest = useRef(tell);
  latest.current = tell;
  useEffect(() => {
    const { current: element } = place;
    if (!element) return;
    const root = element.closest('[data-scrolls]');
    const observer = new IntersectionObserver(entries => latest.current(entries.at(-1)!.isIntersecting), {
      root,
      rootMargin: `${margin}px 0px`,
    });
    observer.observe(element);
    return () => {
      observer.disconnect();
      latest.current(false);
    };
  }, [place, margin]);
}
