/**
 * One list of messages for a chat, made of what its sources send of them: pages of its history, runs while they
 * stream, and what the window itself shows before Core has stored it.
 */
import { sameJson } from '../../../shared/json.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { mergeDurableRunRecords } from './chatFlowMerge.ts';
import {
  asMessage,
  canonicalSequence,
  coreMessageId,
  displayId,
  identityAliases,
  normalizeStableChatMessage,
  ownRunId,
  type StableChatMessage,
} from './chatMessageIdentity.ts';
import { sortStableChatMessages } from './chatMessageOrder.ts';

/** Whether no two of these messages have different ids or places of Core's. */
function strongIdentitiesAreCompatible(messages: Iterable<JsonRecord>): boolean {
  let id = '';
  let sequence: number | undefined;
  for (const message of messages) {
    const [nextId, next] = [coreMessageId(message), canonicalSequence(message)];
    if ((id && nextId && id !== nextId) || (sequence ?? next) !== (next ?? sequence)) return false;
    id ||= nextId;
    sequence ??= next;
  }
  return true;
}

/** Whether the candidate has all that the incoming message knows of its id and place at Core. */
function exactStrongMatch(candidate: JsonRecord, incoming: JsonRecord): boolean {
  const messageId = coreMessageId(incoming);
  const sequence = canonicalSequence(incoming);
  return (
    (messageId !== '' || sequence !== undefined) &&
    (messageId === '' || messageId === coreMessageId(candidate)) &&
    (sequence === undefined || sequence === canonicalSequence(candidate))
  );
}

const sameChatMessageRun = (left: JsonRecord, right: JsonRecord) =>
  ownRunId(left) !== '' && ownRunId(left) === ownRunId(right);

/** What is told again comes as another object, so that only its text says that it is the same. */
const isSame = (left: unknown, right: unknown) =>
  left === right || (typeof left === 'object' && typeof right === 'object' && sameJson(left, right));

const isBlank = (value: unknown) => typeof value === 'string' && value.trim() === '';

/**
 * The previous message with what the incoming one tells; the very same one when that is nothing new. Nothing that is known
 * is lost to a copy that lacks it.
 */
function mergeDefinedFields(previous: JsonRecord, incoming: JsonRecord): JsonRecord {
  const losesTime = incoming.chatTimestampSource === 'missing' && previous.chatTimestampSource !== 'missing';
  // An empty place for a reply came before its words did.
  const losesText =
    isBlank(incoming.content) &&
    typeof previous.content === 'string' &&
    !isBlank(previous.content) &&
    sameChatMessageRun(previous, incoming);
  const told = Object.entries(incoming).filter(
    ([key, value]) =>
      value !== undefined &&
      value !== null &&
      !(losesTime && (key === 'timestamp' || key === 'chatTimestampSource')) &&
      !(losesText && key === 'content') &&
      !isSame(previous[key], value),
  );
  if (told.length === 0) return previous;
  const merged: JsonRecord = { ...previous, ...Object.fromEntries(told) };
  if (merged.durableRun !== previous.durableRun) {
    merged.durableRun = mergeDurableRunRecords(previous.durableRun, incoming.durableRun);
  }
  return merged;
}

const withId = (message: StableChatMessage, id: string) => (message.id === id ? message : { ...message, id });

/** The message as it was held, where it says nothing else. */
const unlessSame = (held: StableChatMessage, message: StableChatMessage) =>
  Object.keys(message).every(key => isSame(held[key], message[key])) ? held : message;

/** What the window already shows keeps the key under which it is shown. */
function asShown(value: unknown): StableChatMessage {
  const message = normalizeStableChatMessage(value);
  const shown = asMessage(value);
  if (displayId(shown) === '' || !shown.chatIdentitySource) return message;
  return unlessSame(shown as StableChatMessage, withId(message, displayId(shown)));
}

interface Held {
  message: StableChatMessage;
  /** Its place in the list of before, behind that in the order of coming. */
  at: number;
}

