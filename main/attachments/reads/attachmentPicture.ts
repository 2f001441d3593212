/** A picture that came with a message, for the page to show. It is never decoded here. */
import { attachmentRoutes } from '../../../core-contracts/attachments/routes.ts';
import type { Refusal } from '../../../window-contract/requests/request.ts';
import { type CoreReads, readBytes } from '../../shared/core-requests/readBytes.ts';
import { pictureTypeOf } from '../../shared/pictures/firstBytes.ts';

const MAX_BYTES = 20 * 1024 * 1024;
const TIMEOUT_MS = 60_000;

const refused = (code: string): Refusal => ({ success: false, error: code, code });

export async function readAttachmentPicture(
  attachmentId: string,
  headers: Readonly<Record<string, string>>,
  core: CoreReads,
): Promise<{ success: true; mimeType: string; bytes: Uint8Array } | Refusal> {
  const path = attachmentRoutes.content.pathOrNull({ attachmentId });
  if (path === null) return refused('assistant_attachment_id_invalid');
  const asked = { path, accept: 'image/*', max: MAX_BYTES, timeoutMs: TIMEOUT_MS, headers };
  const answer = await readBytes(core, asked);
  if (answer.state === 'refused') return { ...refused(answer.code), status: answer.status };
  if (answer.state !== 'read') return refused(`assistant_attachment_${answer.state}`);
  const mimeType = pictureTypeOf(answer.bytes);
  return mimeType ? { success: true, mimeType, bytes: answer.bytes } : refused('assistant_attachment_not_image');
}
