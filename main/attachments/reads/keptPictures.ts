/** Pictures and texts that Core keeps of what was done for the person, and attachments of its messages. */
import { videoAttachmentPosterBffPath } from '../../../core-adapter/attachments/videoAttachments.ts';
import { coreFileRoutes } from '../../../core-contracts/attachments/fileRoutes.ts';
import { attachmentRoutes } from '../../../core-contracts/attachments/routes.ts';
import { VIDEO_ATTACHMENT_LIMITS } from '../../../core-contracts/attachments/video.ts';
import { ATTACHMENT_ID } from '../../../core-contracts/factValues.ts';
import { hexId } from '../../../core-contracts/ids.ts';
import { pictureTypeOf } from '../../../shared/firstBytes.ts';
import { parsedJson } from '../../../shared/json.ts';
import type { CorePicture } from '../../../window-contract/requests/coreReads.ts';
import type { Refusal } from '../../../window-contract/requests/request.ts';
import { type BytesRead, type CoreReads, readBytes } from '../../shared/core-requests/readBytes.ts';

const MB = 1024 * 1024;
export const ASSISTANT_ATTACHMENT_READ_MAX_BYTES = 8 * MB;
export const BROWSER_TASK_ATTACHMENT_MAX_BYTES = 2 * MB;
export const DEVICE_ATTACHMENT_MAX_BYTES = 2 * MB;
export const DEVICE_ATTACHMENT_TEXT_MAX_BYTES = 256 * 1024;
const TIMEOUT_MS = 20_000;

const TASK_ID = hexId('browser_task');
const BROWSER_ATTACHMENT_ID = hexId('browser_attachment');
const DEVICE_ATTACHMENT_ID = hexId('device_attachment');

const refused = (error: string, status?: number): Refusal => ({
  success: false,
  error,
  code: error,
  ...(status !== undefined && { status }),
});
const trimmed = (id: unknown, form: RegExp): string | null => {
  const text = typeof id === 'string' ? id.trim() : '';
  return form.test(text) ? text : null;
};

interface Codes {
  /** Begins the codes of what can go wrong with any read. */
  prefix: string;
  identity: string;
  tooLarge: string;
}
function refusalOf(answer: Exclude<BytesRead, { state: 'read' }>, { prefix, identity, tooLarge }: Codes): Refusal {
  if (answer.state === 'refused' || answer.state === 'unfit') return refused(answer.code, answer.status);
  if (answer.state === 'too_large') return refused(tooLarge, answer.status);
  if (answer.state === 'not_signed_in') return refused(identity, 401);
  const words = { unavailable: 'unavailable', late: 'timeout', failed: 'failed' };
  return refused(`${prefix}_${words[answer.state]}`);
}

/** A picture is what its first bytes say, and has to be what its sender says as well. */
function pictureOf({ bytes, mimeType, status }: Extract<BytesRead, { state: 'read' }>, code: string) {
  if (pictureTypeOf(bytes) !== mimeType) return refused(code, status);
  const dataUrl = `data:${mimeType};base64,${Buffer.from(bytes).toString('base64')}`;
  return { success: true as const, status, mimeType, byteLength: bytes.byteLength, dataUrl };
}
const isPicture = (mimeType: string) => mimeType === 'image/png' || mimeType === 'image/jpeg';

export async function readAssistantAttachment(
  id: unknown,
  core: CoreReads,
): Promise<{ success: true; status: number; payload: unknown } | Refusal> {
  const attachmentId = trimmed(id, ATTACHMENT_ID);
  if (!attachmentId) return refused('assistant_attachment_id_invalid', 400);
  const path = attachmentRoutes.get.path({ attachmentId });
  const max = ASSISTANT_ATTACHMENT_READ_MAX_BYTES;
  const answer = await readBytes(core, { path, max, accept: 'application/json', timeoutMs: 30_000 });
  if (answer.state !== 'read') {
    const identity = 'assistant_attachment_identity_required';
    return refusalOf(answer, { prefix: 'assistant_attachment', identity, tooLarge: 'assistant_attachment_too_large' });
  }
  const { status, mimeType, bytes } = answer;
  const payload = mimeType.includes('json') ? parsedJson(Buffer.from(bytes).toString('utf8')) : null;
  const isObject = typeof payload === 'object' && payload !== null;
  return isObject ? { success: true, status, payload } : refused('assistant_attachment_response_invalid', status);
}

