import { useEffect, useState } from 'react';

const TYPING_MS = 250;

/** What the person types to search, and the query that follows when they pause. */
export function useSearch() {
  const [typed, setTyped] = useState('');
  const [query, setQuery] = useState('');
  useEffect(() => {
    const timer = setTimeout(() => setQuery(typed.trim()), TYPING_MS);
    return () => clearTimeout(timer);
  }, [typed]);
  return { typed, setTyped, query };
}
