/** What the features have offered, for whoever draws it. `frame/offers.ts` fills it: what a chat needs first, then all the rest. */
import { createStore, useStore } from '../state/createStore.ts';
import { hasRunner } from './hasRunner.ts';
import type { Offers, View, Watch } from './slots.ts';

export type AddedView = View & Required<Pick<View, 'add'>>;

interface All extends Required<Offers> {
  /** Every feature has offered what it has. */
  isWhole: boolean;
  /** Only what a chat needs is there, and nothing more will come to this page. */
  hasFailed: boolean;
}

const SLOTS: Required<Offers> = {
  views: [],
  places: [],
  settings: [],
  answerParts: [],
  artifactParts: [],
  attachments: [],
  chatActions: [],
  starts: [],
};
const NOTHING: All = { ...SLOTS, isWhole: false, hasFailed: false };

const changes = createStore({ count: 0 });
/** Something that was offered says that it has changed, or more was offered. */
export const onOffered = changes.subscribe;
const changed = () => changes.set(({ count }) => ({ count: count + 1 }));

export let offered: All = NOTHING;

/** `isWhole`: nothing comes after it. */
export function offer(more: readonly Offers[], isWhole = offered.isWhole) {
  const slots = Object.keys(SLOTS) as (keyof Offers)[];
  const joined = slots.map(slot => [slot, [...offered[slot], ...more.flatMap<unknown>(one => one[slot] ?? [])]]);
  offered = { ...offered, ...Object.fromEntries(joined), isWhole };
  changed();
  for (const { watch } of more.flatMap(one => Object.values(one).flat() as { watch?: Watch }[])) watch?.(changed);
}

export function offersFailed() {
  offered = { ...offered, hasFailed: true };
  changed();
}

export const viewOf = (kind: string) => offered.views.find(view => view.kind === kind);

/** What the person can open in the pane, in its order. */
export const addedIn = ({ views }: Pick<Offers, 'views'>): readonly AddedView[] =>
  (views ?? [])
    .filter((view): view is AddedView => view.add !== undefined && (hasRunner || view.add.of !== 'folder'))
    .toSorted((a, b) => a.add.at - b.add.at);

/** For who only looks up what there is: drawn again when more of it comes. */
export const useOffers = (): All => useStore(changes, () => offered);

/** For who draws what was offered: again whenever one of the features says that something about it has changed. */
export function useOffered(): All {
  useStore(changes, ({ count }) => count);
  return offered;
}
