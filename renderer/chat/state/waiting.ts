/**
 * What the person has sent before its chat could take it. It belongs to that chat, whatever they look at meanwhile. A text
 * leaves the field at once: it goes into the answer that is being worked on, or out as soon as there is none. What has
 * something with it stays in the field until all of it can go.
 */
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { composerState } from './chatState.ts';
import type { ChatsStore } from './chats.ts';
import type { Drafts, Message } from './drafts.ts';
import type { Sending } from './sending.ts';

type Words = Pick<Message, 'id' | 'text'>;

export interface WaitingOptions {
  chats: Pick<ChatsStore, 'of' | 'subscribe'>;
  drafts: Drafts;
  sending: Pick<Sending, 'send' | 'sendHeld'>;
  /** Puts a text into the answer. False where Core does not take it. */
  add(conversationId: string, message: Words): Promise<boolean>;
  /** What goes along with the next message of a chat. */
  along: {
    isThere(chatId: string): boolean;
    /** It will be ready by itself. */
    waits(chatId: string): boolean;
    /** The person has to settle something first. */
    stops(chatId: string): boolean;
    subscribe(listener: () => void): unknown;
  };
  clock?: Clock;
  makeId?: () => string;
}

/** Core has taken a message a moment before the window hears of its answer: until then the chat looks free. */
const MOMENT_MS = 300;

export function createWaiting({ chats, drafts, sending, add, along, ...more }: WaitingOptions) {
  const { clock = systemClock, makeId = () => crypto.randomUUID() } = more;
  const adding = new Set<string>();
  const looksAgain = new Set<string>();
  /** The same text sent again after a lost answer is the same message. */
  let refused: (Words & { chatId: string }) | null = null;

  const idOf = (chatId: string, text: string) =>
    refused?.chatId === chatId && refused.text === text.trim() ? refused.id : makeId();
  const isFree = (chatId: string) => ['ready', 'asked'].includes(composerState(chats.of(chatId)));

  function afterMoment(chatId: string) {
    if (looksAgain.has(chatId)) return;
    looksAgain.add(chatId);
    clock.after(MOMENT_MS, () => {
      looksAgain.delete(chatId);
      look(chatId, true);
    });
  }

  async function addFirst(chatId: string, { id, text: written }: Message) {
    const text = written.trim();
    adding.add(chatId);
    const isTaken = await add(chatId, { id, text });
    adding.delete(chatId);
    // Somebody else is signed in by now.
    if (!drafts.heldIn(chatId).some(one => one.id === id)) return;
    refused = isTaken ? null : { chatId, id, text };
    if (isTaken) return drafts.added(id);
    const isUntouched = drafts.textOf(chatId).trim() === '';
    drafts.giveBack(chatId, id);
    if (isUntouched) drafts.wait(chatId, 'message');
  }

  function lookAtHeld(chatId: string, isSure: boolean) {
    const [next] = drafts.heldIn(chatId);
    const chat = chats.of(chatId);
    const state = composerState(chat);
    if (!next || adding.has(chatId) || state === 'sending') return;
    // Whoever stops an answer decides anew what is sent, and a question that came in between is not answered by it.
    if (chat.isStopping || state === 'asked') drafts.giveBack(chatId, next.id);
    else if (state === 'running') void addFirst(chatId, next);
    else if (isSure) {
      // As a message it has its id for good.
      refused = null;
      void sending.sendHeld(chatId, next);
    } else afterMoment(chatId);
  }

  function lookAtField(chatId: string, isSure: boolean) {
    const { waits } = drafts.get().get(chatId) ?? {};
    const chat = chats.of(chatId);
    if (!waits) return;
    if (chat.isStopping) return drafts.wait(chatId, null);
    if (!isFree(chatId) || along.waits(chatId)) return;
    // What failed meanwhile is for the person to settle, who then sends anew.
    if (along.stops(chatId)) return void (waits !== 'trouble' && drafts.wait(chatId, 'trouble'));
    if (!isSure) return afterMoment(chatId);
    drafts.wait(chatId, null);
    const isAsked = composerState(chat) === 'asked';
    if (waits !== 'trouble' && isAsked === (waits === 'answer'))
      void sending.send(chatId || null, drafts.textOf(chatId));
  }

  function look(chatId: string, isSure = false) {
    lookAtHeld(chatId, isSure);
    lookAtField(chatId, isSure);
  }
  const lookAtAll = () => {
    for (const chatId of drafts.waiting()) look(chatId);
  };

  return {
    /** The person sends what is in the field. */
    send(chatId: string) {
      const state = composerState(chats.of(chatId));
      const isAlone = !along.isThere(chatId);
      if (isAlone && drafts.textOf(chatId).trim() === '') return;
      if (!isFree(chatId) && isAlone) drafts.hold(chatId, idOf(chatId, drafts.textOf(chatId)));
      else if (isFree(chatId) && !along.waits(chatId) && !along.stops(chatId)) {
        void sending.send(chatId || null, drafts.textOf(chatId));
      } else if (along.stops(chatId)) drafts.wait(chatId, 'trouble');
      else drafts.wait(chatId, state === 'asked' ? 'answer' : 'message');
    },
    start(): () => void {
      const stops = [chats, drafts, along].map(one => one.subscribe(lookAtAll));
      return () => {
        for (const stop of stops) if (typeof stop === 'function') stop();
      };
    },
  };
}
