/** Pictures, sound and films that came with a message, for the page to hand to the viewers. Nothing is decoded here. */
import { attachmentRoutes } from '../../../core-contracts/attachments/routes.ts';
import { pictureTypeOf } from '../../../shared/firstBytes.ts';
import type { AttachmentContent } from '../../../window-contract/requests/attachments.ts';
import type { Refusal } from '../../../window-contract/requests/request.ts';
import { ISOLATED_MEDIA_LIMITS } from '../../../window-contract/viewers/isolatedMedia.ts';
import { type CoreReads, readBytes } from '../../shared/core-requests/readBytes.ts';

const TIMEOUT_MS = 60_000;
const PICTURE = { accept: 'image/*', max: 20 * 1024 * 1024 };
const MEDIA = { accept: 'audio/*, video/*', max: ISOLATED_MEDIA_LIMITS.maxInlineBytes };

const refused = (code: string): Refusal => ({ success: false, error: code, code });

async function read(
  { accept, max }: typeof PICTURE,
  attachmentId: string,
  headers: Readonly<Record<string, string>>,
  core: CoreReads,
): Promise<AttachmentContent | Refusal> {
  const path = attachmentRoutes.content.pathOrNull({ attachmentId });
  if (path === null) return refused('assistant_attachment_id_invalid');
  const answer = await readBytes(core, { path, accept, max, timeoutMs: TIMEOUT_MS, isPatient: true, headers });
  if (answer.state === 'refused') return { ...refused(answer.code), status: answer.status };
  if (answer.state !== 'read') return refused(`assistant_attachment_${answer.state}`);
  return { success: true, mimeType: answer.mimeType, bytes: answer.bytes };
}

export async function readAttachmentPicture(...of: [string, Readonly<Record<string, string>>, CoreReads]) {
  const answer = await read(PICTURE, ...of);
  if (!answer.success) return answer;
  const mimeType = pictureTypeOf(answer.bytes);
  return mimeType ? { ...answer, mimeType } : refused('assistant_attachment_not_image');
}

/** The player looks at the bytes itself. */
export const readAttachmentMedia = (...of: [string, Readonly<Record<string, string>>, CoreReads]) => read(MEDIA, ...of);
