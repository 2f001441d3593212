/**
 * What is written and not sent yet. The main process keeps it, since the browser may lose what was written last. A text
 * that is on its way counts as a draft until Core has it.
 */
import type { Cancel, Clock } from '../../../shared/clock.ts';
import type { WindowApi } from '../../../window-contract/api.ts';
import type { Draft } from '../../../window-contract/requests/chat.ts';
import { type BagHolder, bagNamed } from '../../page/bags.ts';
import { ask, isRefusal } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';
import { NEW_CHAT } from '../../state/keptByConversation.ts';
import { isAside, isConversation } from './places.ts';

/** The text that comes back stands before what was written since. */
const joined = (...texts: string[]) => texts.filter(one => one.trim() !== '').join('\n\n');

export interface Message {
  id: string;
  text: string;
  bags: readonly string[];
}

/** How a draft goes out by itself: as a message, or as the answer to a question. With `trouble` only the person can send it. */
export type Waits = 'message' | 'answer' | 'trouble';

interface OwnDraft extends Pick<Draft, 'sessionId' | 'text'> {
  readonly bags: readonly string[];
  readonly onTheWay: readonly Message[];
  /** Of the text in the field, as long as nobody writes on. */
  readonly waits?: Waits | null;
}

const TELL_AFTER_MS = 100;
/** The same each time: pages compare it. */
const NONE: readonly string[] = [];

export interface DraftsOptions {
  api: { chat: Pick<WindowApi['chat'], 'drafts' | 'keepDraft'> };
  clock: Clock;
  /** Whether there is anything in a bag. */
  isFilled?(bag: string): boolean;
}

export type Drafts = ReturnType<typeof createDrafts>;

