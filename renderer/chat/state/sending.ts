/** Sends what is in the composer, and brings it back there when that fails. */
import { type Clock, systemClock } from '../../../shared/clock.ts';
import type { WindowApi } from '../../../window-contract/api.ts';
import type { ChatSendAnswer, ChatSendOptions } from '../../../window-contract/requests/chat.ts';
import type { SentMessage } from '../../page/slots.ts';
import { ask, isRefusal } from '../../state/bridge.ts';
import type { ConversationsStore } from '../../state/conversations.ts';
import { NEW_CHAT } from '../../state/keptByConversation.ts';
import { type ChatMessage, composerState, runningIn, type SendProblem } from './chatState.ts';
import type { ChatsStore } from './chats.ts';
import type { Drafts } from './drafts.ts';
import { asideOf } from './places.ts';

/** The person stopped the message before it left: there is nothing to explain. */
const ASKED_FOR: ReadonlySet<unknown> = new Set(['stopped', 'replaced', 'destroy']);

export interface SendingOptions {
  api: Pick<WindowApi, 'chat' | 'run'>;
  chats: ChatsStore;
  drafts: Drafts;
  conversations: Pick<ConversationsStore, 'create' | 'touch' | 'remove'>;
  /** A chat goes on under another id, with what lies beside it. */
  onMoved?(from: string, to: string): void;
  /** Shows the conversation that a new chat has got. */
  onCreated(conversationId: string): void;
  /** False for a conversation that was deleted elsewhere: what is sent there would go into nothing. */
  isThere?(conversationId: string): Promise<boolean>;
  /** Gives whether the person is still there by then: nobody is taken to the new conversation from somewhere else. */
  markPlace?(): () => boolean;
  /** Its first message did not come about, and so neither did the conversation. */
  onTakenBack?(conversationId: string): void;
  /** What holds at this moment for the message, such as the effort: gives what it goes out with, once Core has that. */
  choose?(chatId: string, bags: readonly string[]): (conversationId: string) => Promise<ChatSendOptions>;
  /** What lies in the bags of a message. */
  attachments?: {
    count(bags: readonly string[]): number;
    shown(bags: readonly string[]): readonly unknown[];
    /** Null when one of them can't go: it says why itself. */
    leave(bags: readonly string[], chatId: string): Promise<readonly unknown[] | null>;
    sent(bags: readonly string[], sent: SentMessage): void;
  };
  makeId?: () => string;
  clock?: Clock;
}

export type Sending = ReturnType<typeof createSending>;

