/** Turns what stands in the composer into what a run carries: a text, and references to attachments that Core has. */
import {
  type AssistantAttachmentCreateRequestV1,
  type AssistantAttachmentReferenceV1,
  MAX_ASSISTANT_RUN_ATTACHMENT_REFS,
} from '../../core-contracts/attachments/attachment.ts';
import { messageOf } from '../../shared/messageOf.ts';
import {
  AssistantAttachmentValidationError,
  type AssistantRunAttachmentDraft,
  type AttachmentDraftLimits,
  attachmentKindOf,
  fitAssistantAttachmentFileName,
  isSentFile,
  needsRegistration,
  validateAssistantRunAttachmentDrafts,
} from './attachmentDrafts.ts';
import {
  type AttachmentPresentation,
  presentAttachmentDraft,
  presentAttachmentFact,
} from './attachmentPresentation.ts';
import {
  parseVeskBrellAssistantAttachmentCreateRequest,
  parseVeskBrellAssistantAttachmentCreateResponse,
  parseVeskBrellAssistantAttachmentReference,
} from './attachmentRead.ts';
import { assistantRunUploadMimeType } from './inlineMimeType.ts';
import {
  buildAssistantRunLocalFolderReferenceText,
  LOCAL_FOLDER_REFERENCE_LIMIT,
  type LocalFolderReference,
  presentAssistantRunLocalFolderReferences,
  presentLocalFolderReference,
  splitAssistantRunLocalFolderReferenceText,
} from './localFolderReferences.ts';
import { buildAssistantMarkdownAttachmentPlan, type MarkdownPart } from './longMarkdown.ts';

export interface RunAttachmentsInput {
  /** The composer's text. */
  content: string;
  attachments: readonly AssistantRunAttachmentDraft[];
  limits?: Pick<AttachmentDraftLimits, 'inline' | 'perMessage'>;
  conversationId: string;
  clientMessageId: string;
  /** Sends one request to Core and gives its answer. */
  register(request: AssistantAttachmentCreateRequestV1, idempotencyKey: string): Promise<unknown>;
}

export interface PreparedRunAttachments {
  /** For Core. */
  userText: string;
  /** What the sent message shows. */
  displayContent: string;
  attachments: AttachmentPresentation[];
  refs: AssistantAttachmentReferenceV1[];
  newlyRegisteredRefs: AssistantAttachmentReferenceV1[];
}

/** Carries what Core has been given for a message that will not be sent. */
export class AssistantAttachmentPreparationError extends Error {
  override readonly name = 'AssistantAttachmentPreparationError';
  readonly newlyRegisteredRefs: AssistantAttachmentReferenceV1[];

  constructor(error: unknown, newlyRegisteredRefs: readonly AssistantAttachmentReferenceV1[]) {
    super(messageOf(error), { cause: error });
    this.newlyRegisteredRefs = newlyRegisteredRefs.map(reference => ({ ...reference }));
  }
}

/** What a message without words says in their place. */
export const attachedFilesText = (files: number): string =>
  `[User attached ${files} Core-managed file${files === 1 ? '' : 's'}.]`;

type Folder = LocalFolderReference & { id?: string };

/** The folders of the composer, and those that its text already names. */
function foldersOf(drafts: readonly AssistantRunAttachmentDraft[], named: readonly LocalFolderReference[]): Folder[] {
  const folders: Folder[] = presentAssistantRunLocalFolderReferences(
    drafts.filter(({ availability }) => availability !== 'unavailable'),
  );
  for (const folder of named) {
    if (!folders.some(({ kind, name }) => kind === folder.kind && name === folder.name)) folders.push(folder);
  }
  return folders.slice(0, LOCAL_FOLDER_REFERENCE_LIMIT);
}

type Entry =
  | { reference: AssistantAttachmentReferenceV1; draft: AssistantRunAttachmentDraft }
  | { request: AssistantAttachmentCreateRequestV1; place: Parameters<typeof presentAttachmentFact>[1] };

function entryOfDraft(draft: AssistantRunAttachmentDraft, conversationId: string): Entry {
  if (!needsRegistration(draft)) {
    const { attachmentId, contentHash } = draft;
    return { reference: parseVeskBrellAssistantAttachmentReference({ attachmentId, contentHash }), draft };
  }
  const request = parseVeskBrellAssistantAttachmentCreateRequest({
    conversationId,
    fileName: fitAssistantAttachmentFileName(draft.name ?? ''),
    mimeType: assistantRunUploadMimeType(draft),
    kind: attachmentKindOf(draft),
    contentBase64: draft.base64,
  });
  return { request, place: {} };
}

const entryOfPart = ({ byteLength: _, ...request }: MarkdownPart, at: number, { length }: MarkdownPart[]): Entry => ({
  request,
  place: { markdownPartIndex: at + 1, markdownPartCount: length },
});

/**
 * Gives Core one attachment after the other. What can be wrong with any of them is found before the first one goes. The
 * same message prepared again gives Core nothing twice.
 */
export async function prepareAssistantRunAttachments(input: RunAttachmentsInput): Promise<PreparedRunAttachments> {
  const { content, attachments: drafts, limits, conversationId, clientMessageId, register } = input;
  const { text: displayContent, references: named } = splitAssistantRunLocalFolderReferenceText(content);
  const folders = foldersOf(drafts, named);
  const issues = validateAssistantRunAttachmentDrafts(drafts, limits, { conversationId });
  if (issues.length > 0) throw new AssistantAttachmentValidationError(issues);

  const plan = buildAssistantMarkdownAttachmentPlan(displayContent, conversationId);
  const files = drafts.filter(isSentFile);
  if (files.length + plan.parts.length > MAX_ASSISTANT_RUN_ATTACHMENT_REFS) {
    throw new Error('Assistant Run attachments exceed the canonical limit.');
  }
  const entries = [...files.map(draft => entryOfDraft(draft, conversationId)), ...plan.parts.map(entryOfPart)];

  const attachments: AttachmentPresentation[] = [];
  const refs: AssistantAttachmentReferenceV1[] = [];
  const newlyRegisteredRefs: AssistantAttachmentReferenceV1[] = [];
  for (const [place, entry] of entries.entries()) {
    if ('reference' in entry) {
      refs.push(entry.reference);
      attachments.push(presentAttachmentDraft(entry.draft));
      continue;
    }
    try {
      const answer = await register(entry.request, `${clientMessageId}:attachment:${place}`);
      const { attachment, attachmentRef } = parseVeskBrellAssistantAttachmentCreateResponse(answer, { conversationId });
      refs.push(attachmentRef);
      newlyRegisteredRefs.push(attachmentRef);
      attachments.push(presentAttachmentFact(attachment, entry.place));
    } catch (error) {
      throw new AssistantAttachmentPreparationError(error, newlyRegisteredRefs);
    }
  }

  // Core takes no text of blanks alone.
  const said = plan.userText.trim() === '' ? '' : plan.userText;
  const userText = said || (entries.length > 0 ? attachedFilesText(entries.length) : '');
  return {
    userText: buildAssistantRunLocalFolderReferenceText(userText, folders),
    displayContent,
    attachments: [
      ...attachments,
      ...folders.map((folder, at) =>
        presentLocalFolderReference(folder, folder.id ?? `${clientMessageId}:folder:${at}`),
      ),
    ],
    refs,
    newlyRegisteredRefs,
  };
}
