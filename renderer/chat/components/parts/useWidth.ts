import { type RefObject, useLayoutEffect, useState } from 'react';

/** Words that are drawn smaller still can't be read: a larger picture is scrolled in its place. */
export const LEAST_SCALE = 0.7;

const STEP = 8;

/** How wide the element is, in steps, so that what depends on it is not drawn with every pixel. 0 at first. */
export function useWidth(element: RefObject<HTMLElement | null>): number {
  const [width, setWidth] = useState(0);
  useLayoutEffect(() => {
    const shown = element.current;
    if (!shown) return;
    const measure = () => setWidth(Math.floor(shown.clientWidth / STEP) * STEP);
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(shown);
    return () => observer.disconnect();
  }, [element]);
  return width;
}
