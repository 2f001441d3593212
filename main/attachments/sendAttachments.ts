/** Prepares the files of a message in this process, which knows where they may go. */
import { createHash } from 'node:crypto';
import type { AssistantRunAttachmentDraft } from '../../core-adapter/attachments/attachmentDrafts.ts';
import type { AttachmentPresentation } from '../../core-adapter/attachments/attachmentPresentation.ts';
import { isStrictLocalDataHandling } from '../../core-adapter/attachments/dataHandling.ts';
import {
  AssistantAttachmentPreparationError,
  prepareAssistantRunAttachments,
} from '../../core-adapter/attachments/runPreparation.ts';
import type { AttachmentReference } from '../../core-adapter/run-stream/inFlightRuns.ts';
import {
  type AssistantAttachmentCreateRequestV1,
  MARKDOWN_ATTACHMENT_KIND,
} from '../../core-contracts/attachments/attachment.ts';
import { DEVICE_LOCAL_ATTACHMENT_ERROR_CODES } from '../../core-contracts/attachments/deviceLocal.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { ifReads, isRecord, type JsonRecord, or, own, record } from '../../shared/reading/read.ts';
import { count, number, oneOf, text } from '../../shared/reading/values.ts';
import type { AttachmentLimitsCache } from './attachmentLimitsCache.ts';
import type { ConversationDataHandlings } from './conversationDataHandling.ts';

export interface PreparedMessage {
  /** The text for Core. */
  userText: string;
  /** As the window shows them. */
  attachments: readonly AttachmentPresentation[];
  refs: readonly AttachmentReference[];
  newlyRegisteredRefs: readonly AttachmentReference[];
}
export type PrepareAttachments = (message: {
  conversationId: string;
  clientMessageId: string;
  content: string;
  attachments: readonly unknown[];
  register(request: JsonRecord, idempotencyKey: string): Promise<unknown>;
}) => Promise<PreparedMessage>;

const words = ifReads(text());
const draft = record({
  id: or(text(), ''),
  type: ifReads(oneOf(['image', 'file', 'folder', 'workspace'])),
  transport: ifReads(oneOf(['inline', 'upload'])),
  name: words,
  mimeType: words,
  base64: words,
  attachmentId: words,
  contentHash: words,
  assistantAttachmentKind: words,
  availability: words,
  uploadConversationId: words,
  rootPath: words,
  path: words,
  projectId: words,
  size: ifReads(number(0)),
  uploadCompletedAt: ifReads(number(0)),
  uploadTtlSeconds: ifReads(number(0)),
  entryCount: ifReads(count),
});

/** An entry that is no draft stays in the list: as an empty file it stops the send, where nobody would miss it. */
function readDraft(entry: unknown, place: number): AssistantRunAttachmentDraft {
  const read = draft(entry) ?? { id: '' };
  return { ...read, id: read.id || `attachment-${place}` };
}

/** Documents of this conversation stay on this computer, or nobody can tell now whether they do. */
class MayNotLeaveError extends Error {
  override readonly name = 'MayNotLeaveError';
  readonly code: string;
  newlyRegisteredRefs: AssistantAttachmentPreparationError['newlyRegisteredRefs'] = [];

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

type Register = Parameters<PrepareAttachments>[0]['register'];

/**
 * To a key that it knows, Core answers with what it was given then. Of a message that was refused and is sent again, with
 * other files in the place of the first ones, those would go out: the new content gets a key of its own.
 */
async function registerContent(register: Register, request: AssistantAttachmentCreateRequestV1, key: string) {
  const answer = await register(request, key);
  const reference = isRecord(answer) ? own(answer, 'attachmentRef') : null;
  const hash = createHash('sha256').update(request.contentBase64, 'base64').digest('hex');
  if (!isRecord(reference) || reference['contentHash'] === hash) return answer;
  return register(request, `${key}:${hash.slice(0, 16)}`);
}

export interface SendAttachmentsOptions {
  limits: Pick<AttachmentLimitsCache, 'get'>;
  dataHandling: Pick<ConversationDataHandlings, 'of'>;
}

export function createSendAttachments({ limits, dataHandling }: SendAttachmentsOptions): PrepareAttachments {
  return async ({ conversationId, attachments, register, ...message }) => {
    let mayLeave: Promise<void> | null = null;
    /** Asked once, before the first file goes. The parts of a long text are no documents: Core decides on those. */
    async function requireLeave() {
      const facts = await dataHandling.of(conversationId).catch(error => {
        throw new MayNotLeaveError('core_unreachable', messageOf(error));
      });
      if (!isStrictLocalDataHandling(facts)) return;
      const { uploadRefusedStrictLocal } = DEVICE_LOCAL_ATTACHMENT_ERROR_CODES;
      throw new MayNotLeaveError(uploadRefusedStrictLocal, 'The documents of this conversation stay on this computer.');
    }

    try {
      return await prepareAssistantRunAttachments({
        ...message,
        conversationId,
        attachments: attachments.map(readDraft),
        // Words alone never wait for these.
        ...(attachments.length > 0 && { limits: (await limits.get()).limits }),
        async register(request, idempotencyKey) {
          if (request.kind !== MARKDOWN_ATTACHMENT_KIND) await (mayLeave ??= requireLeave());
          return registerContent(register, request, idempotencyKey);
        },
      });
    } catch (error) {
      if (!(error instanceof AssistantAttachmentPreparationError)) throw error;
      const { cause, newlyRegisteredRefs } = error;
      throw cause instanceof MayNotLeaveError ? Object.assign(cause, { newlyRegisteredRefs }) : error;
    }
  };
}
