import { useRef, useState } from 'react';
import { sameJson } from '../../shared/json.ts';
import { ask, isRefusal, type Refusal, settled } from '../state/bridge.ts';

/** What a page wants of an answer: `useAnswer(() => part(api.auth.getProfile(), it => it.profile))`. */
export async function part<A, T>(
  request: Promise<A>,
  read: (answer: Exclude<A, Refusal>) => T | null | undefined,
): Promise<T | Refusal> {
  const answer = await ask(request);
  if (isRefusal(answer)) return answer;
  return read(answer as Exclude<A, Refusal>) ?? { success: false, code: 'answer_unreadable' };
}

/** For `find` of a change that takes something away: whether a new reading of the list is without it. */
export async function isGone<One>(again: () => Promise<readonly One[] | null>, isIt: (one: One) => boolean) {
  const now = await again();
  return now && !now.some(isIt);
}

/**
 * Something that the person asks for by a button. Where its answer got lost, `find` looks whether it was done all the same,
 * as `settled` has it. The same press again, while it is on its way, is no second wish.
 */
export function useAction<Args extends unknown[], T, Found extends object | true = never>(
  work: (...args: Args) => Promise<T>,
  find?: (...args: Args) => Promise<Found | false | null>,
) {
  type Done = Exclude<T, Refusal> | Found;
  interface State {
    isBusy: boolean;
    /** Of the last try that was not refused. */
    answer: Done | null;
    /** Of the last try. */
    refusal: Refusal | null;
  }
  const [state, setState] = useState<State>({ isBusy: false, answer: null, refusal: null });
  const turn = useRef(0);
  const going = useRef<{ args: Args; done: Promise<Done | null> } | null>(null);
  async function start(args: Args): Promise<Done | null> {
    const mine = ++turn.current;
    setState(held => ({ ...held, isBusy: true, refusal: null }));
    const given = await settled(work(...args), find && (() => find(...args)));
    const done = isRefusal(given) ? null : (given as Done);
    if (mine === turn.current) {
      going.current = null;
      setState(held => ({ isBusy: false, answer: done ?? held.answer, refusal: isRefusal(given) ? given : null }));
    }
    return done;
  }
  return {
    ...state,
    /** Null when it was refused. */
    run(...args: Args): Promise<Done | null> {
      if (!going.current || !sameJson(going.current.args, args)) going.current = { args, done: start(args) };
      return going.current.done;
    },
  };
}
