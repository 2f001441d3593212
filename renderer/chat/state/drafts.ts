/** What is written and not sent yet. A text that is on its way counts as a draft until Core has it. */
import { type Reader, readable, record } from '../../../shared/reading/read.ts';
import { text } from '../../../shared/reading/values.ts';
import { createKeptByConversation, type KeptByConversationOptions } from './keptByConversation.ts';

export interface Draft {
  text: string;
  onTheWay: readonly { id: string; text: string }[];
}

const anyText = text(Number.POSITIVE_INFINITY, 0);
const read: Reader<Draft> = record({
  text: anyText,
  onTheWay: readable(record({ id: text(512), text: anyText })),
});

const NONE: Draft = { text: '', onTheWay: [] };

/** The text that comes back stands before what was written since. */
const joined = (...texts: string[]) => texts.filter(one => one.trim() !== '').join('\n\n');

export type Drafts = ReturnType<typeof createDrafts>;

export function createDrafts(options: Pick<KeptByConversationOptions<Draft>, 'kept' | 'clock'>) {
  const store = createKeptByConversation({ ...options, name: 'drafts', read });
  const of = (id: string) => store.of(id) ?? NONE;
  const set = (id: string, draft: Draft) =>
    store.set(id, draft.text === '' && draft.onTheWay.length === 0 ? undefined : draft);
  const without = (draft: Draft, id: string) => draft.onTheWay.filter(one => one.id !== id);
  /** Messages whose answer this page still gets. */
  const awaited = new Set<string>();

  return {
    ...store,
    textOf: (conversationId: string): string => of(conversationId).text,
    write: (conversationId: string, text: string) => set(conversationId, { ...of(conversationId), text }),

    send(conversationId: string, message: { id: string; text: string }) {
      awaited.add(message.id);
      set(conversationId, { text: '', onTheWay: [...of(conversationId).onTheWay, message] });
    },
    sent(conversationId: string, messageId: string) {
      awaited.delete(messageId);
      const draft = of(conversationId);
      set(conversationId, { ...draft, onTheWay: without(draft, messageId) });
    },
    /** The message could not be sent. */
    giveBack(conversationId: string, messageId: string) {
      awaited.delete(messageId);
      const draft = of(conversationId);
      const message = draft.onTheWay.find(one => one.id === messageId);
      if (message) set(conversationId, { text: joined(message.text, draft.text), onTheWay: without(draft, messageId) });
    },
    /** After a restart nobody knows any more whether a message arrived: what Core does not have comes back. */
    settle(conversationId: string, hasMessage: (messageId: string) => boolean) {
      const draft = of(conversationId);
      const left = draft.onTheWay.filter(({ id }) => !awaited.has(id));
      if (left.length === 0) return;
      const lost = left.filter(({ id }) => !hasMessage(id)).map(({ text }) => text);
      const onTheWay = draft.onTheWay.filter(({ id }) => awaited.has(id));
      set(conversationId, { text: joined(...lost, draft.text), onTheWay });
    },
    /** The new chat has got its conversation. */
    move(from: string, to: string) {
      set(to, of(from));
      store.set(from, undefined);
    },
  };
}
