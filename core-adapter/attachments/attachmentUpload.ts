/** Brings one file to Core, and finds out what became of it where no answer came. */
import { VIDEO_ATTACHMENT_KIND } from '../../core-contracts/attachments/video.ts';
import { fitAssistantAttachmentFileName } from './attachmentDrafts.ts';
import {
  type AssistantAttachmentUploadResult,
  completedFromStatus,
  completedResult,
  readAssistantAttachmentUploadAnswer,
} from './uploadAnswers.ts';
import {
  hadNoAnswer,
  notCanonical,
  uploadAborted,
  uploadCancelled,
  uploadFailure,
  uploadUnreachable,
} from './uploadErrors.ts';
import {
  type AttachmentUploadInput,
  isSuccess,
  isUnanswered,
  requireUnended,
  runVideoUploadParts,
  type UploadStepAnswer,
  uploadStatus,
} from './videoUploadParts.ts';

/** FNV-1a with 32 bits, over code points. */
function shortHash(value: string): string {
  let hash = 0x811c9dc5;
  for (const character of value) hash = Math.imul(hash ^ character.codePointAt(0)!, 0x01000193);
  return (hash >>> 0).toString(16).padStart(8, '0');
}

/** The same chip in the same conversation goes on with the same upload. */
export const assistantAttachmentUploadIdempotencyKey = (chipId: string, conversationId: string): string =>
  `${(chipId || 'chip').replace(/[^A-Za-z0-9._-]/gu, '_').slice(0, 200)}:upload:${shortHash(conversationId)}`;

export async function runAssistantAttachmentUpload(
  input: AttachmentUploadInput,
): Promise<AssistantAttachmentUploadResult> {
  const { request, idempotencyKey, transport, isCancelled = () => false } = input;
  const { conversationId } = request;
  const body = { ...request, fileName: fitAssistantAttachmentFileName(request.fileName) };

  async function create(): Promise<UploadStepAnswer> {
    try {
      return await transport.create(body, idempotencyKey);
    } catch (error) {
      if (isCancelled()) throw uploadCancelled();
      throw uploadUnreachable(error instanceof Error ? error.message : undefined);
    }
  }

  async function put(): Promise<UploadStepAnswer | null> {
    try {
      const answer = await transport.put(upload);
      return isUnanswered(answer) ? null : answer;
    } catch (error) {
      if (!hadNoAnswer(error)) throw error;
      return null;
    }
  }

  const created = await create();
  if (!isSuccess(created.status)) throw uploadFailure(created);
  const begun = readAssistantAttachmentUploadAnswer(created.data, { conversationId });
  if (!begun) throw notCanonical('create');
  const known = completedResult(begun);
  if (known) return known;
  if (isCancelled()) throw uploadCancelled();
  const { upload } = begun;
  if (upload.kind === VIDEO_ATTACHMENT_KIND) return runVideoUploadParts(upload, input);

  const answer = await put();
  if (answer) {
    if (!isSuccess(answer.status)) throw uploadFailure(answer);
    const read = readAssistantAttachmentUploadAnswer(answer.data, { conversationId });
    const result = read && completedResult(read);
    if (!result) throw notCanonical('content');
    return result;
  }
  if (isCancelled()) throw uploadCancelled();
  const now = await uploadStatus(input, upload.uploadId);
  const result = now && completedFromStatus(now);
  if (result) return result;
  if (now) requireUnended(now);
  throw uploadAborted();
}
