/** The order in which a chat shows its messages, the same on every machine. */
import type { JsonRecord } from '../../../shared/reading/read.ts';
import {
  asMessage,
  canonicalSequence,
  clientMessageId,
  coreMessageId,
  displayId,
  optimisticClientBridgeId,
  ownRunId,
  presentationRunId,
  readStableChatTimestamp,
  roleOf,
  runId,
} from './chatMessageIdentity.ts';

/** Compares by Unicode code points. Code units would put rare characters before some common ones. */
export function compareCodePoints(left: string, right: string): number {
  if (left === right) return 0;
  const shorter = Math.min(left.length, right.length);
  let at = 0;
  while (at < shorter && left.charCodeAt(at) === right.charCodeAt(at)) at++;
  if (at === shorter) return left.length - right.length;
  const difference = (place: number) => left.codePointAt(place)! - right.codePointAt(place)!;
  // The first unit that differs may be the second half of a character.
  return (at > 0 && difference(at - 1)) || difference(at);
}

const ascending = (left: number, right: number) => (left < right ? -1 : left > right ? 1 : 0);

/** A text that is equal for equal values only. */
export function stableValueKey(value: unknown, around: readonly object[] = []): string {
  if (value === null) return 'null';
  if (value === undefined) return 'undefined';
  if (typeof value !== 'object') return `${typeof value}:${String(value)}`;
  if (around.includes(value)) return 'circular';
  const path = [...around, value];
  if (Array.isArray(value)) return `array:[${value.map(item => stableValueKey(item, path)).join(',')}]`;
  const members = Object.entries(value).sort(([left], [right]) => compareCodePoints(left, right));
  return `object:{${members.map(([key, member]) => `${key}:${stableValueKey(member, path)}`).join(',')}}`;
}

function identitySortKey(message: JsonRecord): string {
  const sequence = canonicalSequence(message);
  const messageId = coreMessageId(message);
  return [
    sequence === undefined ? '' : `sequence:${String(sequence).padStart(20, '0')}`,
    messageId && `message:${messageId}`,
    displayId(message),
    clientMessageId(message),
    runId(message),
    roleOf(message),
  ].join('|');
}

/** Keeps the messages of one request together where nothing else tells their order. */
function requestGroup(message: JsonRecord): string {
  const run = runId(message) || (optimisticClientBridgeId(message) && presentationRunId(message));
  if (run) return `0:run:${run}`;
  return clientMessageId(message) ? `1:client:${clientMessageId(message)}` : `2:identity:${identitySortKey(message)}`;
}

const ROLES = ['user', 'assistant'];
const roleRank = (message: JsonRecord) => {
  const rank = ROLES.indexOf(roleOf(message));
  return rank < 0 ? ROLES.length : rank;
};

interface Place {
  /** Core's sequence of the message, or of the one of its run that it stands beside. */
  sequence: number;
  /** Before that message, at it, behind it, or at the end. */
  rank: -1 | 0 | 1 | 2;
}

/** Where the messages of this list belong. */
function placesIn(messages: readonly JsonRecord[]): (message: JsonRecord) => Place {
  const runs = new Map<string, { first: number; last: number }>();
  for (const message of messages) {
    const sequence = canonicalSequence(message);
    const run = runId(message);
    if (sequence === undefined || run === '') continue;
    const { first, last } = runs.get(run) ?? { first: sequence, last: sequence };
    runs.set(run, { first: Math.min(first, sequence), last: Math.max(last, sequence) });
  }
  return message => {
    const sequence = canonicalSequence(message);
    if (sequence !== undefined) return { sequence, rank: 0 };
    // A question goes before what its run has stored, a reply that was never stored goes behind it.
    const asked = optimisticClientBridgeId(message) ? runs.get(presentationRunId(message)) : undefined;
    if (asked) return { sequence: asked.first, rank: -1 };
    const own = runs.get(ownRunId(message));
    return own ? { sequence: own.last, rank: 1 } : { sequence: Number.POSITIVE_INFINITY, rank: 2 };
  };
}

/** The same messages in a new list, in the order in which the chat shows them. */
export function sortStableChatMessages<Message>(list: readonly Message[]): Message[] {
  const messages = list.map(asMessage);
  const placeOf = placesIn(messages);
  const rows = messages.map((message, at) => ({
    listed: list[at] as Message,
    message,
    place: placeOf(message),
    writtenAt: readStableChatTimestamp(message).valueMs ?? Number.POSITIVE_INFINITY,
  }));
  rows.sort(
    (left, right) =>
      ascending(left.place.sequence, right.place.sequence) ||
      left.place.rank - right.place.rank ||
      ascending(left.writtenAt, right.writtenAt) ||
      compareCodePoints(requestGroup(left.message), requestGroup(right.message)) ||
      roleRank(left.message) - roleRank(right.message) ||
      compareCodePoints(identitySortKey(left.message), identitySortKey(right.message)) ||
      compareCodePoints(stableValueKey(left.message), stableValueKey(right.message)),
  );
  return rows.map(({ listed }) => listed);
}