export function createDrafts({ api, clock, isFilled = () => true }: DraftsOptions) {
  const store = createStore<ReadonlyMap<string, OwnDraft>>(new Map());
  /** Messages whose answer this page still gets. */
  const awaited = new Set<string>();
  /** Those of them that have left the field and wait for their turn. */
  const held = new Set<string>();
  const changed = new Set<string>();
  /** Bags of messages that have arrived. */
  const sentIn = new Map<string, string>();
  let account: string | null = null;
  /** Counts them: the same account may come back before its drafts do. */
  let entries = 0;
  let entered = Promise.resolve();
  let cancelTelling: Cancel | null = null;
  let waiting = { of: store.get(), chats: [] as readonly string[] };

  const of = (sessionId: string): OwnDraft =>
    store.get().get(sessionId) ?? { sessionId, text: '', bags: NONE, onTheWay: [] };
  const without = (sessionId: string, id: string) => of(sessionId).onTheWay.filter(one => one.id !== id);
  function change(sessionId: string, changes: Partial<OwnDraft>) {
    store.set(all => new Map(all).set(sessionId, { ...of(sessionId), ...changes }));
    changed.add(sessionId);
    cancelTelling ??= clock.after(TELL_AFTER_MS, flush);
  }

  /** Where what is added to the message of a chat lies. */
  function bagFor(conversationId: string): string {
    const { bags } = of(conversationId);
    const bag = bags.at(-1) ?? bagNamed(crypto.randomUUID());
    if (bags.length === 0) change(conversationId, { bags: [bag] });
    return bag;
  }
  function holderOf(bag: string): BagHolder | null {
    for (const { sessionId, bags, onTheWay } of store.get().values()) {
      const held = [bags, ...onTheWay.map(one => one.bags)].find(some => some.includes(bag));
      const conversationId = isConversation(sessionId) ? sessionId : null;
      if (held) return { conversationId, bags: held };
    }
    return null;
  }

  /** Tells at once what would be told soon. */
  function flush() {
    cancelTelling?.();
    cancelTelling = null;
    for (const id of account === null ? [] : changed) {
      const { sessionId, text, bags, onTheWay } = of(id);
      const left = onTheWay.map(one => ({ ...one, bags: [...one.bags] }));
      void ask(api.chat.keepDraft(account!, { sessionId, text, bags: bags.filter(isFilled), onTheWay: left }));
    }
    changed.clear();
  }

  async function readKept(name: string) {
    const entry = entries;
    const kept = await ask(api.chat.drafts(name));
    if (entry !== entries || isRefusal(kept)) return;
    const written = store.get();
    const drafts = new Map(written);
    for (const draft of kept) {
      // Its chat never came about.
      const sessionId = isAside(draft.sessionId) ? NEW_CHAT : draft.sessionId;
      // Somebody may have begun to write in the meantime.
      const now = drafts.get(sessionId);
      const left = draft.onTheWay.map(one => ({ ...one, bags: one.bags ?? [bagNamed(one.id)] }));
      drafts.set(sessionId, {
        sessionId,
        text: joined(draft.text, now?.text ?? ''),
        bags: [...(draft.bags ?? []), ...(now?.bags ?? [])],
        onTheWay: [...left, ...(now?.onTheWay ?? [])],
      });
      if (sessionId !== draft.sessionId) for (const id of [sessionId, draft.sessionId]) changed.add(id);
    }
    store.set(drafts);
    if (changed.size > 0) flush();
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    flush,
    /** Resolves once what was kept is there. */
    ready: (): Promise<void> => entered,
    textOf: (conversationId: string): string => of(conversationId).text,
    bagsOf: (conversationId: string): readonly string[] => of(conversationId).bags,
    bagsWith: (conversationId: string, messageId: string): readonly string[] =>
      of(conversationId).onTheWay.find(({ id }) => id === messageId)?.bags ?? [],
    bagFor,
    /** For what is chosen in a box: where it comes to, though the chat may be another or the message gone by then. */
    markField(conversationId: string): () => string {
      const bag = bagFor(conversationId);
      return () => {
        const now = [...store.get().values()].find(({ bags }) => bags.includes(bag));
        return now ? bag : bagFor(holderOf(bag)?.conversationId ?? sentIn.get(bag) ?? conversationId);
      };
    },
    holderOf,
    write: (conversationId: string, text: string) => change(conversationId, { text, waits: null }),

    /** Chats in which something waits. Asked with each word of an answer. */
    waiting(): readonly string[] {
      const all = store.get();
      const isIn = ([, { waits, onTheWay }]: [string, OwnDraft]) => waits || onTheWay.some(({ id }) => held.has(id));
      if (waiting.of !== all) waiting = { of: all, chats: [...all].filter(isIn).map(([id]) => id) };
      return waiting.chats;
    },
    /** The text stays in the field until all of the message can go. */
    wait: (conversationId: string, waits: Waits | null) => change(conversationId, { waits }),
    /** Takes the text out of the field, as a message that waits for its turn. */
    hold(conversationId: string, id: string) {
      const { text, bags, onTheWay } = of(conversationId);
      awaited.add(id);
      held.add(id);
      change(conversationId, { text: '', bags: [], onTheWay: [...onTheWay, { id, text, bags }], waits: null });
      flush();
    },
    /** Those of a chat, in the order in which they were sent. */
    heldIn: (conversationId: string): readonly Message[] =>
      held.size > 0 ? of(conversationId).onTheWay.filter(({ id }) => held.has(id)) : [],

    /** What this account left comes back; there is nothing while nobody is signed in. */
    enter(next: string | null) {
      flush();
      account = next;
      entries++;
      // What is answered from now on finds nobody who asked.
      awaited.clear();
      held.clear();
      sentIn.clear();
      store.set(new Map());
      entered = next === null ? Promise.resolve() : readKept(next);
    },

    isAwaited: (messageId: string): boolean => awaited.has(messageId),
    /** It went into an answer, and counts as on its way until that is there. */
    added(messageId: string) {
      awaited.add(messageId);
      held.delete(messageId);
      store.set(all => new Map(all));
    },
    /** What was on its way when the last page ended. */
    leftIn: (conversationId: string): readonly Message[] =>
      of(conversationId).onTheWay.filter(({ id }) => !awaited.has(id)),
    /** With all that lies in the field, or with the words alone. */
    send(conversationId: string, { id, text }: { id: string; text: string }, isTyped = true) {
      const message = { id, text, bags: isTyped ? of(conversationId).bags : [] };
      awaited.add(message.id);
      held.delete(message.id);
      const { onTheWay } = of(conversationId);
      const at = onTheWay.findIndex(({ id }) => id === message.id);
      // Those that wait behind it stay behind it.
      const next = at < 0 ? [...onTheWay, message] : onTheWay;
      change(conversationId, { ...(isTyped && { text: '', bags: [] }), onTheWay: next, waits: null });
      // A new chat has to come about before the message can leave.
      flush();
    },
    sent(conversationId: string, messageId: string) {
      awaited.delete(messageId);
      held.delete(messageId);
      for (const bag of of(conversationId).onTheWay.find(({ id }) => id === messageId)?.bags ?? []) {
        sentIn.set(bag, conversationId);
      }
      change(conversationId, { onTheWay: without(conversationId, messageId) });
    },
    /** The message could not be sent. What waits behind it comes back as well, since it was meant to follow. */
    giveBack(conversationId: string, messageId: string) {
      awaited.delete(messageId);
      const { text, bags, onTheWay } = of(conversationId);
      const at = onTheWay.findIndex(({ id }) => id === messageId);
      if (at < 0) return;
      const back = onTheWay.filter(({ id }, place) => place === at || (place > at && held.has(id)));
      for (const { id } of back) {
        awaited.delete(id);
        held.delete(id);
      }
      const left = onTheWay.filter(one => !back.includes(one));
      change(conversationId, {
        text: joined(...back.map(one => one.text), text),
        bags: [...back.flatMap(one => one.bags), ...bags],
        onTheWay: left,
        waits: null,
      });
    },
    /** What was on its way when a page ended, and is neither at Core nor still being sent, comes back. True if any did. */
    async settle(conversationId: string, hasMessage: (messageId: string) => boolean): Promise<boolean> {
      await entered;
      const draft = of(conversationId);
      const left = draft.onTheWay.filter(({ id }) => !awaited.has(id));
      if (left.length === 0) return false;
      const lost = left.filter(({ id }) => !hasMessage(id));
      change(conversationId, {
        text: joined(...lost.map(({ text }) => text), draft.text),
        bags: [...lost.flatMap(({ bags }) => bags), ...draft.bags],
        onTheWay: draft.onTheWay.filter(({ id }) => awaited.has(id)),
      });
      return lost.length > 0;
    },
    /** The new chat has got its conversation. */
    move(from: string, to: string) {
      const { text, bags, onTheWay, waits = null } = of(from);
      const there = of(to);
      change(from, { text: '', bags: [], onTheWay: [], waits: null });
      const isAlone = there.text === '';
      change(to, {
        text: joined(text, there.text),
        bags: [...bags, ...there.bags],
        onTheWay: [...onTheWay, ...there.onTheWay],
        waits: isAlone ? waits : null,
      });
      // After a crash the text is where the person is.
      flush();
    },
  };
}