export function createSending(options: SendingOptions) {
  const { api, chats, drafts, conversations, onCreated, clock = systemClock } = options;
  const { choose = () => async () => ({}) } = options;
  const { makeId = () => crypto.randomUUID(), attachments, onTakenBack = () => {}, onMoved = () => {} } = options;
  const { markPlace = () => () => true, isThere = async () => true } = options;
  /** A text that Core refused keeps its id when it is sent again as it was. */
  let refused: { id: string; text: string } | null = null;
  /** Messages whose files still go up, by conversation. */
  const leaving = new Map<string, () => void>();
  /** Which message each chat is sending: an answer that comes after somebody else signed in finds another one. */
  const current = new Map<string, string>();
  const isOnTheWay = (place: string, id: string) => chats.of(place).isSending && current.get(place) === id;
  /** The first message of a new chat, until that has its conversation. */
  let first: { place: string; id: string } | null = null;

  function move(from: string, to: string) {
    const id = current.get(from);
    current.delete(from);
    if (id) current.set(to, id);
    chats.rename(from, to);
    drafts.move(from, to);
    onMoved(from, to);
    chats.forget(from);
  }

  function show(conversationId: string, id: string, content: string, files: readonly unknown[] = []) {
    const last = chats.of(conversationId).messages.at(-1)?.timestamp ?? 0;
    // A clock that is slow must not put the question above what was answered before.
    const timestamp = Math.max(clock.now(), last + 1);
    const brought = files.length > 0 && { attachments: files };
    chats.take(conversationId, [{ id, clientMessageId: id, role: 'user', content, timestamp, ...brought }]);
  }

  async function sendNew(
    conversationId: string | null,
    content: string,
    { isTyped, more = {}, heldAs }: { isTyped: boolean; more?: ChatSendOptions; heldAs?: string },
  ): Promise<void> {
    const text = content.trim();
    let place = conversationId ?? NEW_CHAT;
    const bags = heldAs ? drafts.bagsWith(place, heldAs) : isTyped ? drafts.bagsOf(place) : [];
    const brings = (attachments?.count(bags) ?? 0) > 0;
    if ((text === '' && !brings) || chats.of(place).isSending) return;
    const id = heldAs ?? (refused?.text === text ? refused.id : makeId());
    refused = null;
    current.set(place, id);
    show(place, id, text, brings ? attachments?.shown(bags) : []);
    const chosen = choose(place, bags);
    drafts.send(place, { id, text: content }, isTyped);
    chats.change(place, () => ({ isSending: true, problem: null }));

    if (place === NEW_CHAT) {
      const isStillHere = markPlace();
      const mine = { place, id };
      first = mine;
      const made = await conversations.create();
      if (first === mine) first = null;
      // Whoever is signed in now did not write it.
      if (!isOnTheWay(mine.place, id)) return;
      if (isRefusal(made)) return notMade(mine, { errorCode: made.code ?? 'core_unreachable' });
      place = made.id;
      move(mine.place, place);
      if (isStillHere()) onCreated(place);
    } else if (!(await isThere(place))) {
      if (isOnTheWay(place, id)) failed(place, id, null);
      return;
    }
    if (!isOnTheWay(place, id)) return;
    const along = brings ? await leave(place, id, bags) : [];
    if (!along) return;
    const options = { ...(await chosen(place)), ...more };
    // Core may have been slow to take a choice: who is signed in now would send it.
    if (!isOnTheWay(place, id)) return;
    const hasArrived = await deliver(place, id, text, options, along, bags);
    // What was uploaded for it belongs to the conversation.
    if (conversationId === null && !hasArrived && along.length === 0) await takeBack(place);
  }

  /** The text is in the field of the new chat again, also where the person has begun another one since. */
  function notMade({ place, id }: { place: string; id: string }, problem: SendProblem) {
    failed(place, id, problem);
    if (place === NEW_CHAT) return;
    drafts.move(place, NEW_CHAT);
    onMoved(place, NEW_CHAT);
    if (!chats.of(NEW_CHAT).isSending) chats.change(NEW_CHAT, () => ({ problem }));
    chats.forget(place);
  }

  /** Null when the message has come back, or is nobody's any more. */
  async function leave(place: string, id: string, bags: readonly string[]): Promise<unknown[] | null> {
    const stopped = Promise.withResolvers<null>();
    leaving.set(place, () => stopped.resolve(null));
    const along = await Promise.race([attachments!.leave(bags, place), stopped.promise]);
    leaving.delete(place);
    if (!isOnTheWay(place, id)) return null;
    if (!along) failed(place, id, null);
    return along && [...along];
  }

  /** A conversation without a message is of no use to anybody: the person is in a new chat again. */
  async function takeBack(place: string): Promise<void> {
    const { problem, messages } = chats.of(place);
    if (messages.length > 0) return;
    // What is sent meanwhile would go with it.
    chats.change(place, () => ({ isSending: true }));
    const refusal = await conversations.remove(place);
    if (!chats.of(place).isSending) return;
    chats.change(place, () => ({ isSending: false }));
    if (refusal) return;
    drafts.move(place, NEW_CHAT);
    chats.change(NEW_CHAT, () => ({ problem }));
    chats.forget(place);
    onTakenBack(place);
  }

  function failed(place: string, id: string, problem: SendProblem | null) {
    const isOf = ({ clientMessageId, durableRun }: ChatMessage) =>
      (clientMessageId ?? durableRun?.clientMessageId) === id;
    chats.drop(place, message => message.conversationSeq === undefined && isOf(message));
    drafts.giveBack(place, id);
    chats.change(place, () => ({ isSending: false, isStopping: false, problem }));
  }

  /** False when Core surely has nothing of the message. */
  async function deliver(
    place: string,
    id: string,
    text: string,
    chosen: ChatSendOptions,
    along: unknown[] = [],
    bags: readonly string[] = [],
  ): Promise<boolean> {
    const sent: ChatSendAnswer = {
      ...(await ask(api.chat.send(text, place, along, { ...chosen, clientMessageId: id }))),
    };
    if (!isOnTheWay(place, id)) return true;
    if (sent.success) {
      drafts.sent(place, id);
      attachments?.sent(bags, { id, chat: place, answer: sent });
      // From now on they can be looked at and fetched again.
      const { attachments: stored } = sent;
      if (stored?.length) chats.take(place, [{ id, clientMessageId: id, role: 'user', attachments: stored }]);
      chats.change(place, () => ({ isSending: false }));
      conversations.touch(place);
      return true;
    }
    const { error, errorCode, quotaRefusal, unsettled, wasStopped, attachment, markdownChunk } = sent;
    if (sent.preflightFailed) refused = { id, text };
    const isExplained = ASKED_FOR.has(errorCode);
    failed(
      place,
      id,
      isExplained
        ? null
        : ({ error, errorCode, quotaRefusal, unsettled, wasStopped, attachment, markdownChunk } as SendProblem),
    );
    // The question stands there, with what was answered before the stop.
    if (wasStopped) void chats.load(place);
    return unsettled === true || wasStopped === true;
  }

  return {
    /** What stands in the field, with the files beside it. */
    send: (conversationId: string | null, content: string) => sendNew(conversationId, content, { isTyped: true }),
    /** A message that has waited for its turn, and left the field long ago. */
    sendHeld: (chatId: string, { id, text }: { id: string; text: string }) =>
      sendNew(chatId || null, text, { isTyped: false, heldAs: id }),
    /** The chat is gone: what was written there stands in the field of the new one. */
    takeToNew(from: string) {
      const [held] = drafts.heldIn(from);
      if (held) drafts.giveBack(from, held.id);
      drafts.move(from, NEW_CHAT);
    },
    /** The person begins another new chat, before the one that they have written in has got its conversation. */
    setAside() {
      if (first?.place !== NEW_CHAT || !isOnTheWay(NEW_CHAT, first.id)) return;
      first.place = asideOf(first.id);
      move(NEW_CHAT, first.place);
    },
    /**
     * The words of a button: what is being written meanwhile stays in the field, with its files. `more` goes into the request
     * of the run, such as the action of a component.
     */
    say: (conversationId: string, content: string, more: ChatSendOptions = {}) =>
      sendNew(conversationId, content, { isTyped: false, more }),
    /** Shows a message that was on its way when the last page ended, and waits for what becomes of it. */
    async resume(conversationId: string, { id, text }: { id: string; text: string }): Promise<void> {
      await drafts.ready();
      const { isLoaded, isSending } = chats.of(conversationId);
      if (!isLoaded || isSending || drafts.isAwaited(id)) return;
      show(conversationId, id, text);
      drafts.send(conversationId, { id, text }, false);
      current.set(conversationId, id);
      chats.change(conversationId, () => ({ isSending: true, problem: null }));
      await deliver(conversationId, id, text, {}, [], drafts.bagsWith(conversationId, id));
    },
    /** Ends the answer that is being written, and a message that is still on its way. */
    async stop(conversationId: string): Promise<void> {
      chats.change(conversationId, () => ({ isStopping: true }));
      // Its files come back to the field, and the message with them.
      const left = leaving.get(conversationId);
      if (left) return left();
      const answer = await ask(api.chat.cancel(conversationId, 'stop'));
      const running = answer.success && answer.results.length === 0 ? runningIn(chats.of(conversationId)) : null;
      // The main process follows it no more: it is stopped by its own name.
      const stopped = running ? await ask(api.run.cancel(running.runId, 'user_stop')) : answer;
      if (running && stopped.success) void chats.load(conversationId);
      else if (running) await chats.load(conversationId);
      if (!stopped.success) {
        // It may have ended by itself in the meantime: then nothing is left to stop.
        const isOver = running !== null && runningIn(chats.of(conversationId)) === null;
        const problem = isOver ? null : { errorCode: 'not_stopped' };
        chats.change(conversationId, () => ({ isStopping: false, ...(problem && { problem }) }));
      } else if (composerState(chats.of(conversationId)) === 'ready') {
        chats.change(conversationId, () => ({ isStopping: false }));
      }
    },
  };
}
