import { useRef, useState } from 'react';
import { sameJson } from '../../shared/json.ts';
import { ask, type Find, isRefusal, isUnclear, type Refusal, settled, sought } from '../state/bridge.ts';

/** What a page wants of an answer: `useAnswer(() => part(api.auth.getProfile(), it => it.profile))`. */
export async function part<A, T>(
  request: Promise<A>,
  read: (answer: Exclude<A, Refusal>) => T | null | undefined,
): Promise<T | Refusal> {
  const answer = await ask(request);
  if (isRefusal(answer)) return answer;
  return read(answer as Exclude<A, Refusal>) ?? { success: false, code: 'answer_unreadable' };
}

/** For `find`: whether a new reading shows the change; null when it brought nothing. */
export async function isSo<Held>(again: () => Promise<Held | null>, shows: (now: Held) => boolean) {
  const now = await again();
  return now === null ? null : shows(now);
}

/** For `find` of a change that takes something away: whether a new reading of the list is without it. */
export const isGone = <One>(again: () => Promise<readonly One[] | null>, isIt: (one: One) => boolean) =>
  isSo(again, now => !now.some(isIt));

/**
 * For `find` of what is taken at once, shows later, and would be done twice: as long as it doesn't show, it may still come.
 * That nobody could look stays what it is, since then nothing is sent again.
 */
export async function mayCome(looked: Promise<boolean | null>): Promise<true | null | undefined> {
  const shows = await looked;
  return shows === false ? undefined : shows;
}

/** For `find` of something new: what a new reading of the list has beside those that were there before. */
export async function newIn<One extends object>(
  before: readonly One[] | null | undefined,
  again: () => Promise<readonly One[] | null>,
  isIt: (one: One) => boolean = () => true,
): Promise<One | false | null> {
  const now = await again();
  if (!before || !now) return null;
  // One that was there may say something else by now, such as that it was read.
  const isSameOne = (old: One, one: One) => ('id' in old && 'id' in one ? old.id === one.id : sameJson(old, one));
  return now.find(one => isIt(one) && !before.some(old => isSameOne(old, one))) ?? false;
}

/** Functions are told apart by nothing that stands in them. */
export const isSameWish = (one: readonly unknown[], other: readonly unknown[]) =>
  one.length === other.length &&
  one.every((given, at) => given === other[at] || (typeof given !== 'function' && sameJson(given, other[at])));

/** A change of which nobody could tell whether it was done. */
interface Unsettled {
  wish: readonly unknown[];
  /** Of the first try: it knows how things stood before. */
  find: Find<object | true>;
  refusal: Refusal;
  /** The person asked for it again, and nobody could look then either. */
  isAskedAgain: boolean;
}
let unsettled: readonly Unsettled[] = [];
const MOST_UNSETTLED = 100;

/**
 * For what would be done twice, such as something new: where nobody could tell whether it was done, the same wish looks for
 * it first, and sends it only when it isn't there. Where it still can't be looked for, nothing is sent until the person
 * insists: Core may not tell of it at all.
 */
export async function doneOnce<T, Found extends object | true = never>(
  wish: readonly unknown[],
  work: () => Promise<T>,
  find: Find<Found>,
): Promise<T | Found | Refusal> {
  const first = unsettled.find(one => isSameWish(one.wish, wish));
  const keep = (...now: readonly Unsettled[]) => {
    unsettled = [...unsettled.filter(one => one !== first), ...now].slice(-MOST_UNSETTLED);
  };
  const found = first && (await sought(first.find as Find<Found>));
  if (first && found === null && !first.isAskedAgain) {
    keep({ ...first, isAskedAgain: true });
    return first.refusal;
  }
  if (found) {
    keep();
    return found;
  }
  const answer = await settled(work(), find);
  const isOpen = isRefusal(answer) && isUnclear(answer);
  if (first && found === null && isRefusal(answer)) return answer;
  keep(...(isOpen ? [{ wish, find, refusal: answer, isAskedAgain: false }] : []));
  return answer;
}

/**
 * Something that the person asks for by a button. Where its answer got lost, `find` looks whether it was done all the same,
 * as `doneOnce` has it. The same press again, while it is on its way, is no second wish, and it is on its way until `again` has
 * read anew what shows it.
 */
export function useAction<Args extends unknown[], T, Found extends object | true = never>(
  work: (...args: Args) => Promise<T>,
  find?: (...args: Args) => ReturnType<Find<Found>>,
  again?: () => Promise<unknown>,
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
  const [own] = useState(() => crypto.randomUUID());
  const turn = useRef(0);
  const going = useRef<{ args: Args; done: Promise<Done | null> } | null>(null);
  async function start(args: Args): Promise<Done | null> {
    const mine = ++turn.current;
    setState(held => ({ ...held, isBusy: true, refusal: null }));
    const given = find
      ? await doneOnce(
          [own, ...args],
          () => work(...args),
          () => find(...args),
        )
      : await ask(work(...args));
    const done = isRefusal(given) ? null : (given as Done);
    const reading = again?.();
    // Why it was refused is told at once.
    if (done !== null) await reading;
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
      if (!going.current || !isSameWish(going.current.args, args)) going.current = { args, done: start(args) };
      return going.current.done;
    },
  };
}