export async function readBrowserTaskAttachmentDataUrl(
  task: unknown,
  attachment: unknown,
  core: CoreReads,
): Promise<CorePicture | Refusal> {
  const taskId = trimmed(task, TASK_ID);
  if (!taskId) return refused('browser_task_id_invalid', 400);
  const attachmentId = trimmed(attachment, BROWSER_ATTACHMENT_ID);
  if (!attachmentId) return refused('browser_attachment_id_invalid', 400);
  const invalid = 'browser_task_screenshot_invalid';
  const answer = await readBytes(core, {
    path: coreFileRoutes.browserTaskAttachment.path({ taskId, attachmentId }),
    accept: 'image/png, image/jpeg',
    max: BROWSER_TASK_ATTACHMENT_MAX_BYTES,
    timeoutMs: TIMEOUT_MS,
    refuse: ({ mimeType }) => (isPicture(mimeType) ? null : invalid),
  });
  if (answer.state === 'read') return pictureOf(answer, invalid);
  const codes = { identity: 'browser_task_identity_required', tooLarge: 'browser_task_screenshot_too_large' };
  return refusalOf(answer, { prefix: 'browser_task_attachment', ...codes });
}

export async function readDeviceAttachmentDataUrl(id: unknown, core: CoreReads) {
  const attachmentId = trimmed(id, DEVICE_ATTACHMENT_ID);
  if (!attachmentId) return refused('device_attachment_id_invalid', 400);
  const notImage = 'device_attachment_not_image';
  const answer = await readBytes(core, {
    path: coreFileRoutes.deviceAttachment.path({ attachmentId }),
    accept: 'image/png, image/jpeg, text/plain',
    max: DEVICE_ATTACHMENT_MAX_BYTES,
    timeoutMs: TIMEOUT_MS,
    maxOf: type => (type === 'text/plain' ? DEVICE_ATTACHMENT_TEXT_MAX_BYTES : DEVICE_ATTACHMENT_MAX_BYTES),
    refuse: ({ mimeType }) => (isPicture(mimeType) || mimeType === 'text/plain' ? null : notImage),
  });
  if (answer.state !== 'read') {
    const codes = { identity: 'device_attachment_identity_required', tooLarge: 'device_attachment_too_large' };
    return refusalOf(answer, { prefix: 'device_attachment', ...codes });
  }
  if (answer.mimeType !== 'text/plain') return pictureOf(answer, notImage);
  const { status, bytes } = answer;
  try {
    const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes);
    return { success: true as const, status, mimeType: 'text/plain' as const, byteLength: bytes.byteLength, text };
  } catch {
    return refused('device_attachment_not_text', status);
  }
}

/** The picture of a video. */
export async function readVideoPosterDataUrl(id: unknown, core: CoreReads): Promise<CorePicture | Refusal> {
  const path = videoAttachmentPosterBffPath(typeof id === 'string' ? id.trim() : '');
  if (!path) return refused('assistant_attachment_id_invalid', 400);
  const notImage = 'assistant_attachment_poster_not_image';
  const answer = await readBytes(core, {
    path,
    accept: 'image/jpeg, image/png',
    max: VIDEO_ATTACHMENT_LIMITS.posterMaxBytes,
    timeoutMs: TIMEOUT_MS,
    refuse: ({ mimeType }) => (isPicture(mimeType) ? null : notImage),
  });
  if (answer.state === 'read') return pictureOf(answer, notImage);
  const codes = {
    identity: 'assistant_attachment_identity_required',
    tooLarge: 'assistant_attachment_poster_too_large',
  };
  return refusalOf(answer, { prefix: 'assistant_attachment', ...codes });
}
