/**
 * The account's conversations, newest first. Core keeps them; what the person changes shows at once and is then asked
 * for.
 * `readPage`, `readGroups` and `readConversation` are assumed.
 */
import {
  projectConversationSummary,
  UNTITLED_CONVERSATION,
} from '../../core-adapter/conversation-facts/messages/conversationMetadata.ts';
import { isAssistantRunTerminalStatusV1 } from '../../core-adapter/fact-forms/assistantRunStatus.ts';
import { PLACEMENT } from '../../core-contracts/conversations/values.ts';
import { type Cancel, type Clock, passedSince, systemClock } from '../../shared/clock.ts';
import { sameJson, withFields } from '../../shared/json.ts';
import { isRecord, orNull, readable, record, rows } from '../../shared/reading/read.ts';
import { displayText, like, text } from '../../shared/reading/values.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import type { ConversationSession } from '../../window-contract/requests/chat.ts';
import { ask, asOftenAsNeeded, isRefusal, type Refusal, settled } from './bridge.ts';
import { createStore } from './createStore.ts';
import type { KeptByConversation } from './keptByConversation.ts';

export type Conversation = ConversationSession;
/** What the person can change of one. */
export interface ConversationChanges {
  title?: string;
  pinned?: boolean;
}

export const isUntitled = ({ label }: Pick<Conversation, 'label'>) => label === UNTITLED_CONVERSATION;

function changedBy(conversation: Conversation, { title, pinned }: ConversationChanges): Conversation {
  const { pinned: was, ...rest } = conversation;
  const label = title === undefined ? conversation.label : title.trim() || UNTITLED_CONVERSATION;
  return { ...rest, label, ...((pinned ?? was) && { pinned: true }) };
}

export interface Conversations {
  /** Null until they were first read. */
  list: readonly Conversation[] | null;
  /** Why the last reading failed. */
  failure: Refusal | null;
  /** Where an answer is being made, as far as this window has heard. */
  running: ReadonlySet<string>;
  /** On their way out, until Core has deleted them. */
  leaving: ReadonlySet<string>;
  /** Where an answer has ended that nobody has looked at yet. */
  ended: ReadonlySet<string>;
  /** Core has more than it lists at first. */
  hasOlder: boolean;
  /** Those that were opened without being listed, such as an old one that was found. Null for one that Core has no more. */
  unlisted: ReadonlyMap<string, Conversation | null>;
}

/** So many are listed at first. */
const FIRST = 100;
const toSummary = (value: unknown) => projectConversationSummary(value) ?? undefined;
const readPage = record({ conversations: rows(toSummary), nextCursor: orNull(text(2_048)) });
/** In one text, or as Core's conversations tell theirs. */
function readPlacement(value: unknown): string | undefined {
  const { kind, nodeId } = isRecord(value) ? value : {};
  return like(PLACEMENT)(isRecord(value) ? (kind === 'device' ? `device:${nodeId}` : kind) : value);
}
const readGroups = record({ groups: readable(record({ placement: readPlacement, name: orNull(displayText(200)) })) });
const readConversation = record({ conversation: toSummary });

const NONE: ReadonlySet<string> = new Set();
const EMPTY: Conversations = {
  list: null,
  failure: null,
  running: NONE,
  leaving: NONE,
  ended: NONE,
  hasOlder: false,
  unlisted: new Map(),
};
/** Whatever else failed waits for it, too. */
const RETRY_MS = [5_000, 10_000, 15_000] as const;
/** Coming back to the window reads the list again, unless it was read this recently. */
const FRESH_MS = 30_000;

/** Where chats are kept: in the service itself, or on one of the account's computers. */
export interface ChatGroup {
  /** `cloud`, or `device:` and the computer's node. */
  placement: string;
  name: string | null;
}

interface ChatPlace {
  placement: string;
  before?: string;
}

interface PlacePage {
  ids: string[];
  /** Where the next page begins, if there is one. */
  next: string | null;
  /** Some of them were not listed before. */
  isNew: boolean;
  /** False where the service tells no places apart. */
  isThere: boolean;
}

