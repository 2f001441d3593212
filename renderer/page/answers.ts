import { useRef, useState } from 'react';
import { ask, isRefusal, type Refusal } from '../state/bridge.ts';

/** What a page wants of an answer: `useAnswer(() => part(api.auth.getProfile(), it => it.profile))`. */
export async function part<A, T>(
  request: Promise<A>,
  read: (answer: Exclude<A, Refusal>) => T | null | undefined,
): Promise<T | Refusal> {
  const answer = await ask(request);
  if (isRefusal(answer)) return answer;
  return read(answer as Exclude<A, Refusal>) ?? { success: false, code: 'answer_unreadable' };
}

/** Something that the person asks for by a button. */
export function useAction<Args extends unknown[], T>(work: (...args: Args) => Promise<T>) {
  type Done = Exclude<T, Refusal>;
  interface State {
    isBusy: boolean;
    /** Of the last try that was not refused. */
    answer: Done | null;
    /** Of the last try. */
    refusal: Refusal | null;
  }
  const [state, setState] = useState<State>({ isBusy: false, answer: null, refusal: null });
  const turn = useRef(0);
  return {
    ...state,
    /** Null when it was refused. */
    async run(...args: Args): Promise<Done | null> {
      const mine = ++turn.current;
      setState(held => ({ ...held, isBusy: true, refusal: null }));
      const given = await ask(work(...args));
      const done = isRefusal(given) ? null : (given as Done);
      if (mine === turn.current) {
        setState(held => ({ isBusy: false, answer: done ?? held.answer, refusal: isRefusal(given) ? given : null }));
      }
      return done;
    },
  };
}
