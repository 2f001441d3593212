/** Who a message of a chat is, and when it was written: read from the fields that its source happened to fill. */
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import { count } from '../../../shared/reading/values.ts';
import { fullTime } from '../../fact-forms/forms.ts';

export type ChatIdentitySource =
  'message' | 'sequence' | 'optimistic-client' | 'record' | 'run' | 'client' | 'fallback';
type TimestampUnit = 'seconds' | 'milliseconds' | 'iso';

export interface StableChatTimestamp {
  valueMs: number | null;
  source: TimestampUnit | 'missing';
}

/** A message as the window lists it, with all that its sources told. */
export interface StableChatMessage extends JsonRecord {
  /** Its key in the list. */
  id: string;
  /** Milliseconds since the epoch, 0 when nobody told. */
  timestamp: number;
  chatIdentitySource: ChatIdentitySource;
  /** Leads from the question that the window showed at once to the one that Core stored. */
  chatOptimisticClientMessageId: string | undefined;
  chatTimestampSource: StableChatTimestamp['source'];
}

const words = (value: unknown) => (typeof value === 'string' ? value : '');
/** What is no record has no fields. */
export const asMessage = (value: unknown): JsonRecord => (isRecord(value) ? value : {});

export const displayId = (message: JsonRecord): string => words(message.id);
export const roleOf = (message: JsonRecord): string => words(message.role);
export const coreMessageId = (message: JsonRecord): string => words(message.messageId);
/** Core's position of the message in its conversation. */
export const canonicalSequence = (message: JsonRecord): number | undefined => count(message.conversationSeq);
export const runId = (message: JsonRecord): string => words(message.runId);
export const clientMessageId = (message: JsonRecord): string => words(message.clientMessageId);
const durableRunIdOf = (message: JsonRecord) => words(asMessage(message.durableRun).runId);
/** The run with which the window shows a message that Core has not stored. It never leaves the window. */
export const presentationRunId = (message: JsonRecord): string => words(message.chatPresentationRunId);
export const ownRunId = (message: JsonRecord): string =>
  presentationRunId(message) || runId(message) || durableRunIdOf(message);

const SECONDS_BELOW = 1_000_000_000_000;
const UNITS: ReadonlySet<unknown> = new Set<TimestampUnit>(['seconds', 'milliseconds', 'iso']);

export function readStableChatTimestamp(value: unknown): StableChatTimestamp {
  const { timestamp, createdAt, chatTimestampSource } = asMessage(value);
  if (chatTimestampSource === 'missing') return { valueMs: null, source: 'missing' };
  if (typeof timestamp === 'number' && Number.isFinite(timestamp) && timestamp >= 0) {
    // Read before, and in milliseconds since then.
    if (UNITS.has(chatTimestampSource)) {
      return { valueMs: Math.round(timestamp), source: chatTimestampSource as TimestampUnit };
    }
    return timestamp > 0 && timestamp < SECONDS_BELOW
      ? { valueMs: Math.round(timestamp * 1_000), source: 'seconds' }
      : { valueMs: Math.round(timestamp), source: 'milliseconds' };
  }
  const written = fullTime(createdAt);
  const valueMs = written === undefined ? Number.NaN : Date.parse(written);
  return Number.isFinite(valueMs) ? { valueMs, source: 'iso' } : { valueMs: null, source: 'missing' };
}

/** The id under which the window's own question and the one that Core stored meet; empty for any other message. */
export function optimisticClientBridgeId(message: JsonRecord): string {
  const id = clientMessageId(message);
  if (id === '' || message.role !== 'user') return '';
  const bridged = message.chatIdentitySource === 'optimistic-client' && message.chatOptimisticClientMessageId === id;
  return bridged || message.id === id ? id : '';
}

/** The same on every machine and at every start (FNV-1a). */
function stableTextHash(text: string): string {
  let hash = 0x811c9dc5;
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 0x01000193);
  return (hash >>> 0).toString(16).padStart(8, '0');
}

function identityForDisplay(message: JsonRecord, at: StableChatTimestamp): { id: string; source: ChatIdentitySource } {
  const messageId = coreMessageId(message);
  if (messageId) return { id: messageId, source: 'message' };
  const sequence = canonicalSequence(message);
  if (sequence !== undefined) return { id: `seq:${sequence}`, source: 'sequence' };
  const id = displayId(message);
  const bridge = optimisticClientBridgeId(message);
  if (bridge) return { id: id || bridge, source: 'optimistic-client' };
  if (id && message.chatIdentitySource !== 'fallback') return { id, source: 'record' };
  const role = roleOf(message);
  if (runId(message)) return { id: `run:${runId(message)}:${role}`, source: 'run' };
  if (clientMessageId(message)) return { id: `client:${clientMessageId(message)}:${role}`, source: 'client' };
  const parts = [role, at.valueMs ?? 0, words(message.content)].join('|');
  return { id: `message:${stableTextHash(parts)}`, source: 'fallback' };
}

/** The message with its key, its time and how both were found; the very same one when it was read before. */
export function normalizeStableChatMessage(value: unknown): StableChatMessage {
  const message = asMessage(value);
  const at = readStableChatTimestamp(message);
  const { id, source } = identityForDisplay(message, at);
  const found = {
    id,
    timestamp: at.valueMs ?? 0,
    chatIdentitySource: source,
    chatOptimisticClientMessageId: optimisticClientBridgeId(message) || undefined,
    chatTimestampSource: at.source,
  };
  const isKnown = Object.entries(found).every(([key, value]) => message[key] === value);
  return isKnown ? (message as StableChatMessage) : { ...message, ...found };
}

/** What the merge adds to a key that is taken. A time at the end of a key is longer, and belongs to it. */
const ADDED_NUMBERS = /(?::\d{1,4})+$/;

/** The names under which the message is known; two messages that share one may be the same. */
export function identityAliases(message: JsonRecord): string[] {
  const role = roleOf(message);
  const sequence = canonicalSequence(message);
  const bridge = optimisticClientBridgeId(message);
  const aliases: string[] = [];
  const messageId = coreMessageId(message);
  if (messageId) aliases.push(`message:${messageId}`);
  if (sequence !== undefined) aliases.push(`sequence:${sequence}`);
  if (bridge && bridge !== messageId) aliases.push(`message:${bridge}`);
  if (runId(message)) aliases.push(`run:${runId(message)}:${role}`);
  if (aliases.length === 0 && message.chatIdentitySource === 'record') {
    aliases.push(`local:${role}:${displayId(message).replace(ADDED_NUMBERS, '')}`);
  }
  return aliases;
}
