/** The chats that were opened in this window: their messages, and the runs that write them. */

import {
  applyChatSessionProjection,
  beginChatSessionProjectionRequest,
  type ChatSessionProjectionRequest,
  emptyChatSessionProjection,
} from '../../../core-adapter/conversation-facts/messages/messageStability.ts';
import { readAllTextSegments } from '../../../core-adapter/conversation-facts/progress/assistantRunTextSegments.ts';
import { readRunStatusLineReadResponse } from '../../../core-adapter/run-stream/frames/statusLine.ts';
import { type Cancel, type Clock, pause, systemClock } from '../../../shared/clock.ts';
import type { WindowApi } from '../../../window-contract/api.ts';
import type { EventPayloads } from '../../../window-contract/eventPayloads.ts';
import type { WindowMessage } from '../../../window-contract/requests/chat.ts';
import { ask, isRefusal, type Refusal } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';
import { type Chat, type ChatMessage, EMPTY_CHAT, runningIn, unwrittenReplies } from './chatState.ts';
import {
  foldRunEvent,
  goesOnBehind,
  isRunning,
  type LiveRun,
  newLiveRun,
  RUN_CHANNELS,
  type RunChannel,
  withReadSegments,
  withReadStatusLine,
} from './liveRun.ts';

const RETRY_MS = [2_000, 4_000, 8_000, 16_000, 30_000] as const;
/** How often Core is asked about what goes on after a reply, which no stream tells. */
const STATUS_EVERY_MS = 10_000;
/** Those that somebody looked at last stay at hand. The others are read again when somebody opens them. */
const KEPT_CHATS = 20;
/** How many pages of events are read at most to show what a run did. */
const EVENT_PAGES = 5;

export interface ChatsOptions {
  api: Pick<WindowApi, 'on' | 'conversation' | 'run'>;
  /** Told of every reading whether Core answered. */
  reached?: (didAnswer: boolean) => void;
  /** Called as a chat is asked for. What it gives hears the messages that Core has, and those that are still being sent there. */
  onRead?: (conversationId: string) => (messages: readonly ChatMessage[], unsent: readonly WindowMessage[]) => void;
  /** A message is on its way there, and a page of the chat may not know of it yet. */
  isSending?: (conversationId: string) => boolean;
  /** Some message there is not settled. */
  isBusy?: (conversationId: string) => boolean;
  clock?: Clock;
}

export type ChatsStore = ReturnType<typeof createChats>;