/** The messages merged so far, under every name by which the next one may mean them. */
class MergedMessages {
  #held: (Held | null)[] = [];
  readonly #byId = new Map<string, Held>();
  readonly #byAlias = new Map<string, Held[]>();
  #isSettled = true;

  /** Whether a merge that begins with these messages, in any order, would leave them as they are. */
  get isSettled(): boolean {
    return this.#isSettled;
  }

  add(message: StableChatMessage): void {
    const same = this.#sameAs(message);
    const [first] = same;
    if (!first) {
      this.#put(this.#held.length, withId(message, this.#freeId(message.id)));
      return;
    }
    const { message: shown, at } = first;
    if (same.length === 1 && mergeDefinedFields(shown, message) === shown) return;
    for (const one of same) this.#take(one);
    const merged = normalizeStableChatMessage(
      [...same.map(one => one.message), message].reduce(mergeDefinedFields, {}),
    );
    const keepsShownId = this.#byId.has(merged.id) && shown.id !== '' && !this.#byId.has(shown.id);
    const placed = withId(merged, keepsShownId ? shown.id : this.#freeId(merged.id));
    this.#put(at, same.length === 1 ? unlessSame(shown, placed) : placed);
  }

  inOrder(): StableChatMessage[] {
    const list = sortStableChatMessages(this.#held.flatMap(held => held?.message ?? []));
    this.#held = list.map(({ id }, at) => Object.assign(this.#byId.get(id)!, { at }));
    return list;
  }

  /** What the message is already held as, in order: several when they were not known to be one. */
  #sameAs(message: StableChatMessage): Held[] {
    const found = identityAliases(message).flatMap(alias => this.#byAlias.get(alias) ?? []);
    if (found.length === 0) return found;
    const candidates = [...new Set(found)]
      .filter(held => strongIdentitiesAreCompatible([held.message, message]))
      .sort((a, b) => a.at - b.at);
    if (strongIdentitiesAreCompatible(candidates.map(held => held.message))) return candidates;
    const exact = candidates.filter(held => exactStrongMatch(held.message, message));
    return exact.length === 1 ? exact : [];
  }

  #freeId(id: string): string {
    let free = id;
    for (let number = 2; this.#byId.has(free); number++) free = `${id}:${number}`;
    return free;
  }

  #put(at: number, message: StableChatMessage): void {
    const held = { message, at };
    this.#held[at] = held;
    this.#byId.set(message.id, held);
    if (asShown(message) !== message) this.#isSettled = false;
    for (const alias of identityAliases(message)) {
      const others = this.#byAlias.get(alias);
      if (others?.some(other => strongIdentitiesAreCompatible([other.message, message]))) this.#isSettled = false;
      if (others) others.push(held);
      else this.#byAlias.set(alias, [held]);
    }
  }

  #take(held: Held): void {
    this.#held[held.at] = null;
    this.#byId.delete(held.message.id);
    for (const alias of identityAliases(held.message)) {
      const others = this.#byAlias.get(alias)?.filter(other => other !== held) ?? [];
      if (others.length > 0) this.#byAlias.set(alias, others);
      else this.#byAlias.delete(alias);
    }
  }
}

function mergedAnew(visible: readonly StableChatMessage[]): MergedMessages {
  const merged = new MergedMessages();
  for (const message of visible) merged.add(asShown(message));
  return merged;
}

/** What the newest lists were made of, so that one more message costs a long chat next to nothing. */
const known = new WeakMap<readonly StableChatMessage[], MergedMessages>();

/** The visible messages with the incoming ones merged into them, in order; the visible list itself when that is the same. */
export function mergeStableChatMessages(
  visible: readonly StableChatMessage[],
  incoming: readonly unknown[],
): readonly StableChatMessage[] {
  if (incoming.length === 0) return visible;
  const merged = known.get(visible) ?? mergedAnew(visible);
  // From here on it is that of the next list.
  known.delete(visible);
  for (const message of incoming) merged.add(normalizeStableChatMessage(message));
  const next = merged.inOrder();
  const list = next.length === visible.length && next.every((message, at) => message === visible[at]) ? visible : next;
  if (merged.isSettled) known.set(list, merged);
  return list;
}
