/**
 * What a newer Core adds to the messages of a conversation. The pinned message does not know it, so it is taken off
 * before that reading and put back after it.
 */
import { isRecord, type JsonRecord } from '../../shared/reading/read.ts';

/** The answer with these keys taken off its messages; the very same answer when no message had one of them. */
export function withoutMessageKeys<Body>(
  body: Body,
  keys: readonly string[],
  /** Sees each message that had one, as it came. The id is null when it is no text. */
  take: (message: JsonRecord, messageId: string | null) => void,
): Body {
  if (!isRecord(body) || !Array.isArray(body.messages)) return body;
  const hasAny = (message: unknown): message is JsonRecord =>
    isRecord(message) && keys.some(key => Object.hasOwn(message, key));
  if (!body.messages.some(hasAny)) return body;
  const messages = body.messages.map(message => {
    if (!hasAny(message)) return message;
    take(message, typeof message.messageId === 'string' ? message.messageId : null);
    const rest = { ...message };
    for (const key of keys) delete rest[key];
    return rest;
  });
  return { ...body, messages };
}

/** A new list in which each message has the facts that were kept for its id; the others are the same objects. */
export const withMessageFacts = <Message extends { messageId: string }>(
  messages: readonly Message[],
  factsOf: (messageId: string) => object | null | undefined,
): Message[] =>
  messages.map(message => {
    const facts = factsOf(message.messageId);
    return facts ? { ...message, ...facts } : message;
  });
