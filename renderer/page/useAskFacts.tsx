import { type ReactNode, Suspense, useEffect, useState } from 'react';
import type { Ask } from './slots.ts';

/** Inside a `Suspense` it comes to life once all that stands beside it is drawn. */
function OnceShown({ run }: { run(): void }) {
  useEffect(run);
  return null;
}

/** What a question tells and wants besides its words. It may have to load: until `isShown`, nobody can have read it. */
export function useAskFacts(ask: Ask): { facts: ReactNode; isShown: boolean } {
  const { Fields } = ask;
  const [isThere, setThere] = useState(false);
  const [isComing, setComing] = useState(false);
  if (!Fields) return { facts: null, isShown: true };
  const facts = (
    <Suspense>
      <Fields ask={ask} onComing={setComing} />
      <OnceShown run={() => setThere(true)} />
    </Suspense>
  );
  return { facts, isShown: isThere && !isComing };
}
