import type { ReadAnswer } from '../../page/useAnswer.ts';
import { ask, isRefusal, type Refusal } from '../../state/bridge.ts';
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
  const NOTHING: State<T> = { answer: null, refusal: null, isAsking: false };
  const state = createStore(NOTHING);
  let turn = 0;

  async function look(): Promise<void> {
    const mine = ++turn;
    state.set(held => ({ ...held, isAsking: true }));
    const { answer, refusal } = await request();
    if (mine !== turn) return;
    const isOff = refusal?.status === 404;
    state.set(held => ({ answer: answer ?? (isOff ? null : held.answer), refusal, isAsking: false }));
  }

  session.onIdentity(({ phase }) => {
    turn++;
    state.set(NOTHING);
    if (phase === 'signedIn') void look();
  });

  // Who began without a network sees it once there is one.
  connection.onChanged(isOnline => {
    const { refusal } = state.get();
    if (isOnline && refusal && refusal.status !== 404) void look();
  });

  return {
    get: state.get,
    subscribe: state.subscribe,
    look,
    /** Core has it for this account. */
    isThere: (): boolean => {
      const { answer, refusal } = state.get();
      return answer !== null || (refusal !== null && refusal.status !== 404);
    },
    /** Shown once Core has it: then all of it is read anew. */
    async changing<A>(change: Promise<A>): Promise<A | Refusal> {
      const answer = await ask(change);
      await look();
      return answer;
    },
    use: (): ReadAnswer<T> => {
      const held = useStore(state, now => now);
      return {
        ...held,
        answer: held.answer as ReadAnswer<T>['answer'],
        async again() {
          await look();
          const { answer, refusal } = state.get();
          return refusal ? null : (answer as ReadAnswer<T>['answer']);
        },
      };
    },
  };
}

export const lookedAnswer = <T>(answer: T | Refusal): LookedAnswer<T> =>
  isRefusal(answer) ? { answer: null, refusal: answer } : { answer: answer as T, refusal: null };
