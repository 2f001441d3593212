/** Attachments as the window shows them beside a message. */
import type {
  AssistantAttachmentFactV1,
  AssistantAttachmentReferenceV1,
} from '../../core-contracts/attachments/attachment.ts';
import { type AssistantRunAttachmentDraft, attachmentKindOf, countedSize } from './attachmentDrafts.ts';
import { declaredMimeType } from './declaredType.ts';
import {
  isAssistantRunLocalFolderReference,
  presentAssistantRunLocalFolderReferences,
  presentLocalFolderReference,
} from './localFolderReferences.ts';

export interface AttachmentPresentation {
  id: string;
  name: string;
  type: 'image' | 'file' | 'folder' | 'workspace';
  mimeType: string;
  /** The content is read when somebody wants to see it. */
  base64: '';
  size: number;
  attachmentId?: string;
  contentHash?: string;
  assistantAttachmentKind?: string;
  /** Of a part of the message's own text, which is shown there. */
  markdownPartIndex?: number;
  markdownPartCount?: number;
  entryCount?: number;
  transport?: 'upload';
  availability?: 'available' | 'unavailable';
}

const typeOf = (mimeType: string) => (declaredMimeType(mimeType).startsWith('image/') ? 'image' : 'file');

type MarkdownPlace = Pick<AttachmentPresentation, 'markdownPartIndex' | 'markdownPartCount'>;
const markdownPlace = ({ markdownPartIndex: index, markdownPartCount: count }: MarkdownPlace): MarkdownPlace => ({
  ...(index !== undefined && { markdownPartIndex: index }),
  ...(count !== undefined && { markdownPartCount: count }),
});

/** What Core says of an attachment. */
export const presentAttachmentFact = (
  fact: AssistantAttachmentFactV1,
  place: MarkdownPlace = {},
): AttachmentPresentation => ({
  id: fact.attachmentId,
  name: fact.fileName,
  type: typeOf(fact.mimeType),
  mimeType: fact.mimeType,
  base64: '',
  size: fact.byteLength,
  attachmentId: fact.attachmentId,
  contentHash: fact.contentHash,
  assistantAttachmentKind: fact.kind,
  ...markdownPlace(place),
});

/** What the composer knows of a file. */
export function presentAttachmentDraft(draft: AssistantRunAttachmentDraft): AttachmentPresentation {
  const { id, name = '', mimeType = '', attachmentId, contentHash } = draft;
  return {
    id,
    name,
    type: typeOf(mimeType),
    mimeType,
    base64: '',
    size: countedSize(draft.size),
    ...(attachmentId && { attachmentId }),
    ...(contentHash && { contentHash }),
    assistantAttachmentKind: attachmentKindOf(draft),
    ...markdownPlace(draft),
  };
}

/** A list that was not sent yet; of equal folders the first is shown. */
export function presentStagedAssistantRunAttachments(
  drafts: readonly AssistantRunAttachmentDraft[],
): AttachmentPresentation[] {
  const folders = new Map(presentAssistantRunLocalFolderReferences(drafts).map(folder => [folder.id, folder]));
  return drafts.flatMap((draft): AttachmentPresentation[] => {
    if (!isAssistantRunLocalFolderReference(draft)) return [presentAttachmentDraft(draft)];
    const folder = folders.get(draft.id);
    return folder ? [presentLocalFolderReference(folder, draft.id)] : [];
  });
}

/** An attachment of which Core tells no more here: its content has a route of its own. */
export const presentUploadedAttachmentReference = (
  { attachmentId, contentHash }: AssistantAttachmentReferenceV1,
  known: { fileName: string; mimeType: string; byteLength: number } | null = null,
): AttachmentPresentation => ({
  id: attachmentId,
  name: known?.fileName ?? 'Uploaded file',
  type: typeOf(known?.mimeType ?? ''),
  mimeType: known?.mimeType ?? 'application/octet-stream',
  base64: '',
  size: known?.byteLength ?? 0,
  attachmentId,
  contentHash,
  transport: 'upload',
  availability: 'available',
});