export interface OwnView {
  pinned?: true | undefined;
  /** An answer has ended that nobody has looked at yet. */
  isNew?: true | undefined;
}

export interface ConversationsOptions {
  api: Pick<WindowApi, 'on' | 'conversation' | 'sessionPlacement'>;
  /** Whether somebody looks at the conversation right now. */
  isInSight?: (id: string) => boolean;
  /** Told of every reading of the list whether Core answered. */
  reached?: (didAnswer: boolean) => void;
  /** What this window alone keeps of chats, where the service does not. */
  ownView?: Pick<KeptByConversation<OwnView>, 'of' | 'set'>;
  clock?: Clock;
}

/** Some answers say `ok` in place of `success`. */
function refusalOf(answer: object): Refusal {
  const { status, unclear } = answer as Partial<Refusal>;
  return { success: false, ...(status && { status }), ...(unclear && { unclear }) };
}

/** How a service answers that keeps neither pins nor what was seen. */
const isKeptHere = ({ status }: { status: number }) => status === 400 || status === 404;

export function createConversations(options: ConversationsOptions) {
  const { api, reached = () => {}, isInSight = () => false, clock = systemClock } = options;
  const { ownView = { of: () => undefined, set() {} } } = options;
  const store = createStore<Conversations>(EMPTY);
  /** As Core last told them. */
  let told = new Map<string, Conversation>();
  /** Those of them that are beyond what Core lists at first: it was asked for them. */
  const older = new Set<string>();
  /** What is still to be read beyond the first, for each place where chats are; null until somebody asks. */
  let ahead: readonly ChatPlace[] | null = null;
  /** Core listed as many as it does at first, so it may have others. */
  let isFull = false;
  /** Asked for and not yet answered, in order. */
  const wishes = new Map<string, ConversationChanges[]>();
  const lines = new Map<string, Promise<unknown>>();
  const runs = new Map<string, Set<string>>();
  /** When each was last changed here, counted: a list that was asked for before does not know of it. */
  const changedAt = new Map<string, number>();
  let changes = 0;
  /** The service does not keep what was seen. */
  let isSeenOwn = false;
  let reading: Promise<void> | null = null;
  let readAt = 0;
  let failures = 0;
  let cancelRetry: Cancel = () => {};

  function withOwnView(one: Conversation): Conversation {
    const { pinned, isNew } = ownView.of(one.id) ?? {};
    return pinned || isNew ? { ...one, ...(pinned && { pinned }), ...(isNew && { unread: true }) } : one;
  }
  function keepOwn(id: string, change: OwnView) {
    const next = { ...ownView.of(id), ...change };
    ownView.set(id, next.pinned || next.isNew ? next : undefined);
  }

  function show() {
    store.set(held => {
      const shown = [...told.values()]
        .map(withOwnView)
        .map(one => (wishes.get(one.id) ?? []).reduce(changedBy, one))
        .sort((a, b) => b.updatedAt - a.updatedAt);
      const before = new Map(held.list?.map(one => [one.id, one]));
      const list = shown.map(one => {
        const same = before.get(one.id);
        return same && sameJson(same, one) ? same : one;
      });
      const isSame = held.list?.length === list.length && list.every((one, at) => one === held.list?.[at]);
      const hasOlder = ahead ? ahead.length > 0 : isFull;
      return isSame && hasOlder === held.hasOlder ? held : { ...held, list: isSame ? held.list : list, hasOlder };
    });
  }

  /** A service without such groups keeps all chats itself. */
  async function readPlaces(): Promise<ChatGroup[] | Refusal> {
    const answer = await ask(api.sessionPlacement.request('groups.get'));
    if (answer.status === 404) return [{ placement: 'cloud', name: null }];
    return ('ok' in answer && answer.ok && readGroups(answer.data)?.groups) || { success: false };
  }

  /** One page of the chats of a place, which are listed from then on. */
  async function readPlace({ placement, before }: ChatPlace): Promise<PlacePage | Refusal> {
    const since = changes;
    const place = { placement, ...(before !== undefined && { before }) };
    const answer = await ask(api.sessionPlacement.request('conversations.list', { ...place, limit: FIRST }));
    // This service gives only the first.
    if (answer.status === 404) return { ids: [], next: null, isNew: false, isThere: false };
    const page = 'ok' in answer && answer.ok ? readPage(answer.data) : undefined;
    if (!page) return { success: false };
    // The first page is the list that is known, and one may have been deleted while the page was on its way.
    const added = page.conversations.filter(({ id }) => !told.has(id) && (changedAt.get(id) ?? 0) <= since);
    for (const one of added) {
      older.add(one.id);
      told.set(one.id, one);
    }
    if (added.length > 0) show();
    const { nextCursor } = page;
    // A place that gives the same page for ever has no other.
    const next = nextCursor === before ? null : nextCursor;
    return { ids: page.conversations.map(({ id }) => id), next, isNew: added.length > 0, isThere: true };
  }

  const changed = (id: string) => changedAt.set(id, ++changes);
  const find = (id: string | null): Conversation | null =>
    told.get(id ?? '') ?? store.get().unlisted.get(id ?? '') ?? null;
  /** What is new of one that need not be listed. Null when Core has it no more. */
  function take(id: string, now: Conversation | null) {
    if (now && told.has(id)) told.set(id, now);
    else if (store.get().unlisted.get(id)) {
      store.set(held => ({ ...held, unlisted: new Map(held.unlisted).set(id, now) }));
    }
  }
  function keep(conversation: Conversation) {
    told.set(conversation.id, conversation);
    changed(conversation.id);
    show();
  }
  function drop(id: string) {
    told.delete(id);
    older.delete(id);
    take(id, null);
    ownView.set(id, undefined);
    changed(id);
    if (runs.delete(id)) showRuns();
    note('ended', id, false);
    show();
  }
  function showRuns() {
    const running = new Set(runs.keys());
    store.set(held => (sameJson([...running], [...held.running]) ? held : { ...held, running }));
  }
  const note = (name: 'leaving' | 'ended', id: string, is: boolean) =>
    store.set(held => {
      if (held[name].has(id) === is) return held;
      const next = new Set(held[name]);
      if (is) next.add(id);
      else next.delete(id);
      return { ...held, [name]: next };
    });
  const leave = (id: string, leaving: boolean) => note('leaving', id, leaving);

  /** Core keeps it for all devices of the account. Where it cannot, this window remembers what is new. */
  async function tellSeen(id: string): Promise<void> {
    const answer = await ask(api.sessionPlacement.request('view.seen', { conversationId: id }));
    if (!('ok' in answer)) return;
    if (answer.ok) isSeenOwn = false;
    else if (isKeptHere(answer)) {
      isSeenOwn = true;
      for (const ended of store.get().ended) keepOwn(ended, { isNew: true });
    }
  }
  function see(id: string) {
    const held = told.get(id);
    const isOwnNew = ownView.of(id)?.isNew;
    if (!held?.unread && !isOwnNew && !store.get().ended.has(id)) return;
    if (isOwnNew) keepOwn(id, { isNew: undefined });
    note('ended', id, false);
    if (held) {
      const { unread: _, ...seen } = held;
      keep(seen);
    }
    void tellSeen(id);
  }

  async function read() {
    cancelRetry();
    const asked = changes;
    const answer = await ask(api.conversation.list());
    reached(!isRefusal(answer));
    if (isRefusal(answer)) {
      store.set(held => withFields<Conversations>(held, { failure: answer }));
      cancelRetry = clock.after(RETRY_MS[Math.min(failures++, RETRY_MS.length - 1)]!, load);
      return;
    }
    failures = 0;
    readAt = clock.now();
    isFull = answer.length >= FIRST;
    const isNewer = (id: string) => (changedAt.get(id) ?? 0) > asked;
    const mine = [...told.values()].filter(one => isNewer(one.id));
    const listed = answer.filter(one => !isNewer(one.id));
    if (ahead !== null && answer.length >= FIRST) {
      // Newer ones have pushed some off the end of the list, which are there as before.
      const end = Math.min(...answer.filter(({ pinned }) => !pinned).map(({ updatedAt }) => updatedAt));
      for (const { id, updatedAt } of told.values()) if (updatedAt <= end) older.add(id);
    }
    for (const { id } of answer) older.delete(id);
    const beyond = [...told.values()].filter(({ id }) => older.has(id) && !isNewer(id));
    told = new Map([...beyond, ...listed, ...mine].map(one => [one.id, one]));
    store.set(held => withFields<Conversations>(held, { failure: null }));
    show();
  }

  /** One reading at a time: who asks meanwhile waits for the same. */
  function load(): Promise<void> {
    reading ??= read().finally(() => {
      reading = null;
    });
    return reading;
  }

  /** A reading that is under way may have begun too early. */
  async function loadAnew(): Promise<void> {
    await reading;
    await load();
  }

  /** Core refuses a change that did not know of the one before, so those of a conversation go one after the other. */
  async function update(
    id: string,
    wish: ConversationChanges,
    request: () => Promise<Conversation | Refusal>,
  ): Promise<Refusal | null> {
    wishes.set(id, [...(wishes.get(id) ?? []), wish]);
    show();
    const before = lines.get(id);
    const turn = (async () => {
      await before;
      return request();
    })();
    lines.set(id, turn);
    const answer = await turn;
    if (lines.get(id) === turn) lines.delete(id);
    const left = wishes.get(id)?.filter(one => one !== wish) ?? [];
    if (left.length > 0) wishes.set(id, left);
    else wishes.delete(id);
    if (!isRefusal(answer)) take(id, answer);
    changed(id);
    show();
    return isRefusal(answer) ? answer : null;
  }

  /** For an answer that got lost: the conversation, where Core has it as it was wished. */
  async function lookFor(id: string, isSo: (now: Conversation) => boolean): Promise<Conversation | false | null> {
    const now = await ask(api.conversation.get(id));
    if (isRefusal(now) || !now) return null;
    return isSo(now) && now;
  }

  async function askName(id: string, title: string): Promise<Conversation | Refusal> {
    const wished = title.trim() || UNTITLED_CONVERSATION;
    const answer = await settled(api.conversation.updateMetadata(id, { title }), () =>
      lookFor(id, ({ label }) => label === wished),
    );
    return 'session' in answer ? answer.session : answer;
  }

  async function askPin(id: string, pinned: boolean): Promise<Conversation | Refusal> {
    const answer = await ask(api.sessionPlacement.request('view.pin', { conversationId: id, pinned }));
    const held = find(id);
    if (!held) return { success: false };
    const isOwn = 'ok' in answer && isKeptHere(answer);
    if (!('ok' in answer) || (!answer.ok && !isOwn)) {
      return settled(Promise.resolve(refusalOf(answer)), () => lookFor(id, now => Boolean(now.pinned) === pinned));
    }
    keepOwn(id, { pinned: isOwn && pinned ? true : undefined });
    return isOwn ? held : (readConversation(answer.data)?.conversation ?? changedBy(held, { pinned }));
  }

  /** Core names a conversation after its first exchange, and tells nobody. */
  function nameFirst(id: string) {
    const conversation = told.get(id);
    if (conversation && isUntitled(conversation)) void loadAnew();
  }

  const subscriptions = () => [
    api.on('conversation:metadata', ({ session }) => {
      if (told.has(session.id)) keep(session);
      else take(session.id, session);
    }),
    api.on('conversation:autoTitle', ({ sessionId, autoTitle }) => {
      const held = told.get(sessionId);
      const title = autoTitle['value'];
      // A title that somebody gave stays.
      if (held && isUntitled(held) && typeof title === 'string') keep(changedBy(held, { title }));
    }),
    api.on('runtime:run', ({ sessionId, runId, run }) => {
      const held = runs.get(sessionId) ?? new Set();
      if (!isAssistantRunTerminalStatusV1(run.status)) held.add(runId);
      else if (held.delete(runId)) {
        nameFirst(sessionId);
        if (isInSight(sessionId)) void tellSeen(sessionId);
        else {
          note('ended', sessionId, true);
          if (isSeenOwn) keepOwn(sessionId, { isNew: true });
        }
      }
      if (held.size > 0) runs.set(sessionId, held);
      else runs.delete(sessionId);
      showRuns();
    }),
  ];

  return {
    get: store.get,
    subscribe: store.subscribe,
    /** Also one that is not listed, once Core was asked for it. */
    find,
    load,

    start(): () => void {
      const stops = subscriptions();
      return () => {
        cancelRetry();
        for (const stop of stops.splice(0)) stop();
      };
    },

    readPlaces,
    readPlace,

    /** Asks what Core has of one that is not listed, or that could not be loaded. */
    async lookUp(id: string): Promise<void> {
      const answer = await ask(api.conversation.get(id));
      if (isRefusal(answer)) return;
      if (answer === null && told.has(id)) drop(id);
      store.set(held => ({ ...held, unlisted: new Map(held.unlisted).set(id, answer) }));
    },

    /** The next ones beyond those that are listed. */
    async loadOlder(): Promise<Refusal | null> {
      const places = ahead ?? (await readPlaces());
      if (isRefusal(places)) return places;
      let left: readonly ChatPlace[] = places;
      ahead = left;
      let isNew = false;
      for (let place = left[0]; place && !isNew; place = left[0]) {
        const page = await readPlace(place);
        if (isRefusal(page)) return page;
        const { next, isThere } = page;
        ({ isNew } = page);
        left = isThere ? [...(next === null ? [] : [{ ...place, before: next }]), ...left.slice(1)] : [];
        ahead = left;
      }
      show();
      return null;
    },

    /** Opens a new one that knows in short what was said in this one. */
    async carryOver(conversationId: string, language: 'zh' | 'en'): Promise<Conversation | Refusal> {
      const known = new Set(told.keys());
      const answer = await ask(api.sessionPlacement.request('carry.over', { conversationId, language }));
      const made = 'ok' in answer && answer.ok ? readConversation(answer.data)?.conversation : undefined;
      if (made) {
        keep(made);
        return made;
      }
      const { unclear, ...refusal } = refusalOf(answer);
      if (!unclear && !('ok' in answer && answer.ok)) return refusal;
      // It may have been made all the same: then it is the one that is new.
      await loadAnew();
      const { projectId } = find(conversationId) ?? {};
      const fresh = [...told.values()].filter(one => !known.has(one.id) && one.projectId === projectId);
      const isRead = store.get().failure === null;
      if (fresh.length === 1) return fresh[0]!;
      return isRead && fresh.length === 0 ? refusal : { ...refusal, unclear: true };
    },

    /** For the moment when the person comes back to the window. */
    refresh: () => (passedSince(clock, readAt) > FRESH_MS ? load() : Promise.resolve()),

    /** Makes one at Core, as the first message of a new chat needs it. */
    async create(
      title = '',
      projectId: string | null = null,
      key: string = crypto.randomUUID(),
    ): Promise<Conversation | Refusal> {
      const answer = await ask(api.conversation.create(title, projectId, key));
      if (!isRefusal(answer)) keep(answer);
      return answer;
    },

    /** Moves it to the top, for a message that was just sent. */
    touch(id: string) {
      const held = told.get(id);
      if (held) keep({ ...held, updatedAt: Math.max(held.updatedAt, clock.now()) });
    },

    /** Somebody looks at it. */
    see,

    rename: (id: string, title: string) => update(id, { title }, () => askName(id, title)),
    pin: (id: string, pinned: boolean) => update(id, { pinned }, () => askPin(id, pinned)),

    /** Null when it is gone. */
    async remove(id: string): Promise<Refusal | null> {
      leave(id, true);
      const answer = await asOftenAsNeeded(() => api.conversation.delete(id));
      leave(id, false);
      if (isRefusal(answer)) return answer;
      drop(id);
      return null;
    },
  };
}

export type ConversationsStore = ReturnType<typeof createConversations>;
