import { asSent, nullable, type Read, record } from '../../shared/reading/read.ts';
import { count, text } from '../../shared/reading/values.ts';

/** What Core knows of a conversation besides its messages. */
export const AssistantConversationMetadataV1 = asSent(
  record({ conversationId: text(512), projectId: nullable(text(512)), version: count }),
);
export type AssistantConversationMetadataV1 = Read<typeof AssistantConversationMetadataV1>;
