/**
 * One list of messages for a chat, made of what its sources send of them: pages of its history, runs while they
 * stream, and what the window itself shows before Core has stored it.
 */
import type { JsonRecord } from '../../shared/reading/read.ts';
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

const isBlank = (value: unknown) => typeof value === 'string' && value.trim() === '';

/** The previous message with what the incoming one tells. Nothing that is known is lost to a copy that lacks it. */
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
      !(losesText && key === 'content'),
  );
  const merged: JsonRecord = { ...previous, ...Object.fromEntries(told) };
  if (merged.durableRun !== previous.durableRun) {
    merged.durableRun = mergeDurableRunRecords(previous.durableRun, incoming.durableRun);
  }
  return merged;
}

const withId = (message: StableChatMessage, id: string) => (message.id === id ? message : { ...message, id });

/** The messages merged so far. Each keeps its place when others go, so that no index has to be built again. */
class MergedMessages {
  readonly #places: (StableChatMessage | null)[] = [];
  readonly #placesByAlias = new Map<string, number[]>();
  readonly #ids = new Set<string>();

  get messages(): StableChatMessage[] {
    return this.#places.filter(message => message !== null);
  }

  add(message: StableChatMessage): void {
    const same = this.#placesOfSame(message);
    const [place] = same;
    if (place === undefined) {
      this.#put(this.#places.length, message, this.#freeId(message.id));
      return;
    }
    const held = same.map(at => this.#take(at));
    const merged = normalizeStableChatMessage([...held, message].reduce(mergeDefinedFields, {}));
    const shownId = held[0]!.id;
    const keepsShownId = this.#ids.has(merged.id) && shownId !== '' && !this.#ids.has(shownId);
    this.#put(place, merged, keepsShownId ? shownId : this.#freeId(merged.id));
  }

  /** Where the message stands already, in ascending order: in several places when it was not known to be one. */
  #placesOfSame(message: StableChatMessage): number[] {
    const found = identityAliases(message).flatMap(alias => this.#placesByAlias.get(alias) ?? []);
    if (found.length === 0) return found;
    const candidates = [...new Set(found)]
      .filter(at => strongIdentitiesAreCompatible([this.#places[at]!, message]))
      .sort((a, b) => a - b);
    if (strongIdentitiesAreCompatible(candidates.map(at => this.#places[at]!))) return candidates;
    const exact = candidates.filter(at => exactStrongMatch(this.#places[at]!, message));
    return exact.length === 1 ? exact : [];
  }

  #freeId(id: string): string {
    let free = id;
    for (let number = 2; this.#ids.has(free); number++) free = `${id}:${number}`;
    return free;
  }

  #put(place: number, message: StableChatMessage, id: string): void {
    const placed = withId(message, id);
    this.#places[place] = placed;
    this.#ids.add(id);
    for (const alias of identityAliases(placed)) {
      const places = this.#placesByAlias.get(alias);
      if (places) places.push(place);
      else this.#placesByAlias.set(alias, [place]);
    }
  }

  #take(place: number): StableChatMessage {
    const message = this.#places[place]!;
    this.#places[place] = null;
    this.#ids.delete(message.id);
    for (const alias of identityAliases(message)) {
      const others = this.#placesByAlias.get(alias)?.filter(at => at !== place) ?? [];
      this.#placesByAlias.set(alias, others);
    }
    return message;
  }
}

/** What the window already shows keeps the key under which it is shown. */
function asShown(value: unknown): StableChatMessage {
  const message = normalizeStableChatMessage(value);
  const shown = asMessage(value);
  return displayId(shown) && shown.chatIdentitySource ? withId(message, displayId(shown)) : message;
}

/** The visible messages with the incoming ones merged into them, in order; the visible list itself when none came. */
export function mergeStableChatMessages(
  visible: readonly StableChatMessage[],
  incoming: readonly unknown[],
): readonly StableChatMessage[] {
  if (incoming.length === 0) return visible;
  const merged = new MergedMessages();
  for (const message of visible) merged.add(asShown(message));
  for (const message of incoming) merged.add(normalizeStableChatMessage(message));
  return sortStableChatMessages(merged.messages);
}
