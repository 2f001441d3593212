import type { ReadAnswer } from '../../page/useAnswer.ts';
import { isRefusal, type Refusal, settled } from '../../state/bridge.ts';
import { createStore, useStore } from '../../state/createStore.ts';
import { connection, session } from '../../state/stores.ts';

export interface LookedAnswer<T> {
  answer: T | null;
  /** Why it is not whole, or not there. */
  refusal: Refusal | null;
}
interface State<T> extends LookedAnswer<T> {
  isAsking: boolean;
}

/**
 * What Core keeps for the person who is signed in, shared by all places that show it. A late answer never covers a newer
 * one, and what was known stays while Core is away.
 */
export function createFollowedAnswer<T extends object>(request: () => Promise<LookedAnswer<T>>) {
  const state = createStore<State<T>>({ answer: null, refusal: null, isAsking: false });
  let turn = 0;

  /** Gives what it was told, also when a newer look is on its way by then. */
  async function look(): Promise<LookedAnswer<T>> {
    const mine = ++turn;
    state.set(held => ({ ...held, isAsking: true }));
    const told = await request();
    if (mine === turn) {
      const { answer, refusal } = told;
      const isOff = refusal?.status === 404;
      state.set(held => ({ answer: answer ?? (isOff ? null : held.answer), refusal, isAsking: false }));
    }
    return told;
  }
  async function lookWhole(): Promise<T | null> {
    const { answer, refusal } = await look();
    return refusal ? null : answer;
  }

  session.onSignedIn(() => void look());

  // Who began without a network sees it once there is one.
  connection.onChanged(isOnline => {
    const { refusal } = state.get();
    if (isOnline && refusal && refusal.status !== 404) void look();
  });

  return {
    get: state.get,
    subscribe: state.subscribe,
    look,
    /** Null unless all of it could be read. */
    lookWhole,
    /** Core has it for this account. */
    isThere: (): boolean => {
      const { answer, refusal } = state.get();
      return answer !== null || (refusal !== null && refusal.status !== 404);
    },
    /**
     * Shown once Core has it: then all of it is read anew. `isDone` tells from that whether it was done although the answer
     * was lost; null where it can't be told.
     */
    async changing<A>(change: Promise<A>, isDone: (now: T) => boolean | null): Promise<A | true | Refusal> {
      let isRead = false;
      const answer = await settled<A, true>(change, async () => {
        isRead = true;
        const now = await lookWhole();
        return now && isDone(now);
      });
      if (!isRead) await look();
      return answer;
    },
    use: (): ReadAnswer<T> => {
      const held = useStore(state, now => now);
      return {
        ...held,
        answer: held.answer as ReadAnswer<T>['answer'],
        again: lookWhole as ReadAnswer<T>['again'],
      };
    },
  };
}

export const lookedAnswer = <T>(answer: T | Refusal): LookedAnswer<T> =>
  isRefusal(answer) ? { answer: null, refusal: answer } : { answer: answer as T, refusal: null };
