/** Fills in what a conversation's messages only refer to: their files, their folders, and the text of long ones. */
import {
  type AssistantAttachmentReadResponseV1,
  type AssistantAttachmentReferenceV1,
  ATTACHMENT_GONE_CODE,
  MARKDOWN_ATTACHMENT_KIND,
} from '../../core-contracts/attachments/attachment.ts';
import { readable, record } from '../../shared/reading/read.ts';
import { digest } from '../../shared/reading/values.ts';
import type { Digest } from '../../shared/sha256.ts';
import {
  parseAssistantMessageAttachmentDetails,
  presentAssistantMessageAttachmentDetail,
} from '../conversation-facts/messages/assistantRunMessageAttachments.ts';
import { attachmentId } from '../fact-forms/forms.ts';
import {
  type AttachmentPresentation,
  presentAttachmentFact,
  presentUploadedAttachmentReference,
} from './attachmentPresentation.ts';
import { attachmentReadErrorCode, verifyVeskBrellAssistantAttachmentReadResponse } from './attachmentRead.ts';
import { presentLocalFolderReference, splitAssistantRunLocalFolderReferenceText } from './localFolderReferences.ts';
import { reconstructAssistantMarkdown } from './longMarkdown.ts';
import { attachedFilesText } from './runPreparation.ts';
import { readVideoAttachmentReadBinding } from './videoAttachments.ts';

/** Of a file only what Core says of it; of a part of a text its content, too. */
export type ReadMessageAttachment = Pick<AssistantAttachmentReadResponseV1, 'attachment' | 'contentBase64'>;

interface Message {
  readonly id: string;
  readonly role: string;
  readonly content: string;
  readonly attachments?: unknown;
  readonly attachmentDetails?: unknown;
}

export interface MessageAttachmentsInput<M> {
  conversationId: string;
  messages: readonly M[];
  /** Fails with Core's `code`. */
  read(reference: AssistantAttachmentReferenceV1): Promise<unknown>;
  /** What is known here of an attachment that Core tells nothing of but its content. */
  uploaded?(attachmentId: string): { fileName: string; mimeType: string; byteLength: number } | null;
  /** What earlier calls have read, by attachment id, and null for what is gone: neither ever changes. */
  known?: Map<string, ReadMessageAttachment | null>;
  sha256?: Digest;
}

const READS_AT_ONCE = 6;
const referencesOf = readable(record({ attachmentId, contentHash: digest }));

/** The text that somebody wrote, from what a run was given in its place. */
function writtenText(text: string, files: number, parts: readonly ReadMessageAttachment[]) {
  if (parts.length === 0) return { text: text === attachedFilesText(files) ? '' : text, isWhole: false };
  try {
    return { text: reconstructAssistantMarkdown(parts), isWhole: true };
  } catch {
    // The parts are shown as files then.
    return { text, isWhole: false };
  }
}

/** A message that refers to nothing comes back as it is. What could not be read is shown by what is known of it. */
export async function hydrateAssistantMessageAttachmentPresentations<M extends Message>(
  input: MessageAttachmentsInput<M>,
): Promise<M[]> {
  const { conversationId, messages, read, known = new Map(), uploaded = () => null, sha256 } = input;

  function presentUnread(reference: AssistantAttachmentReferenceV1): AttachmentPresentation {
    const shown = presentUploadedAttachmentReference(reference, uploaded(reference.attachmentId));
    return known.get(reference.attachmentId) === null ? { ...shown, availability: 'unavailable' } : shown;
  }

  const prepared = messages.map(message => {
    const references = referencesOf(message.attachments) ?? [];
    const { details } = parseAssistantMessageAttachmentDetails(message.attachmentDetails, references);
    return { message, references, details: new Map(details.map(detail => [detail.attachmentId, detail])) };
  });
  const wanted = new Map(
    prepared
      .flatMap(({ references, details }) => references.filter(({ attachmentId }) => !details.has(attachmentId)))
      .filter(({ attachmentId }) => !known.has(attachmentId))
      .map(reference => [reference.attachmentId, reference]),
  ).values();

  async function readNext() {
    // All of them take from the same references.
    for (const reference of wanted) {
      try {
        const expected = { conversationId, ...reference };
        const payload = await read(reference);
        const video = readVideoAttachmentReadBinding(payload, expected);
        if (video) {
          known.set(reference.attachmentId, { attachment: video.attachment, contentBase64: '' });
          continue;
        }
        const answer = await verifyVeskBrellAssistantAttachmentReadResponse(payload, expected, sha256);
        const { attachment, contentBase64 } = answer;
        const isPart = attachment.kind === MARKDOWN_ATTACHMENT_KIND;
        known.set(reference.attachmentId, { attachment, contentBase64: isPart ? contentBase64 : '' });
      } catch (error) {
        const isGone = ATTACHMENT_GONE_CODE.test(attachmentReadErrorCode(error) ?? '');
        if (isGone) known.set(reference.attachmentId, null);
      }
    }
  }
  await Promise.all(Array.from({ length: READS_AT_ONCE }, readNext));

  return prepared.map(({ message, references, details }) => {
    const isWritten = message.role === 'user';
    const { text, references: folders } = isWritten
      ? splitAssistantRunLocalFolderReferenceText(message.content)
      : { text: message.content, references: [] };
    if (references.length === 0 && folders.length === 0) return message;

    const parts = references
      .map(({ attachmentId }) => known.get(attachmentId))
      .filter(found => found?.attachment.kind === MARKDOWN_ATTACHMENT_KIND)
      .filter(found => found != null);
    const written = isWritten ? writtenText(text, references.length, parts) : { text, isWhole: false };
    const files = references.map(reference => {
      const { attachmentId } = reference;
      const detail = details.get(attachmentId);
      if (detail) return presentAssistantMessageAttachmentDetail(detail);
      const found = known.get(attachmentId);
      if (!found) return presentUnread(reference);
      const part = written.isWhole ? parts.indexOf(found) : -1;
      const place = part < 0 ? {} : { markdownPartIndex: part + 1, markdownPartCount: parts.length };
      return presentAttachmentFact(found.attachment, place);
    });
    const chosen = folders.map((folder, at) => presentLocalFolderReference(folder, `${message.id}:folder:${at}`));
    return { ...message, content: written.text, attachments: [...files, ...chosen] };
  });
}
