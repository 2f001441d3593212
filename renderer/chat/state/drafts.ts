/**
 * What is written and not sent yet. The main process keeps it, since the browser may lose what was written last. A text
 * that is on its way counts as a draft until Core has it.
 */
import type { Cancel, Clock } from '../../../shared/clock.ts';
import type { WindowApi } from '../../../window-contract/api.ts';
import type { Draft } from '../../../window-contract/requests/chat.ts';
import { ask, isRefusal } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';

/** The text that comes back stands before what was written since. */
const joined = (...texts: string[]) => texts.filter(one => one.trim() !== '').join('\n\n');
const without = ({ onTheWay }: Draft, id: string) => onTheWay.filter(one => one.id !== id);

const TELL_AFTER_MS = 100;

export interface DraftsOptions {
  api: { chat: Pick<WindowApi['chat'], 'drafts' | 'keepDraft'> };
  clock: Clock;
}

export type Drafts = ReturnType<typeof createDrafts>;

export function createDrafts({ api, clock }: DraftsOptions) {
  const store = createStore<ReadonlyMap<string, Draft>>(new Map());
  /** Messages whose answer this page still gets. */
  const awaited = new Set<string>();
  const changed = new Set<string>();
  let account: string | null = null;
  /** Counts them: the same account may come back before its drafts do. */
  let entries = 0;
  let entered = Promise.resolve();
  let cancelTelling: Cancel | null = null;

  const of = (sessionId: string): Draft => store.get().get(sessionId) ?? { sessionId, text: '', onTheWay: [] };
  function change(sessionId: string, changes: Partial<Draft>) {
    store.set(held => new Map(held).set(sessionId, { ...of(sessionId), ...changes }));
    changed.add(sessionId);
    cancelTelling ??= clock.after(TELL_AFTER_MS, flush);
  }

  /** Tells at once what would be told soon. */
  function flush() {
    cancelTelling?.();
    cancelTelling = null;
    if (account !== null) for (const sessionId of changed) void ask(api.chat.keepDraft(account, of(sessionId)));
    changed.clear();
  }

  async function readKept(name: string) {
    const entry = entries;
    const kept = await ask(api.chat.drafts(name));
    if (entry !== entries || isRefusal(kept)) return;
    const held = store.get();
    const drafts = new Map(held);
    for (const draft of kept) {
      // Somebody may have begun to write in the meantime.
      const now = held.get(draft.sessionId);
      const onTheWay = [...draft.onTheWay, ...(now?.onTheWay ?? [])];
      drafts.set(draft.sessionId, { ...draft, text: joined(draft.text, now?.text ?? ''), onTheWay });
    }
    store.set(drafts);
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    flush,
    /** Resolves once what was kept is there. */
    ready: (): Promise<void> => entered,
    textOf: (conversationId: string): string => of(conversationId).text,
    write: (conversationId: string, text: string) => change(conversationId, { text }),

    /** What this account left comes back; there is nothing while nobody is signed in. */
    enter(next: string | null) {
      flush();
      account = next;
      entries++;
      store.set(new Map());
      entered = next === null ? Promise.resolve() : readKept(next);
    },

    isAwaited: (messageId: string): boolean => awaited.has(messageId),
    send(conversationId: string, message: { id: string; text: string }, text = '') {
      awaited.add(message.id);
      change(conversationId, { text, onTheWay: [...without(of(conversationId), message.id), message] });
      // A new chat has to come about before the message can leave.
      flush();
    },
    sent(conversationId: string, messageId: string) {
      awaited.delete(messageId);
      change(conversationId, { onTheWay: without(of(conversationId), messageId) });
    },
    /** The message could not be sent. */
    giveBack(conversationId: string, messageId: string) {
      awaited.delete(messageId);
      const draft = of(conversationId);
      const message = draft.onTheWay.find(one => one.id === messageId);
      if (!message) return;
      change(conversationId, { text: joined(message.text, draft.text), onTheWay: without(draft, messageId) });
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
      const { text, onTheWay } = of(from);
      change(from, { text: '', onTheWay: [] });
      change(to, { text: joined(text, of(to).text), onTheWay: [...onTheWay, ...of(to).onTheWay] });
      // After a crash the text is where the person is.
      flush();
    },
  };
}
