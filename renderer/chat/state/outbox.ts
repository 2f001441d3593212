/**
 * Carries out what is due for the messages of this window. All that is shown of them is asked here.
 *
 * Whatever happens is an event: `tell` changes the records by it (`unsent.ts`), and `look` gives out all orders that are due
 * then. Each is carried out by a function of its own, once at a time, and tells how it ended as an event again.
 *
 * From `enter` on, a message goes this way: `make` (a new chat), `send`, `deliver`, `arrived`; or `add`, while an answer is
 * being worked on. Whether it may go yet, `due` says alone.
 */
import { type Clock, pause, systemClock } from '../../../shared/clock.ts';
import type { WindowApi } from '../../../window-contract/api.ts';
import type { ChatSendAnswer, MessageOptions, WindowMessage } from '../../../window-contract/requests/chat.ts';
import { type BagHolder, bagNamed, returnedFiles } from '../../page/bags.ts';
import type { InBag, OngoingWork, SentMessage } from '../../page/slots.ts';
import type { PermissionModes } from '../../permissions/permissionMode.ts';
import { ask, isRefusal, isUnclear } from '../../state/bridge.ts';
import type { ConversationsStore } from '../../state/conversations.ts';
import { createStore } from '../../state/createStore.ts';
import { NEW_CHAT } from '../../state/keptByConversation.ts';
import type { Additions } from './additions.ts';
import { type ChatMessage, isAsking, runningIn, type SendProblem } from './chatState.ts';
import type { ChatsStore } from './chats.ts';
import { type Beside, createKeeping, type DraftFile, withKept } from './keptMessages.ts';
import { asideOf, isConversation } from './places.ts';
import {
  after,
  type ChatNow,
  type Choices,
  due,
  fieldOf,
  isIn,
  isUnclearIn,
  type Message,
  type MessageEvent,
  type Messages,
  NOTHING,
  type Order,
} from './unsent.ts';

/** The person stopped the message before it left: there is nothing to explain. */
const ASKED_FOR: ReadonlySet<unknown> = new Set(['stopped', 'replaced']);
/** Core has taken a message a moment before the window hears of its answer: until then the chat looks free. */
const MOMENT_MS = 300;
const READ_AGAIN_MS = 3_000;

/** What lies in the bags of a message. */
export interface Along {
  in(
    bags: readonly string[],
  ): { count: number } & Record<'isPart' | 'waits' | 'stops', boolean> & Pick<InBag, 'misses'>;
  shown(bags: readonly string[]): readonly unknown[];
  /** Takes to Core what has to be there before the message. */
  bring(bags: readonly string[], conversationId: string): Promise<unknown>;
  /** Null when one of them can't go: it says why itself. */
  given(bags: readonly string[]): Promise<readonly unknown[] | null>;
  drop(bags: readonly string[], sent?: SentMessage): void;
  /** What a draft names of the files in them. */
  kept?(bags: readonly string[]): readonly DraftFile[];
  /** What an earlier page left in bags is known, too. */
  isKnown?(): boolean;
  subscribe(listener: () => void): unknown;
}
const EMPTY: Along = {
  in: () => ({ count: 0, isPart: false, waits: false, stops: false }),
  shown: () => [],
  bring: async () => {},
  given: async () => [],
  drop() {},
  subscribe() {},
};

export interface ShownMessage {
  id: string;
  text: string;
  /** Core has them already. */
  files?: readonly unknown[];
}

