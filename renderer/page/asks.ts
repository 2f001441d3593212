/** What waits for the person, what they are told, and what goes on beside the answers. All stand on the message field of their chat. */
import { createStore, useStore } from '../state/createStore.ts';
import type { Ask, OngoingWork } from './slots.ts';

type Named = Pick<Ask, 'id' | 'of' | 'shared'>;
/** The question itself. What was answered, or is being answered, counts for no other one in its place. */
export const questionKey = ({ id, of, shared = id }: Named): string => (of === undefined ? shared : `${shared} ${of}`);

function createPile<T extends Named>(inOrder: (list: readonly T[]) => readonly T[]) {
  /** `moves` counts how often one came or went, or another took its place. */
  const store = createStore<{ list: readonly T[]; moves: number }>({ list: [], moves: 0 });
  return {
    get: store.get,
    subscribe: store.subscribe,
    /** The same id again changes it in its place. */
    put: (one: T) =>
      store.set(({ list, moves }) => {
        const at = list.findIndex(({ id }) => id === one.id);
        if (at < 0) return { list: inOrder([...list, one]), moves: moves + 1 };
        const isOther = questionKey(list[at]!) !== questionKey(one);
        return { list: inOrder(list.with(at, one)), moves: isOther ? moves + 1 : moves };
      }),
    drop: (id: string) =>
      store.set(held => {
        const list = held.list.filter(one => one.id !== id);
        return list.length === held.list.length ? held : { list, moves: held.moves + 1 };
      }),
  };
}

const oldestFirst = (list: readonly Ask[]) => list.toSorted((a, b) => a.since - b.since);
export const asks = createPile<Ask>(oldestFirst);
/** For `of`, where a person can bring the same question up again: once it was answered it is another one. */
export const whileAsked = (id: string): string => asks.get().list.find(one => one.id === id)?.of ?? crypto.randomUUID();
/** Only told: nothing waits for an answer, so it is nobody's turn, and no question has to stand behind it. */
export const notices = createPile<Ask>(oldestFirst);
export const ongoingWork = createPile<OngoingWork>(list => list);

/** Of several questions of a chat the one that the person has just chosen elsewhere: it is shown there first. */
export const chosenAsk = createStore<{ id: string | null }>({ id: null });

const canBeDecided = ({ choices, Fields }: Ask) => choices.length > 0 || Fields !== undefined;

/** The same for all that ask one thing; undefined for what is asked only once. */
const sameKey = ({ shared, topic, chat }: Ask): string | undefined =>
  shared ?? (topic && chat !== null ? `${topic} ${chat}` : undefined);

/** Without what an earlier one asks already. */
function withoutRepeats(list: readonly Ask[]): readonly Ask[] {
  const told = new Set<string>();
  return list.filter(ask => {
    const key = sameKey(ask);
    if (key === undefined) return true;
    const isNews = !told.has(key);
    told.add(key);
    return isNews;
  });
}

/** Those on the field of a chat. One that only says that something waits gives way to the one that asks for it. */
export function asksOf(list: readonly Ask[], chat: string): readonly Ask[] {
  const own = withoutRepeats(list.filter(ask => ask.chat === chat && (!ask.isInAnswer || canBeDecided(ask))));
  const decidable = own.filter(canBeDecided);
  return decidable.length > 0 ? decidable : own.slice(0, 1);
}

/** Each thing once, for who looks at all chats: what only says that something waits is left out beside what asks for it. */
export function withoutEchoes(list: readonly Ask[]): readonly Ask[] {
  const told = new Set(list.filter(canBeDecided).map(({ chat }) => chat));
  return withoutRepeats(list).filter(ask => {
    if (canBeDecided(ask) || ask.chat === null) return true;
    const isNews = !told.has(ask.chat);
    told.add(ask.chat);
    return isNews;
  });
}

/** Whether anything waits that the open chat doesn't ask, for the way to all of it. What is asked in no chat counts too. */
export const useOthersWait = (open: string | null): boolean =>
  useStore(asks, ({ list }) => list.some(({ chat }) => chat === null || chat !== open));
