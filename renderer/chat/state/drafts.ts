/**
 * What is written and not sent yet. The main process keeps it, since the browser may lose what was written last. A text
 * that is on its way counts as a draft until Core has it.
 */
import type { Cancel, Clock } from '../../../shared/clock.ts';
import type { WindowApi } from '../../../window-contract/api.ts';
import type { Draft } from '../../../window-contract/requests/chat.ts';
import { ask, isRefusal } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';
import { NEW_CHAT } from '../../state/keptByConversation.ts';

/** Where the first message of a new chat stands once the person has begun another one. */
export const asideOf = (messageId: string) => `new:${messageId}`;
const isAside = (chatId: string) => chatId.startsWith(asideOf(''));

/** The text that comes back stands before what was written since. */
const joined = (...texts: string[]) => texts.filter(one => one.trim() !== '').join('\n\n');
const without = ({ onTheWay }: Draft, id: string) => onTheWay.filter(one => one.id !== id);

export type Message = Draft['onTheWay'][number];

/** How a draft goes out by itself: as a message, or as the answer to a question. With `trouble` only the person can send it. */
export type Waits = 'message' | 'answer' | 'trouble';

interface OwnDraft extends Draft {
  /** Of the text in the field, as long as nobody writes on. */
  readonly waits?: Waits | null;
}

const TELL_AFTER_MS = 100;

export interface DraftsOptions {
  api: { chat: Pick<WindowApi['chat'], 'drafts' | 'keepDraft'> };
  clock: Clock;
}

export type Drafts = ReturnType<typeof createDrafts>;

export function createDrafts({ api, clock }: DraftsOptions) {
  const store = createStore<ReadonlyMap<string, OwnDraft>>(new Map());
  /** Messages whose answer this page still gets. */
  const awaited = new Set<string>();
  /** Those of them that have left the field and wait for their turn. */
  const held = new Set<string>();
  const changed = new Set<string>();
  let account: string | null = null;
  /** Counts them: the same account may come back before its drafts do. */
  let entries = 0;
  let entered = Promise.resolve();
  let cancelTelling: Cancel | null = null;
  let waiting = { of: store.get(), chats: [] as readonly string[] };

  const of = (sessionId: string): OwnDraft => store.get().get(sessionId) ?? { sessionId, text: '', onTheWay: [] };
  function change(sessionId: string, changes: Partial<OwnDraft>) {
    store.set(all => new Map(all).set(sessionId, { ...of(sessionId), ...changes }));
    changed.add(sessionId);
    cancelTelling ??= clock.after(TELL_AFTER_MS, flush);
  }

  /** Tells at once what would be told soon. */
  function flush() {
    cancelTelling?.();
    cancelTelling = null;
    for (const id of account === null ? [] : changed) {
      const { sessionId, text, onTheWay } = of(id);
      void ask(api.chat.keepDraft(account!, { sessionId, text, onTheWay }));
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
      const onTheWay = [...draft.onTheWay, ...(now?.onTheWay ?? [])];
      drafts.set(sessionId, { sessionId, text: joined(draft.text, now?.text ?? ''), onTheWay });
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
      const { text, onTheWay } = of(conversationId);
      awaited.add(id);
      held.add(id);
      change(conversationId, { text: '', onTheWay: [...onTheWay, { id, text }], waits: null });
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
    send(conversationId: string, message: { id: string; text: string }, text = '') {
      awaited.add(message.id);
      held.delete(message.id);
      const { onTheWay } = of(conversationId);
      const at = onTheWay.findIndex(({ id }) => id === message.id);
      // Those that wait behind it stay behind it.
      const next = at < 0 ? [...onTheWay, message] : onTheWay.with(at, message);
      change(conversationId, { text, onTheWay: next, waits: null });
      // A new chat has to come about before the message can leave.
      flush();
    },
    sent(conversationId: string, messageId: string) {
      awaited.delete(messageId);
      held.delete(messageId);
      change(conversationId, { onTheWay: without(of(conversationId), messageId) });
    },
    /** The message could not be sent. What waits behind it comes back as well, since it was meant to follow. */
    giveBack(conversationId: string, messageId: string) {
      awaited.delete(messageId);
      const { text, onTheWay } = of(conversationId);
      const at = onTheWay.findIndex(({ id }) => id === messageId);
      if (at < 0) return;
      const back = onTheWay.filter(({ id }, place) => place === at || (place > at && held.has(id)));
      for (const { id } of back) {
        awaited.delete(id);
        held.delete(id);
      }
      const left = onTheWay.filter(one => !back.includes(one));
      change(conversationId, { text: joined(...back.map(one => one.text), text), onTheWay: left, waits: null });
    },
    /** What was on its way when a page ended, and is neither at Core nor still being sent, comes back. True if any did. */
    async settle(conversationId: string, hasMessage: (messageId: string) => boolean): Promise<boolean> {
      await entered;
      const draft = of(conversationId);
      const left = draft.onTheWay.filter(({ id }) => !awaited.has(id));
      if (left.length === 0) return false;
      const lost = left.filter(({ id }) => !hasMessage(id)).map(({ text }) => text);
      const onTheWay = draft.onTheWay.filter(({ id }) => awaited.has(id));
      change(conversationId, { text: joined(...lost, draft.text), onTheWay });
      return lost.length > 0;
    },
    /** The new chat has got its conversation. */
    move(from: string, to: string) {
      const { text, onTheWay, waits = null } = of(from);
      const there = of(to);
      change(from, { text: '', onTheWay: [], waits: null });
      const isAlone = there.text === '';
      change(to, {
        text: joined(text, there.text),
        onTheWay: [...onTheWay, ...there.onTheWay],
        waits: isAlone ? waits : null,
      });
      // After a crash the text is where the person is.
      flush();
    },
  };
}