export interface OutboxOptions {
  api: Pick<WindowApi, 'chat' | 'run'>;
  chats: ChatsStore;
  conversations: Pick<ConversationsStore, 'create' | 'touch' | 'remove'>;
  additions: Additions;
  along?: Along;
  /** What holds at this moment for a message that is being sent. */
  choose?(chatId: string, bags: readonly string[]): Choices;
  /** False for a conversation that was deleted elsewhere: what is sent there would go into nothing. */
  isThere?(conversationId: string): Promise<boolean>;
  /** Asks whether it is gone. */
  lookUp?(conversationId: string): Promise<unknown>;
  /** The window shows already that it is gone. */
  isGone?(conversationId: string): boolean;
  /** What was chosen for a chat is kept with its words until Core has it. */
  modes?: Pick<PermissionModes, 'chosen' | 'takeBack' | 'onChanged'>;
  isWithheld?: Beside['isWithheld'];
  /** A new chat goes on under another name, with what lies beside it. */
  onMoved?(from: string, to: string): void;
  /** The new chat has become this conversation: the person has not begun another one meanwhile. */
  onCreated?(conversationId: string): void;
  /** Its first message did not come about, and so neither did the conversation. */
  onTakenBack?(conversationId: string): void;
  /** A message is in its field again, and the person has not asked for that. */
  onReturned?(place: string): void;
  /** The last page ended while the first message of a new chat was on its way. */
  onLeftInNew?(): void;
  /** Where it is told what an answer has taken in. */
  ongoing?: { put(one: OngoingWork): void; drop(id: string): void };
  makeId?: () => string;
  clock?: Clock;
}

export type Outbox = ReturnType<typeof createOutbox>;

const RETURNS: ReadonlySet<MessageEvent['is']> = new Set(['refused', 'notMade', 'found', 'ended']);
const short = (text: string) => (text.length > 80 ? `${text.slice(0, 80)}…` : text);
const nameOf = (order: Order) => JSON.stringify('message' in order ? [order.do, order.message.id] : order);

