import { createStore } from '../state/createStore.ts';

/**
 * Files and whatever else goes along with a message lie in a bag, which is made with the message. A file that takes its
 * time comes into its bag wherever that is by then, so nothing is ever moved.
 */
const PREFIX = 'bag:';

/** What an earlier version kept of a message lies in the bag that is named after it, too. */
export const bagNamed = (id: string): string => PREFIX + id;
export const isBag = (name: string): boolean => name.startsWith(PREFIX);

/**
 * Files for the bags of messages that come back: from elsewhere, where Core has them already, or from the page before. Whoever
 * keeps files takes them in.
 */
export const returnedFiles = createStore<ReadonlyMap<string, readonly unknown[]>>(new Map());

/** Who has a bag by now. */
export interface BagHolder {
  /** Null until the new chat has got one. */
  conversationId: string | null;
  /** All bags of the same message. */
  bags: readonly string[];
}
