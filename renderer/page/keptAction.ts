import { ask, type Find, isRefusal, type Refusal } from '../state/bridge.ts';
import { createStore, useStore } from '../state/createStore.ts';
import { doneOnce } from './answers.ts';

interface KeptAction {
  isBusy: boolean;
  /** Of the last try that was not refused. */
  answer: unknown;
  /** Of the last try. */
  refusal: Refusal | null;
}
const NOT_YET: KeptAction = { isBusy: false, answer: null, refusal: null };
const MOST_KEPT = 500;

const kept = createStore<Readonly<Record<string, KeptAction>>>({});

const keep = (name: string, state: KeptAction) =>
  kept.set(({ [name]: _, ...others }) => ({
    ...Object.fromEntries(Object.entries(others).slice(-MOST_KEPT)),
    [name]: state,
  }));

/** Somebody else tells how it ended: nobody may be waiting for it any more, or it was done elsewhere. */
export const keepAnswer = (name: string, answer: unknown) => keep(name, { isBusy: false, answer, refusal: null });

/**
 * Something that can be done once, by a button in a row that may be out of sight when it is done: what became of it is
 * known by its name, not by the row, so that nobody does it twice. `find` is that of `doneOnce`.
 */
export function useKeptAction<Args extends unknown[], T, Found extends object | true = never>(
  name: string,
  work: (...args: Args) => Promise<T>,
  find?: (...args: Args) => ReturnType<Find<Found>>,
) {
  type Done = Exclude<T, Refusal> | Found;
  const state = useStore(kept, held => held[name] ?? NOT_YET);
  return {
    isBusy: state.isBusy,
    answer: state.answer as Done | null,
    refusal: state.refusal,
    async run(...args: Args): Promise<void> {
      const before = kept.get()[name] ?? NOT_YET;
      if (before.isBusy) return;
      const mine: KeptAction = { ...before, isBusy: true, refusal: null };
      keep(name, mine);
      const given = find
        ? await doneOnce(
            [name, ...args],
            () => work(...args),
            () => find(...args),
          )
        : await ask(work(...args));
      // Somebody may have told how it ended.
      if (kept.get()[name] !== mine) return;
      const refusal = isRefusal(given) ? given : null;
      kept.set(held => ({ ...held, [name]: { isBusy: false, answer: refusal ? before.answer : given, refusal } }));
    },
  };
}
