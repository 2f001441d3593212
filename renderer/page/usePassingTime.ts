import { useSyncExternalStore } from 'react';

const AGAIN_MS = 20_000;
const nowAndThen = (again: () => void) => {
  const timer = setInterval(again, AGAIN_MS);
  return () => clearInterval(timer);
};

/** Words about a time: they stay true for who leaves the page open, and are drawn again only where they change. */
export const usePassingTime = (words: () => string): string => useSyncExternalStore(nowAndThen, words);
