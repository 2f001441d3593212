/** Core's answers about an attachment, believed only when they are about the one that was meant. */
import {
  AssistantAttachmentCreateRequestV1,
  AssistantAttachmentCreateResponseV1,
  AssistantAttachmentReadResponseV1,
  AssistantAttachmentReferenceV1,
} from '../../core-contracts/attachments/attachment.ts';
import { decodeBase64 } from '../../shared/base64.ts';
import { parse } from '../../shared/reading/pinned.ts';
import { isRecord, own } from '../../shared/reading/read.ts';
import { type Digest, sha256Hex } from '../../shared/sha256.ts';

export interface ExpectedAttachment {
  conversationId: string;
  attachmentId?: string;
  contentHash?: string;
}

export const parseVeskBrellAssistantAttachmentReference = (value: unknown): AssistantAttachmentReferenceV1 =>
  parse(AssistantAttachmentReferenceV1, value);
export const parseVeskBrellAssistantAttachmentCreateRequest = (value: unknown): AssistantAttachmentCreateRequestV1 =>
  parse(AssistantAttachmentCreateRequestV1, value);

function bound<Answer extends AssistantAttachmentCreateResponseV1>(answer: Answer, expected: ExpectedAttachment) {
  const { attachment, attachmentRef } = answer;
  const { conversationId, attachmentId = attachment.attachmentId, contentHash = attachment.contentHash } = expected;
  const holds =
    attachment.lifecycle === 'active' &&
    attachment.conversationId === conversationId &&
    [attachment, attachmentRef].every(it => it.attachmentId === attachmentId && it.contentHash === contentHash);
  if (!holds) throw new Error('Core Assistant attachment binding is invalid.');
  return answer;
}

export const parseVeskBrellAssistantAttachmentCreateResponse = (
  value: unknown,
  { conversationId }: Pick<ExpectedAttachment, 'conversationId'>,
): AssistantAttachmentCreateResponseV1 => bound(parse(AssistantAttachmentCreateResponseV1, value), { conversationId });

function read(value: unknown, expected: ExpectedAttachment) {
  const answer = bound(parse(AssistantAttachmentReadResponseV1, value), expected);
  const bytes = decodeBase64(answer.contentBase64);
  if (bytes?.length !== answer.attachment.byteLength) {
    throw new Error('Core Assistant attachment byte length is invalid.');
  }
  return { answer, bytes };
}

export const parseVeskBrellAssistantAttachmentReadResponse = (
  value: unknown,
  expected: ExpectedAttachment,
): AssistantAttachmentReadResponseV1 => read(value, expected).answer;

/** The same, with the content proved by its hash. */
export async function verifyVeskBrellAssistantAttachmentReadResponse(
  value: unknown,
  expected: ExpectedAttachment,
  digest?: Digest | null,
): Promise<AssistantAttachmentReadResponseV1> {
  const { answer, bytes } = read(value, expected);
  const hash = await sha256Hex(bytes, digest);
  if (hash === null) throw new Error('Assistant attachment hash verification is unavailable.');
  if (hash !== answer.attachment.contentHash) throw new Error('Core Assistant attachment content hash is invalid.');
  return answer;
}

/** Core's code for why an attachment could not be read, wherever the error carries it. */
export function attachmentReadErrorCode(error: unknown): string | null {
  if (typeof error !== 'object' || error === null) return null;
  const { code, payload, data } = error as Record<string, unknown>;
  const codes = [code, ...[payload, data].map(body => isRecord(body) && own(body, 'code'))];
  return codes.find((one): one is string => typeof one === 'string' && one !== '') ?? null;
}
