/** Messages whose fields still have their older names. */
import type { JsonRecord } from '../../../shared/reading/read.ts';

const LEGACY_TO_CANONICAL_FIELDS = [
  ['message_id', 'messageId'],
  ['conversation_seq', 'conversationSeq'],
  ['run_id', 'runId'],
  ['client_message_id', 'clientMessageId'],
  ['created_at', 'createdAt'],
] as const;

/** The message with its fields under the names of today too; a value under such a name wins. */
export function adaptLegacyChatMessageProjection(message: JsonRecord): JsonRecord {
  const adapted = { ...message };
  for (const [legacy, canonical] of LEGACY_TO_CANONICAL_FIELDS) adapted[canonical] ??= adapted[legacy];
  return adapted;
}