export function createOutbox(options: OutboxOptions) {
  const { api, chats, conversations, additions, along = EMPTY, clock = systemClock } = options;
  const { choose = () => async () => ({}), isThere = async () => true, isGone = () => false } = options;
  const { onMoved = () => {}, makeId = () => crypto.randomUUID() } = options;
  const store = createStore<Messages>(NOTHING);
  /** Orders that have not ended. */
  const openOrders = new Set<string>();
  /** Messages that their chat shows before Core has them, by id, and with how many files. */
  const inChat = new Map<string, { place: string; files: number }>();
  /** Chats that were made for their first message. */
  const fresh = new Set<string>();
  /** Messages whose answer was heard here. A reading of the chat that began before may still call them unsent. */
  const answered = new Set<string>();
  /** Where bags went that have arrived. */
  const wentTo = new Map<string, string>();
  /** Resolves once all that this account left is here. */
  let entered = Promise.resolve();
  /** Bags of an earlier page, with the files that it named. */
  const leftBags = new Map<string, readonly DraftFile[]>();
  const isUnknown = (bag: string) => leftBags.has(bag) && along.isKnown?.() === false;
  const beside: Beside = {
    isFilled: bag => isUnknown(bag) || along.in([bag]).count > 0,
    filesIn: bags => bags.flatMap(bag => (isUnknown(bag) ? leftBags.get(bag) : along.kept?.([bag])) ?? []),
    modeOf: place => options.modes?.chosen(place) ?? null,
    isWithheld: options.isWithheld,
  };
  const keeping = createKeeping({ api, messages: store.get, beside, clock });

  function tell(event: MessageEvent) {
    const before = store.get();
    const now = after(before, event);
    if (now === before) return;
    keeping.noteChange(before, now);
    store.set(now);
    tellOfAdditions(before, now);
    if (RETURNS.has(event.is)) {
      for (const one of now.list) {
        if (one.phase === 'written' && !before.list.includes(one)) options.onReturned?.(one.place);
      }
    }
    look();
  }

  /** The window tells of them for as long as their answer is being worked on. */
  function tellOfAdditions(before: Messages, now: Messages) {
    const addedIn = ({ list }: Messages) => list.filter(one => one.phase === 'added');
    const [told, added] = [addedIn(before), addedIn(now)];
    for (const { id } of told) if (!added.some(one => one.id === id)) options.ongoing?.drop(`added:${id}`);
    for (const { id, place, text } of added) {
      if (told.some(one => one.id === id)) continue;
      const words = { zh: `已补充：${short(text.trim())}`, en: `Added: ${short(text.trim())}` };
      options.ongoing?.put({ id: `added:${id}`, chat: place, words });
    }
  }

  function chatNow(place: string): ChatNow {
    // Nobody tells of the end of an answer whose chat was deleted.
    const run = isGone(place) ? null : runningIn(chats.of(place));
    const waitsFor = !run?.turn?.waitingUser ? null : isAsking(run) ? 'words' : 'decision';
    return { run: run?.runId ?? null, waitsFor, isLost: run?.outage?.lost === true, isGone: isGone(place) };
  }
  const surroundings = {
    chat: chatNow,
    bags(bags: readonly string[]) {
      const { count, isPart, waits, stops, misses = NONE } = along.in(bags);
      const isUnclear = bags.some(isUnknown);
      return { comes: waits || isUnclear, needs: stops, misses, isEmpty: count === 0 && !isPart && !isUnclear };
    },
  };

  /** The message that stands in its chat already: it is on its way, or nothing is before it. */
  function headOf(place: string): Message | undefined {
    const { list, settling } = store.get();
    const leaving = list.find(one => isIn(place, 'leaves')(one) && !one.run);
    // What an earlier page sent may have arrived long ago.
    if (leaving || settling.has(place)) return leaving?.isAwaited ? leaving : undefined;
    const first = list.find(isIn(place, 'waits'));
    const { run } = chatNow(place);
    return run === null || first?.answers === run ? first : undefined;
  }
  function show({ id, place, text }: Message, brought: readonly unknown[]) {
    const held = chats.of(place).messages.find(one => one.clientMessageId === id);
    const last = chats.of(place).messages.at(-1)?.timestamp ?? 0;
    // A clock that is slow must not put the question above what was answered before.
    const timestamp = held?.timestamp ?? Math.max(clock.now(), last + 1);
    const files = brought.length > 0 && { attachments: brought };
    chats.take(place, [{ id, clientMessageId: id, role: 'user', content: text.trim(), timestamp, ...files }]);
  }
  function showAll() {
    const { list } = store.get();
    for (const [id, { place }] of inChat) {
      if (headOf(place)?.id === id) continue;
      inChat.delete(id);
      const isOf = (one: ChatMessage) => (one.clientMessageId ?? one.durableRun?.clientMessageId) === id;
      if (chats.get().has(place)) chats.drop(place, one => one.conversationSeq === undefined && isOf(one));
    }
    for (const place of new Set(list.filter(one => one.phase !== 'written').map(one => one.place))) {
      const head = headOf(place);
      if (!head) continue;
      const brought = along.shown(head.bags);
      // What was pasted right before Enter is still being looked at then.
      if (inChat.get(head.id)?.files === brought.length) continue;
      inChat.set(head.id, { place, files: brought.length });
      show(head, brought);
    }
  }

  let isLooking = false;
  let looksAgain = false;
  /** Gives out all that is due. */
  function look() {
    looksAgain = true;
    if (isLooking) return;
    isLooking = true;
    try {
      while (looksAgain) {
        looksAgain = false;
        showAll();
        for (const order of due(store.get(), surroundings)) {
          if (order.do === 'tell') {
            tell(order.event);
            break;
          }
          start(order);
        }
      }
    } finally {
      isLooking = false;
    }
  }
  function start(order: Exclude<Order, { do: 'tell' }>) {
    const name = nameOf(order);
    if (openOrders.has(name)) return;
    openOrders.add(name);
    const end = () => {
      openOrders.delete(name);
      look();
    };
    carryOut(order).then(end, error => {
      // It would fail again at once: the person has the message back, and the order stays open for good.
      if ('message' in order) tell({ is: 'refused', id: order.message.id, needsNewId: true });
      throw error;
    });
  }

  function carryOut(order: Exclude<Order, { do: 'tell' }>): Promise<void> {
    switch (order.do) {
      case 'make':
        return make(order.key);
      case 'send':
        return send(order.message);
      case 'join':
        tell({ is: 'leaves', id: order.message.id });
        return deliver(order.message, { isUnderWay: true }, []);
      case 'add':
        return add(order.message, order.run);
      case 'outcome':
        return outcome(order.place, order.run);
      case 'read':
        return read(order.place);
      case 'cancel':
        return cancel(order);
    }
  }

  const placeOf = (key: string) => (store.get().key === key ? NEW_CHAT : asideOf(key));
  function move(from: string, to: string, event: MessageEvent) {
    chats.rename(from, to);
    for (const [id, shown] of inChat) if (shown.place === from) inChat.set(id, { ...shown, place: to });
    onMoved(from, to);
    tell(event);
    chats.forget(from);
  }
  async function make(key: string) {
    const made = await conversations.create('', null, key);
    const place = placeOf(key);
    const isWanted = store.get().list.some(isIn(place, 'waits'));
    if (!isRefusal(made) && isWanted) {
      fresh.add(made.id);
      move(place, made.id, { is: 'made', key, chat: made.id });
      if (place === NEW_CHAT) options.onCreated?.(made.id);
      return;
    }
    const isUnclearYet = isRefusal(made) && isUnclear(made);
    tell({ is: 'notMade', key, isUnclear: isUnclearYet });
    if (place !== NEW_CHAT && isWanted) {
      onMoved(place, NEW_CHAT);
      chats.forget(place);
    }
    if (!isRefusal(made)) await conversations.remove(made.id);
    else if (isWanted) {
      const { code: errorCode = 'core_unreachable', retryAfterMs } = made;
      const retryAt = retryAfterMs === undefined ? {} : { retryAt: Date.now() + retryAfterMs };
      chats.change(NEW_CHAT, () => ({ problem: { errorCode, ...retryAt } }));
    }
  }

  async function send(message: Message) {
    const { id, place, bags } = message;
    const [isHere, chosen] = await Promise.all([
      isThere(place),
      message.choices?.(place) ?? {},
      along.bring(bags, place),
    ]);
    const given = isHere ? await along.given(bags) : null;
    // Stopped meanwhile, or sent anew with other choices, or another device was quicker.
    if (!due(store.get(), surroundings).some(one => one.do === 'send' && one.message === message)) return;
    if (!given) return tell({ is: 'refused', id, needsNewId: false });
    tell({ is: 'leaves', id });
    // After a crash it is asked for by its id.
    keeping.flush();
    await deliver(message, chosen, given);
  }

  async function deliver({ id, place, text, bags }: Message, chosen: MessageOptions, given: readonly unknown[]) {
    const asked = api.chat.send(text.trim(), place, [...given], { ...chosen, clientMessageId: id });
    const answer: ChatSendAnswer = { ...(await ask(asked)) };
    if (answer.isOpen) return tell({ is: 'unheard', id });
    answered.add(id);
    // It may have come back to its field.
    if (!store.get().list.some(one => one.id === id)) return;
    if (answer.success) return arrived({ id, place, bags }, answer);
    const { error, errorCode, quotaRefusal, retryAt, unsettled, wasStopped, attachment, markdownChunk } = answer;
    const why = { error, errorCode, quotaRefusal, retryAt, unsettled, wasStopped, attachment, markdownChunk };
    const problem = why as SendProblem;
    tell({ is: 'refused', id, needsNewId: !answer.preflightFailed });
    if (!ASKED_FOR.has(errorCode)) chats.change(place, () => ({ problem }));
    // The question stands there, with what was answered before the stop.
    if (wasStopped) void chats.load(place);
    if (!unsettled && !wasStopped && given.length === 0) await takeBack(place);
  }

  async function arrived({ id, place, bags }: Pick<Message, 'id' | 'place' | 'bags'>, answer: ChatSendAnswer) {
    const { runId, attachments: stored } = answer;
    inChat.delete(id);
    fresh.delete(place);
    for (const bag of bags) wentTo.set(bag, place);
    tell({ is: 'arrived', id, run: runId });
    along.drop(bags, { id, chat: place, answer });
    // From now on they can be looked at and fetched again.
    if (stored?.length) chats.take(place, [{ id, clientMessageId: id, role: 'user', attachments: stored }]);
    conversations.touch(place);
    const isKnown = () => runId !== undefined && chats.of(place).runs.has(runId);
    if (!isKnown()) await pause(clock, MOMENT_MS);
    tell({ is: 'settled', place });
  }

  /** A conversation without a message is of no use to anybody: the person is in a new chat again. */
  async function takeBack(place: string) {
    const { messages, problem } = chats.of(place);
    if (!fresh.has(place) || messages.length > 0) return;
    tell({ is: 'settles', place });
    const refusal = await conversations.remove(place);
    fresh.delete(place);
    // Also what was sent there in the meantime.
    const isMoved = !refusal && store.get().list.some(isIn(place, 'written', 'waits'));
    if (isMoved) tell({ is: 'moved', from: place });
    tell({ is: 'settled', place });
    if (!isMoved) return;
    chats.change(NEW_CHAT, () => ({ problem }));
    chats.forget(place);
    options.onTakenBack?.(place);
  }

  async function add(message: Message, run: string) {
    const { id, place } = message;
    tell({ is: 'leaves', id, run });
    keeping.flush();
    const isTaken = await additions.add(place, message);
    tell({ is: isTaken === null ? 'unheard' : isTaken ? 'taken' : 'notTaken', id });
  }
  /**
   * Gives the run that may have taken in what waited, since this was called: it works still, or has come and gone. What had
   * waited is asked for again at its end.
   */
  function markRuns(place: string): () => string | null {
    const { run } = chatNow(place);
    const known = new Set(chats.of(place).runs.keys());
    return () =>
      chatNow(place).run ??
      run ??
      chats
        .of(place)
        .runs.keys()
        .find(id => !known.has(id)) ??
      null;
  }
  async function outcome(place: string, run: string) {
    const runSince = markRuns(place);
    const added = await additions.added(place);
    // What nobody can tell of is for the person to judge.
    const late = store
      .get()
      .list.filter(({ id }) => !added || added.get(id)?.isLate)
      .map(({ id }) => id);
    tell({ is: 'ended', run, late, next: runSince() });
    // What it has taken in is a message of the chat from now on.
    void chats.load(place);
  }

  const unclearIn = (place: string) =>
    store
      .get()
      .list.filter(isUnclearIn(place))
      .map(({ id }) => id);
  async function read(place: string) {
    await chats.load(place);
    if (chats.of(place).failure) await options.lookUp?.(place);
    if (isGone(place)) {
      // What was on its way there is for the person again.
      const ids = unclearIn(place);
      tell({ is: 'found', place, ids, has: () => false, run: null, late: [] });
    }
    await pause(clock, READ_AGAIN_MS);
  }

  async function cancel({ place, run, ids }: Extract<Order, { do: 'cancel' }>) {
    const answer = await ask(api.chat.cancel(place, 'stop'));
    // The main process follows it no more: it is stopped by its own name.
    const isForgotten = answer.success && answer.results.length === 0 && run !== null && chatNow(place).run === run;
    const stopped = isForgotten ? await ask(api.run.cancel(run, 'user_stop')) : answer;
    if (isForgotten && stopped.success) void chats.load(place);
    else if (isForgotten) await chats.load(place);
    tell({ is: 'cancelled', place, run, ids, isHeard: stopped.success });
    // It may have ended by itself in the meantime: then nothing is left to stop.
    const goesOn = run === null ? store.get().list.some(one => ids.includes(one.id)) : chatNow(place).run === run;
    if (!stopped.success && goesOn) chats.change(place, () => ({ problem: { errorCode: 'not_stopped' } }));
  }

  const bagsOf = (chat: string): readonly string[] => fieldOf(store.get(), chat)?.bags ?? NONE;
  function bagFor(chat: string): string {
    tell({ is: 'write', place: chat, id: makeId() });
    // Only bags with something in them are kept.
    keeping.soon(chat);
    return bagsOf(chat).at(-1)!;
  }
  function holderOf(bag: string): BagHolder | null {
    const held = store.get().list.find(({ bags }) => bags.includes(bag));
    return held ? { conversationId: isConversation(held.place) ? held.place : null, bags: held.bags } : null;
  }
  /** All that a message holds: the same again is the same message. */
  const heldIn = (text: string, bags: readonly string[]) => JSON.stringify([text.trim(), along.shown(bags)]);
  function sent(chat: string, text: string, bags: readonly string[]) {
    const { run, waitsFor } = chatNow(chat);
    const answers = waitsFor === 'words' && run !== null ? run : undefined;
    if (chats.of(chat).problem) chats.change(chat, () => ({ problem: null }));
    return { place: chat, id: makeId(), key: makeId(), held: heldIn(text, bags), answers };
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    /** For what `stateOf` and `isStopping` say, which follows from the chats as well. */
    now: {
      get: store.get,
      subscribe(listener: () => void): () => void {
        const stops = [store.subscribe(listener), chats.subscribe(listener)];
        return () => stops.forEach(stop => void stop());
      },
    },
    flush: keeping.flush,

    textOf: (chat: string): string => fieldOf(store.get(), chat)?.text ?? '',
    write: (chat: string, text: string): void =>
      tell({ is: 'write', place: chat, text, id: makeId(), isBare: surroundings.bags(bagsOf(chat)).isEmpty }),
    bagsOf,
    bagFor,
    holderOf,
    /** For what is chosen in a box: where it comes to, though the chat may be another or the message gone by then. */
    markField(chat: string): () => string {
      const bag = bagFor(chat);
      return () => {
        const held = store.get().list.find(({ bags }) => bags.includes(bag));
        const last = bagFor(held?.place ?? wentTo.get(bag) ?? chat);
        return held?.phase === 'written' ? bag : last;
      };
    },

    /** Words of the message that has this bag. One that was sent without them comes back to its field. */
    addWords(bag: string, words: string): void {
      const held = store.get().list.find(({ bags }) => bags.includes(bag));
      if (held) tell({ is: 'lacked', id: held.id, words });
      if (held?.phase === 'waits') tell({ is: 'refused', id: held.id, needsNewId: false });
    },

    /** What the message field can do now: an answer that is being written is stopped, and one that asks is answered. */
    stateOf(chat: string): 'ready' | 'sending' | 'running' | 'asked' {
      if (headOf(chat) || store.get().settling.has(chat)) return 'sending';
      const { run, waitsFor } = chatNow(chat);
      return run === null ? 'ready' : waitsFor === 'words' ? 'asked' : 'running';
    },
    isStopping(chat: string): boolean {
      const { list, stopped, settling } = store.get();
      const run = chatNow(chat).run ?? settling.get(chat);
      return list.some(one => one.place === chat && one.stop) || (Boolean(run) && stopped.get(chat)?.run === run);
    },
    /** Those that wait behind something, in their order. */
    waitingIn: (chat: string): readonly Message[] =>
      store
        .get()
        .list.filter(
          one => one.id !== headOf(chat)?.id && (isIn(chat, 'waits')(one) || (isIn(chat, 'leaves')(one) && one.run)),
        ),
    /** Something of this chat is on its way. */
    isBusy: (chat: string): boolean => store.get().list.some(isIn(chat, 'waits', 'leaves', 'added')),

    /** The person sends what is in the field. */
    enter(chat: string): void {
      const field = fieldOf(store.get(), chat);
      if (!field || (field.text.trim() === '' && along.in(field.bags).count === 0)) return;
      const choices = choose(chat, field.bags);
      const { comes, misses } = surroundings.bags(field.bags);
      tell({ is: 'enter', ...sent(chat, field.text, field.bags), choices, ...(comes && { missed: misses }) });
    },
    /**
     * The words of a button: what is being written meanwhile stays in the field, with its files. `more` goes into the request
     * of the run, such as the action of a component. Resolves when Core has the message, or it came back.
     */
    say(chat: string, text: string, more?: MessageOptions): Promise<void> {
      if (text.trim() === '') return Promise.resolve();
      const chosen = choose(chat, NONE);
      const choices: Choices = async conversationId => ({ ...(await chosen(conversationId)), ...more });
      const said = sent(chat, text, NONE);
      tell({ is: 'say', ...said, text, choices, isOwn: more !== undefined });
      return new Promise(resolve => {
        const isOnItsWay = ({ id, phase }: Message) => id === said.id && (phase === 'waits' || phase === 'leaves');
        const resolveAtEnd = () => {
          if (store.get().list.some(isOnItsWay)) return;
          unsubscribe();
          resolve();
        };
        const unsubscribe = store.subscribe(resolveAtEnd);
        resolveAtEnd();
      });
    },
    /** Ends the answer that is being written, and takes back what is still on its way. */
    stop: (chat: string): void => tell({ is: 'stop', place: chat, run: chatNow(chat).run }),

    /** The person begins another new chat, before the one that they have written in has got its conversation. */
    newChat(): void {
      const { list, key } = store.get();
      if (key !== null && list.some(isIn(NEW_CHAT, 'waits'))) move(NEW_CHAT, asideOf(key), { is: 'newChat' });
    },
    /** The chat is gone: what was written there stands in the field of the new one. */
    takeToNew: (from: string): void => tell({ is: 'moved', from }),
    /** The person has deleted the chat: what was still being written in it goes as well, with its files. */
    forget(chat: string): void {
      const gone = store.get().list.filter(({ place }) => place === chat);
      tell({ is: 'deleted', place: chat });
      along.drop(gone.flatMap(({ bags }) => bags));
    },

    /** Shows a message that the main process sends by itself, and waits for what becomes of it. */
    show(chat: string, { id, text, files = [] }: ShownMessage): void {
      if (answered.has(id)) return;
      const { isLoaded, messages } = chats.of(chat);
      const isKnown = !store.get().list.some(one => one.id === id) && messages.some(one => one.clientMessageId === id);
      if (!isLoaded || isKnown) return;
      if (files.length > 0) returnedFiles.set(held => new Map(held).set(bagNamed(id), files));
      tell({ is: 'shown', place: chat, id, text });
    },
    /** The chat is asked for: what the last page left on its way is a message by now, or part of an answer, or comes back. */
    reading(chat: string) {
      const ids = unclearIn(chat);
      return async (messages: readonly ChatMessage[], unsent: readonly WindowMessage[]): Promise<void> => {
        await entered;
        for (const { id, content, attachments } of unsent) {
          this.show(chat, { id, text: content, ...(Array.isArray(attachments) && { files: attachments }) });
        }
        const has = new Set(messages.map(one => one.messageId));
        const left = unclearIn(chat).filter(id => ids.includes(id) && !has.has(id));
        const runSince = markRuns(chat);
        const added = left.length > 0 ? await additions.added(chat) : null;
        tell({
          is: 'found',
          place: chat,
          ids,
          has: id => has.has(id) || added?.get(id)?.isLate === false,
          run: runSince(),
          late: left.filter(id => added?.get(id)?.isLate),
        });
      };
    },

    /** What this account left comes back. */
    enterAs(owner: string): void {
      keeping.enterAs(owner);
      entered = (async () => {
        const kept = await ask(api.chat.drafts(owner));
        if (isRefusal(kept)) return;
        const before = store.get();
        const now = withKept(before, kept, makeId);
        const files = Map.groupBy(
          kept.flatMap(one => one.files ?? []),
          ({ bag }) => bag,
        );
        for (const { bags = [], onTheWay } of kept) {
          for (const bag of [...bags, ...onTheWay.flatMap(one => one.bags ?? [])])
            leftBags.set(bag, files.get(bag) ?? []);
        }
        returnedFiles.set(
          held =>
            new Map([...held, ...Array.from(files, ([bag, all]) => [bag, all.map(({ about }) => about)] as const)]),
        );
        keeping.noteChange(before, now);
        const inNew = kept.filter(({ sessionId }) => !isConversation(sessionId));
        keeping.soon(...inNew.map(({ sessionId }) => sessionId));
        for (const { sessionId, permissionMode } of kept) {
          if (permissionMode) options.modes?.takeBack(isConversation(sessionId) ? sessionId : NEW_CHAT, permissionMode);
        }
        store.set(now);
        look();
        if (inNew.some(one => one.key || one.onTheWay.length > 0 || one.sessionId !== NEW_CHAT))
          options.onLeftInNew?.();
      })();
    },

    start(): () => void {
      const stops = [
        chats.subscribe(look),
        along.subscribe(() => {
          keeping.noteFiles();
          look();
        }),
        options.modes?.onChanged(keeping.soon),
      ];
      return () => {
        for (const stop of stops) if (typeof stop === 'function') stop();
      };
    },
  };
}
/** The same each time: pages compare it. */
const NONE: readonly string[] = [];
