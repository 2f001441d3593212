import { sameJson } from '../../shared/json.ts';
import { isRefusal, type Refusal, settled } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';

interface Wish<Held> {
  part: Partial<Held>;
  /** It is so now; only the answer that tells of it isn't there yet. */
  isDone?: true;
}

export interface ChangesOptions<Held extends object> {
  /** Reads afresh how it is; null when that brought nothing. */
  read(): Promise<Held | null>;
  /** Sends only what was changed. Who must send all of it asks for `whole`, which is read afresh. */
  save(part: Partial<Held>, whole: () => Promise<Held | Refusal>): Promise<unknown>;
}

const NOT_READ: Refusal = { success: false, code: 'not_read' };

/**
 * What the person sets and somebody else keeps, such as switches and choices. A press shows at once. Changes go out one after
 * the other, each upon what is so by then, and what failed goes back to how it is: read anew, never guessed.
 */
export function createChanges<Held extends object>({ read, save }: ChangesOptions<Held>) {
  const state = createStore<{ wishes: readonly Wish<Held>[]; refusal: Refusal | null }>({ wishes: [], refusal: null });
  let line: Promise<unknown> = Promise.resolve();

  async function send(part: Partial<Held>): Promise<Refusal | null> {
    const whole = async (): Promise<Held | Refusal> => {
      const now = await read();
      return now ? { ...now, ...part } : NOT_READ;
    };
    const given = await settled(save(part, whole), async () => {
      const now = await read();
      return now && Object.entries(part).every(([name, value]) => sameJson(now[name as keyof Held], value));
    });
    return isRefusal(given) ? given : null;
  }

  return {
    get: state.get,
    subscribe: state.subscribe,
    /** What was read, with the person's wishes upon it. */
    upon: (answer: Held): Held => Object.assign({}, answer, ...state.get().wishes.map(({ part }) => part)),
    /** An answer has come that tells of all that is done. */
    read: () =>
      state.set(held =>
        held.wishes.some(one => one.isDone) ? { ...held, wishes: held.wishes.filter(one => !one.isDone) } : held,
      ),
    /** Whether it is so now. */
    change(part: Partial<Held>): Promise<boolean> {
      const wish: Wish<Held> = { part };
      state.set(({ wishes }) => ({ wishes: [...wishes, wish], refusal: null }));
      const before = line;
      const turn = (async () => {
        await before;
        const refusal = await send(part);
        // Of several the last word counts, not an earlier one that came late.
        state.set(held => ({
          wishes: held.wishes.flatMap(one => (one !== wish ? one : refusal ? [] : { part, isDone: true as const })),
          refusal: refusal ?? held.refusal,
        }));
        await read();
        return refusal === null;
      })();
      line = turn;
      return turn;
    },
  };
}
