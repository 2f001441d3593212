/** Core's answers for attachments, with the true hash of their content. */
import { createHash, randomBytes } from 'node:crypto';
import type { AssistantAttachmentCreateRequestV1 } from '../../../core-contracts/attachments/attachment.ts';

export function storedAttachment(request: Partial<AssistantAttachmentCreateRequestV1>) {
  const { contentBase64 = '', ...named } = request;
  const bytes = Buffer.from(contentBase64, 'base64');
  const attachmentRef = {
    attachmentId: `assistant_attachment_${randomBytes(16).toString('hex')}`,
    contentHash: createHash('sha256').update(bytes).digest('hex'),
  };
  const attachment = {
    conversationId: 'c',
    fileName: 'a.txt',
    mimeType: 'text/plain',
    kind: 'user_file_attachment',
    ...named,
    ...attachmentRef,
    byteLength: bytes.length,
    lifecycle: 'active',
    createdAt: '2026-01-01T00:00:00.000Z',
  };
  return { ok: true as const, attachment, attachmentRef };
}

/** What Core answers when the attachment is read. */
export const readAttachment = (request: Partial<AssistantAttachmentCreateRequestV1>) => ({
  ...storedAttachment(request),
  contentBase64: request.contentBase64 ?? '',
});