export function createChats(options: ChatsOptions) {
  const { api, reached = () => {}, onRead = () => () => {}, clock = systemClock } = options;
  const { isSending = () => false, isBusy = () => false } = options;
  const store = createStore<ReadonlyMap<string, Chat>>(new Map());
  let projection = emptyChatSessionProjection;
  /** The chat that somebody looks at: only that one is tried again by itself. */
  let open: string | null = null;
  let cancelRetry: Cancel = () => {};
  let cancelWatching: Cancel | null = null;
  let failures = 0;
  /** What was read of runs, by chat. */
  const asked = new Map<string, Set<string>>();
  /** The chats that were opened, the latest one at the end. */
  const opened = new Set<string>();

  const of = (id: string): Chat => store.get().get(id) ?? EMPTY_CHAT;
  function change(id: string, step: (chat: Chat) => Partial<Chat>) {
    const chat = of(id);
    const changes = Object.entries(step(chat)).filter(([key, value]) => chat[key as keyof Chat] !== value);
    if (changes.length > 0 || !store.get().has(id)) {
      store.set(held => new Map(held).set(id, { ...chat, ...Object.fromEntries(changes) }));
    }
  }

  /** Merges messages into the chat; without a request they belong to the newest one. */
  function take(id: string, incoming: readonly unknown[], request?: ChatSessionProjectionRequest): boolean {
    const newest = {
      sessionId: id,
      generation: projection.generationsBySession.get(id) ?? 0,
      clearEpoch: projection.clearEpochsBySession.get(id) ?? 0,
    };
    const { state, applied, targetMessages } = applyChatSessionProjection(projection, id, request ?? newest, incoming);
    projection = state;
    if (applied) change(id, () => ({ messages: targetMessages as readonly ChatMessage[] }));
    return applied;
  }

  /** Takes away what the window alone has shown. */
  function drop(id: string, isGone: (message: ChatMessage) => boolean) {
    const messages = of(id).messages.filter(message => !isGone(message));
    projection = { ...projection, factsBySession: new Map(projection.factsBySession).set(id, messages) };
    change(id, () => ({ messages }));
  }

  const changeRun = (id: string, runId: string, step: (held: LiveRun) => LiveRun) =>
    change(id, ({ runs }) => {
      const held = runs.get(runId) ?? newLiveRun(runId);
      const next = step(held);
      return next === held && runs.has(runId) ? {} : { runs: new Map(runs).set(runId, next) };
    });

  /** The question stands where Core puts it, and its reply has a place before the first word. */
  function place({ sessionId, runId, messageId, requestId, run }: EventPayloads['runtime:run']) {
    const { messages } = of(sessionId);
    const timestamp = (run.createdAt && Date.parse(run.createdAt)) || clock.now();
    const incoming: object[] = [];
    const question = messages.find(one => one.role === 'user' && one.clientMessageId === requestId);
    if (question && question.conversationSeq === undefined && question.chatPresentationRunId !== runId) {
      const { id } = question;
      incoming.push({ id, clientMessageId: requestId, role: 'user', chatPresentationRunId: runId, timestamp });
    }
    const hasReply = messages.some(one => one.role === 'assistant' && (one.runId === runId || one.id === messageId));
    // A run that was stopped because its message failed leaves nothing.
    const isShown = run.pending || question !== undefined;
    if (!hasReply && messageId && isShown) {
      incoming.push({ messageId, runId, role: 'assistant', content: '', timestamp });
    }
    if (incoming.length > 0) take(sessionId, incoming);
  }

  function hear<Channel extends RunChannel>(channel: Channel, payload: EventPayloads[Channel]) {
    const { sessionId, runId } = payload;
    if (!sessionId || !store.get().has(sessionId)) return;
    changeRun(sessionId, runId, held => foldRunEvent(held, channel, payload));
    if (channel === 'runtime:run') {
      const told = payload as EventPayloads['runtime:run'];
      place(told);
      if (!told.run.pending) watchBackground(sessionId);
    }
    // Nobody follows the run any more, but it may go on: whoever reads the chat again picks it up.
    if (channel === 'chat:error' && (payload as EventPayloads['chat:error']).lost) retryLater(sessionId);
  }

  /** What the run is at now. */
  async function readStatusLine(id: string, runId: string): Promise<void> {
    const answer = await ask(api.run.statusLineRead({ runId }));
    const read = isRefusal(answer) ? null : readRunStatusLineReadResponse(answer.payload);
    if (!isOpened(id)) return;
    const { statusLine } = read?.runId === runId ? read : {};
    const isOfUse = statusLine && (of(id).runs.has(runId) || goesOnBehind({ statusLine }));
    if (isOfUse) changeRun(id, runId, held => withReadStatusLine(held, statusLine));
    watchBackground(id);
  }

  function watchBackground(id: string) {
    if (id !== open || cancelWatching) return;
    const behind = [...of(id).runs.values()].findLast(run => !isRunning(run) && goesOnBehind(run));
    if (!behind) return;
    cancelWatching = clock.after(STATUS_EVERY_MS, () => {
      cancelWatching = null;
      void readStatusLine(id, behind.runId);
    });
  }

  function retryLater(id: string) {
    if (id !== open) return;
    cancelRetry();
    cancelRetry = clock.after(RETRY_MS[Math.min(failures++, RETRY_MS.length - 1)]!, () => void load(id));
  }

  async function load(id: string): Promise<void> {
    if (id === open) cancelRetry();
    const begun = beginChatSessionProjectionRequest(projection, id);
    projection = begun.state;
    change(id, () => ({ isLoading: true }));
    const tell = onRead(id);
    const answer = await ask(api.conversation.loadMessages(id));
    reached(!isRefusal(answer));
    if (isRefusal(answer)) {
      change(id, () => ({ isLoading: false, failure: answer }));
      retryLater(id);
      return;
    }
    const unsent = answer.filter(({ status }) => status === 'unsent');
    const stored = unsent.length > 0 ? answer.filter(one => !unsent.includes(one)) : answer;
    if (!take(id, stored, begun.request)) return;
    if (id === open) failures = 0;
    take(id, unwrittenReplies(of(id).messages));
    change(id, () => ({ isLoading: false, isLoaded: true, failure: null }));
    tell(of(id).messages, unsent);
    const { runs, messages } = of(id);
    const newest = messages.findLast(({ runId }) => runId)?.runId;
    for (const run of runs.values()) if (isRunning(run) && !run.statusLine) void readStatusLine(id, run.runId);
    // Its subtasks may still run.
    if (newest && !runs.has(newest)) void readStatusLine(id, newest);
  }

  async function loadOlder(id: string): Promise<void> {
    const { hasOlder, isLoadingOlder } = of(id);
    if (!hasOlder || isLoadingOlder) return;
    change(id, () => ({ isLoadingOlder: true }));
    const answer = await ask(api.conversation.loadOlderMessages(id));
    reached(!isRefusal(answer));
    if (!isRefusal(answer)) {
      take(id, answer.messages);
      take(id, unwrittenReplies(of(id).messages));
      change(id, () => ({ hasOlder: answer.hasMoreMessages }));
    }
    // Who looks at the first messages asks again as soon as this has ended.
    else await pause(clock, RETRY_MS[0]);
    change(id, () => ({ isLoadingOlder: false }));
  }

  /** Reads what a run did and wrote, which pages of the history leave out. The events come as `runtime:run`. */
  async function readRun(id: string, runId: string, tries = 0): Promise<void> {
    const ofChat = asked.get(id) ?? new Set();
    if (ofChat.has(runId)) return;
    asked.set(id, ofChat.add(runId));
    let isWhole = true;
    const note = <T extends object>(answer: T | Refusal): T | null => {
      if (!isRefusal(answer)) return answer;
      if (answer.status !== 404) isWhole = false;
      return null;
    };
    const readText = readAllTextSegments(runId, async after => {
      const answer = await ask(api.run.textSegmentsRead(runId, after === null ? undefined : { after }));
      return note(answer)?.payload;
    });
    for (let page = 0, afterSeq = 0; page < EVENT_PAGES; page++) {
      const answer = note(await ask(api.run.listEvents(runId, { afterSeq })));
      const { run } = of(id).runs.get(runId) ?? {};
      const reachedSeq = run?.lastContiguousSeq ?? 0;
      if (!answer || reachedSeq <= afterSeq || reachedSeq >= (run?.lastSnapshotSeq ?? 0)) break;
      afterSeq = reachedSeq;
    }
    const segments = await readText;
    if (segments && isOpened(id)) changeRun(id, runId, held => withReadSegments(held, segments));
    if (isWhole) return;
    // Whoever looks at it sees an answer without its end, and nothing else asks for that.
    const wait = RETRY_MS[tries];
    if (wait !== undefined) await pause(clock, wait);
    ofChat.delete(runId);
    if (wait !== undefined && id === open) await readRun(id, runId, tries + 1);
  }

  function forget(id: string) {
    const factsBySession = new Map(projection.factsBySession);
    factsBySession.delete(id);
    projection = { ...projection, factsBySession };
    asked.delete(id);
    opened.delete(id);
    store.set(held => {
      const next = new Map(held);
      next.delete(id);
      return next;
    });
  }
  function letGoOfOld() {
    for (const id of [...opened].slice(0, -KEPT_CHATS)) {
      const { isLoading, isLoadingOlder, problem, runs } = of(id);
      const isAtWork = isLoading || isLoadingOlder || isBusy(id) || [...runs.values()].some(isRunning);
      if (!isAtWork && !problem) forget(id);
    }
  }

  const isOpened = (id: string) => store.get().has(id);
  const subscriptions = () => [
    ...RUN_CHANNELS.map(channel => api.on(channel, payload => hear(channel, payload as never))),
    api.on('chat:complete', ({ sessionId, message }) => void (isOpened(sessionId) && take(sessionId, [message]))),
    api.on('conversation:artifact', ({ sessionId, message }) => {
      if (isOpened(sessionId)) take(sessionId, [message]);
    }),
    api.on('conversation:history', ({ sessionId, hasMoreMessages: hasOlder }) => {
      if (isOpened(sessionId)) change(sessionId, () => ({ hasOlder }));
    }),
  ];

  return {
    get: store.get,
    subscribe: store.subscribe,
    of,
    change,
    take,
    drop,
    load,
    loadOlder,
    readRun,
    forget,

    start(): () => void {
      const stops = subscriptions();
      return () => {
        cancelRetry();
        for (const stop of stops.splice(0)) stop();
      };
    },

    /** Somebody looks at the chat. What is known of it is read again, too: somebody may have written elsewhere. */
    open(id: string): () => void {
      open = id;
      failures = 0;
      opened.delete(id);
      opened.add(id);
      letGoOfOld();
      if (!isSending(id)) void load(id);
      return () => {
        cancelRetry();
        cancelWatching?.();
        cancelWatching = null;
        open = null;
      };
    },
    /** Somebody may have written in the open chat elsewhere. What runs here is told live, and read once it is over. */
    async lookAgain(): Promise<void> {
      if (open === null) return;
      const chat = of(open);
      if (chat.isLoaded && !chat.isLoading && !isSending(open) && !runningIn(chat)) await load(open);
    },
    /** The network may be back. */
    retry() {
      if (open === null) return;
      const { failure, runs } = of(open);
      if (failure || [...runs.values()].some(({ outage }) => outage?.lost)) void load(open);
    },

    /** The chat of a new conversation goes on under the id that Core gave it. */
    rename(from: string, to: string) {
      take(to, of(from).messages);
      change(to, ({ messages }) => ({ ...of(from), messages, isLoaded: true }));
    },
  };
}
