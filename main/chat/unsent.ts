/**
 * What people wrote here and Core does not have: drafts, and messages on their way. All of it outlives the process,
 * however that ends. It belongs to whoever wrote it, and waits for them while somebody else is signed in.
 */
import type { Cancel, Clock } from '../../shared/clock.ts';
import { ifReads, isRecord, own, type Read, readable, record } from '../../shared/reading/read.ts';
import { any, object, text } from '../../shared/reading/values.ts';
import { type Draft, readDraft } from '../../window-contract/requests/chat.ts';
import type { KeyValueStore } from '../shared/stores/keyValueStore.ts';

const readMessage = record({
  sessionId: text(),
  text: text(undefined, 0),
  attachments: readable(any),
  choices: object,
  // The same each time that it is sent: Core takes it once.
  clientMessageId: text(),
  runId: text(),
  assistantMessageId: text(),
  // Of a message that the person sent elsewhere: only its own sender knows when it may go.
  origin: ifReads(text(64)),
  // Why such a message did not go, until its chat is opened: then the text comes back to the field.
  refusal: ifReads(object),
});
export type UnsentMessage = Read<typeof readMessage>;

const readDrafts = readable(readDraft);
const readMessages = readable(readMessage);

const NEWEST_DRAFTS = 200;
const WRITE_DRAFTS_AFTER_MS = 1_000;
/** Bytes of files are not written once more: after the end of the process such a message comes back to the composer. */
const holdsBytes = (attachment: unknown) => isRecord(attachment) && Boolean(own(attachment, 'base64'));

export interface UnsentOptions {
  store: Pick<KeyValueStore, 'get' | 'set' | 'delete'>;
  /** Empty when nobody is signed in. */
  account(): string;
  clock: Clock;
}

export type UnsentMessages = ReturnType<typeof createUnsentMessages>;

export function createUnsentMessages({ store, account, clock }: UnsentOptions) {
  const drafts = new Map<string, Map<string, Draft>>();
  const unwritten = new Set<string>();
  let cancelWriting: Cancel | null = null;
  let isClosed = false;

  function write(key: string, entries: readonly unknown[]) {
    if (entries.length > 0) store.set(key, entries);
    else store.delete(key);
  }

  function draftsOf(of: string): Map<string, Draft> {
    let held = drafts.get(of);
    if (!held) {
      held = new Map((readDrafts(store.get(`drafts.${of}`)) ?? []).map(draft => [draft.sessionId, draft]));
      drafts.set(of, held);
    }
    return held;
  }
  function writeDrafts() {
    cancelWriting?.();
    cancelWriting = null;
    for (const of of unwritten) write(`drafts.${of}`, [...draftsOf(of).values()].slice(-NEWEST_DRAFTS));
    unwritten.clear();
  }

  /** Those with bytes, by id. */
  const unwrittenMessages = new Map<string, { of: string; message: UnsentMessage }>();
  const messagesOf = (of: string) => readMessages(store.get(`messages.${of}`)) ?? [];
  const without = (of: string, id: string) => messagesOf(of).filter(one => one.clientMessageId !== id);
  const letGo = (clientMessageId: string, of = account()): void => {
    if (!unwrittenMessages.delete(clientMessageId) && !isClosed) write(`messages.${of}`, without(of, clientMessageId));
  };

  return {
    account,
    drafts: (of: string): Draft[] => [...draftsOf(of).values()],
    /** An empty one is forgotten. */
    keepDraft(of: string, draft: Draft): void {
      const held = draftsOf(of);
      const wholeIn = ({ onTheWay, bags = [], files = [], sent = [] }: Draft) => [
        ...[...onTheWay, ...files].map(({ id }) => id),
        ...bags,
        // It is on its way later on, under the same id, and must not be on the disk as a text of the field then.
        ...sent.map(id => `waits ${id}`),
      ];
      const last = held.get(draft.sessionId);
      const before = new Set(last && wholeIn(last));
      held.delete(draft.sessionId);
      if (draft.text !== '' || wholeIn(draft).length > 0) held.set(draft.sessionId, draft);
      unwritten.add(of);
      // What is typed grows on; what was sent, added or chosen is whole.
      const isWhole = wholeIn(draft).some(id => !before.has(id)) || draft.permissionMode !== last?.permissionMode;
      if (isClosed || isWhole) writeDrafts();
      else cancelWriting ??= clock.after(WRITE_DRAFTS_AFTER_MS, writeDrafts);
    },

    /** It is on the disk when this returns. Gives back what lets go of it, once somebody else answers for it. */
    keep(message: UnsentMessage, of = account()): () => void {
      const { clientMessageId: id } = message;
      if (message.attachments.some(holdsBytes)) unwrittenMessages.set(id, { of, message });
      else write(`messages.${of}`, [...without(of, id), message]);
      return () => letGo(id, of);
    },
    letGo,
    /** Those of whoever is signed in, the oldest first. */
    messages(): UnsentMessage[] {
      const now = account();
      const unwritten = [...unwrittenMessages.values()].flatMap(({ of, message }) => (of === now ? message : []));
      return now === '' ? [] : [...messagesOf(now), ...unwritten];
    },

    /** Everything was removed from the store. */
    forget(): void {
      cancelWriting?.();
      cancelWriting = null;
      unwritten.clear();
      drafts.clear();
    },
    /** The process ends: what is still on its way is sent by the next one. */
    close(): void {
      writeDrafts();
      isClosed = true;
    },
  };
}
