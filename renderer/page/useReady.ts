import { useEffect, useState } from 'react';

const READY_AFTER_MS = 500;

/** False for a moment after another question has come: a click that was meant for what stood there decides nothing. */
export function useReady(question: string | number): boolean {
  const [readyFor, setReadyFor] = useState<string | number | null>(null);
  useEffect(() => {
    const timer = setTimeout(() => setReadyFor(question), READY_AFTER_MS);
    return () => clearTimeout(timer);
  }, [question]);
  return readyFor === question;
}
