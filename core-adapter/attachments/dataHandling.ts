/** Core's word on what happens to the files and the content of a conversation. */
import {
  CONVERSATION_ATTACHMENT_PARSING,
  CONVERSATION_CONTENT_TO_CLOUD_MODEL,
  CONVERSATION_DATA_POLICY_IDS,
  CONVERSATION_DATA_POLICY_SOURCES,
  type ConversationDataHandlingNoticeKey,
} from '../../core-contracts/attachments/dataHandling.ts';
import { ID_FORMS } from '../../core-contracts/ids.ts';
import { isRecord, nullable, orNull, type Read, record } from '../../shared/reading/read.ts';
import { like, oneOf, text } from '../../shared/reading/values.ts';

const policy = {
  dataPolicyId: nullable(oneOf(CONVERSATION_DATA_POLICY_IDS)),
  policySource: oneOf(CONVERSATION_DATA_POLICY_SOURCES),
  attachmentParsing: oneOf(CONVERSATION_ATTACHMENT_PARSING),
  contentToCloudModel: oneOf(CONVERSATION_CONTENT_TO_CLOUD_MODEL),
};
const facts = record({ conversationId: like(ID_FORMS.conversationId), ...policy, notice: orNull(text(200)) });

type ConversationDataPolicy = Omit<Read<typeof facts>, 'conversationId' | 'notice'>;
export type ConversationDataHandling = Read<typeof facts> & { noticeKey: ConversationDataHandlingNoticeKey };

/** Which notice the window shows. */
export function conversationDataHandlingNoticeKey(facts: ConversationDataPolicy): ConversationDataHandlingNoticeKey {
  const { dataPolicyId, policySource, attachmentParsing, contentToCloudModel } = facts;
  if (policySource === 'unavailable') return 'unavailable';
  if (dataPolicyId === 'strict_local' || contentToCloudModel === 'no') return 'strict_local';
  if (contentToCloudModel === 'excerpts') return 'excerpts';
  return attachmentParsing === 'device' ? 'cloud_device' : 'cloud_core';
}

export function readConversationDataHandling(
  payload: unknown,
  expected: { conversationId?: string } = {},
): ConversationDataHandling | null {
  const read = facts(isRecord(payload) && isRecord(payload.dataHandling) ? payload.dataHandling : payload);
  if (!read || read.conversationId !== (expected.conversationId ?? read.conversationId)) return null;
  return { ...read, noticeKey: conversationDataHandlingNoticeKey(read) };
}

/** Whether its documents never leave this computer. */
export const isStrictLocalDataHandling = (facts: Pick<ConversationDataHandling, 'noticeKey'> | null): boolean =>
  facts?.noticeKey === 'strict_local';
