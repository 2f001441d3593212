import { useEffect, useReducer, useRef } from 'react';

/** A drawing that takes no longer is never put off. */
const QUICK_MS = 8;
/** How much longer than a drawing the page is free for all else. */
const REST = 3;

/**
 * A growing text as often as the page can keep up with it. A long list or table is read and drawn anew with each piece:
 * pieces that come faster than that would hold the window until the last of them.
 */
export function useInTime(text: string, isGrowing: boolean): string {
  const drawn = useRef({ text: '', begun: 0, took: 0, isMeasured: true });
  const [, drawAgain] = useReducer((count: number) => count + 1, 0);
  const { begun, took } = drawn.current;
  const left = isGrowing && took > QUICK_MS ? begun + took * (1 + REST) - performance.now() : 0;
  if (left <= 0 && text !== drawn.current.text) {
    drawn.current = { text, begun: performance.now(), took, isMeasured: false };
  }
  useEffect(() => {
    const last = drawn.current;
    if (!last.isMeasured) {
      last.took = performance.now() - last.begun;
      last.isMeasured = true;
    }
    if (last.text === text) return;
    const timer = setTimeout(drawAgain, left);
    return () => clearTimeout(timer);
  });
  return drawn.current.text;
}
