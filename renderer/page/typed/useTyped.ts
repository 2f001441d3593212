/** What was typed, ticked or moved in parts of answers and in forms, which are unmounted out of sight. */
import { useCallback, useMemo, useState } from 'react';
import { systemClock } from '../../../shared/clock.ts';
import type { Reader } from '../../../shared/reading/read.ts';
import { api } from '../../state/bridge.ts';
import { useStore } from '../../state/createStore.ts';
import { session } from '../../state/stores.ts';
import { createTypedValues } from './typed.ts';

const typedValues = createTypedValues({ api, clock: systemClock });
session.onSignedIn(typedValues.enter);
for (const event of ['visibilitychange', 'pagehide']) addEventListener(event, typedValues.flush);

/** Undefined where nothing was typed, or it is forgotten. */
export const typedNow = (runId: string, component: string): unknown => typedValues.get().get(`${runId} ${component}`);

/**
 * Like `useState`, for one component of a run, and kept over a restart: plain data, and never a secret. `read` refuses what
 * an older version has kept otherwise. After a request hand in a function: what was typed since is not lost.
 */
export function useTypedValue<T>(
  runId: string,
  component: string,
  read: Reader<T>,
  initial: T,
): [T, (next: T | ((now: T) => T)) => void] {
  const key = `${runId} ${component}`;
  const held = useStore(typedValues, all => all.get(key));
  const [first] = useState(initial);
  const set = useCallback(
    (next: T | ((now: T) => T)) => {
      const isChange = (given: typeof next): given is (now: T) => T => typeof given === 'function';
      const now = typedValues.get().get(key);
      typedValues.set(key, isChange(next) ? next((now === undefined ? undefined : read(now)) ?? first) : next);
    },
    [key, read, first],
  );
  // The same object for as long as it is: what is worked out from it is not worked out anew.
  const known = useMemo(() => (held === undefined ? undefined : read(held)), [held, read]);
  return [known ?? first, set];
}
