import { useCallback, useEffect, useRef, useState } from 'react';
import { pause, systemClock } from '../../shared/clock.ts';
import { ask, isRefusal, type Refusal } from '../state/bridge.ts';
import { connection, notRead } from '../state/stores.ts';

export interface AskedAnswer<T> {
  /** The last answer; null until there is one. */
  answer: Exclude<T, Refusal> | null;
  /** Why the last request brought nothing; the answer before it stays. */
  refusal: Refusal | null;
  isAsking: boolean;
  /** Asks again, as a button “Try again” does. */
  again(): void;
}
/** One that also hands over what it was answered. */
export interface ReadAnswer<T> extends AskedAnswer<T> {
  /** Null when that brought nothing. */
  again(): Promise<Exclude<T, Refusal> | null>;
}

const UNASKED = { answer: null, refusal: null, isAsking: true };

/**
 * What a page asks the main process when it opens: `useAnswer(() => api.auth.getProfile())`. It asks again when `about`
 * changes, which names what it asks for; a late answer to something else is dropped.
 */
export function useAnswer<T>(request: () => Promise<T>, about: unknown = null): ReadAnswer<T> {
  const [state, setState] = useState<Omit<ReadAnswer<T>, 'again'>>(UNASKED);
  const latest = useRef(request);
  latest.current = request;
  const turn = useRef(0);
  const asked = useRef(about);
  const isMissed = useRef(false);
  const again = useCallback(async () => {
    const mine = ++turn.current;
    isMissed.current = false;
    setState(held => ({ ...held, isAsking: true }));
    const given = await ask(latest.current());
    const answer = isRefusal(given) ? null : (given as Exclude<T, Refusal>);
    if (mine === turn.current) {
      isMissed.current = isRefusal(given);
      if (isRefusal(given)) notRead(given);
      setState(held =>
        isRefusal(given)
          ? { answer: held.answer, refusal: given, isAsking: false }
          : { answer, refusal: null, isAsking: false },
      );
    }
    return answer;
  }, []);
  useEffect(() => {
    // A view that was only out of sight asks again as well, and keeps what it shows meanwhile.
    if (asked.current !== about) setState(held => ({ ...held, answer: null, refusal: null }));
    asked.current = about;
    void again();
    return () => {
      turn.current++;
    };
  }, [again, about]);
  useEffect(() => connection.onChanged(isOnline => void (isOnline && isMissed.current && again())), [again]);
  // It is asked for once this has been drawn: until then, too, what is held belongs to something else.
  return { ...state, ...(asked.current !== about && UNASKED), again };
}

/** Nobody knows yet whether there is something to show. */
export const isComing = ({ answer, refusal }: Pick<AskedAnswer<unknown>, 'answer' | 'refusal'>): boolean =>
  answer === null && refusal === null;

/** Not refused, only not reached: whether there is something to show is unknown, and another try may tell. */
export const isOutOfReach = ({ answer, refusal }: AskedAnswer<unknown>): boolean =>
  answer === null && refusal !== null && (refusal.status ?? 500) >= 500;

/**
 * Whether what adds to a list stands apart from it. An empty one has it in its own place, and until the list is there
 * nobody knows where that will be.
 */
export const isAddedApart = (
  { answer, refusal }: Pick<AskedAnswer<unknown>, 'answer' | 'refusal'>,
  isNone: boolean,
): boolean => (answer === null ? refusal !== null : !isNone);

/** Asks again after a while, and once more after each answer, for as long as that says that something is under way. */
export function useLookAgain(
  { again }: Pick<AskedAnswer<unknown>, 'again'>,
  isUnderWay: boolean,
  afterMs: number,
): void {
  useEffect(() => {
    if (!isUnderWay) return;
    const isOver = new AbortController();
    // Whether it is asking can't be waited for: of an answer that comes before the next picture nothing is seen.
    (async () => {
      for (;;) {
        await pause(systemClock, afterMs, isOver.signal);
        if (isOver.signal.aborted) return;
        await (again() as unknown);
      }
    })();
    return () => isOver.abort();
  }, [isUnderWay, afterMs, again]);
}
