/** Pictures that came with messages and steps, as long as somebody may look at them again. */
import { decodeBase64 } from '../../../shared/base64.ts';
import { smallPicture } from '../../page/smallPicture.ts';
import { api, ask, isRefusal, type Refusal } from '../../state/bridge.ts';
import type { AttachedPicture } from './attachedPicture.ts';

const HELD = 60;
/** Sharp on any screen where they stand in a message. */
const SIDE = 400;
const urls = new Map<string, Promise<string | null>>();

const end = async (url: Promise<string | null>) => {
  const made = await url;
  if (made) URL.revokeObjectURL(made);
};

interface PictureBytes {
  mimeType: string;
  bytes: Uint8Array;
}
const NONE: Refusal = { success: false, code: 'assistant_attachment_not_image' };

function bytesOf(dataUrl: string): PictureBytes | Refusal {
  const [, mimeType = '', base64 = ''] = /^data:([^;]*);base64,(.*)$/s.exec(dataUrl) ?? [];
  const bytes = decodeBase64(base64);
  return bytes ? { mimeType, bytes } : NONE;
}

/** Core keeps them in several places. */
export async function readPicture(picture: AttachedPicture): Promise<PictureBytes | Refusal> {
  const { attachmentId, conversationId, taskId, detail } = picture;
  if (detail) {
    const written = await (await import('./writtenFiles.ts')).readWrittenFile(detail);
    if (isRefusal(written)) return written;
    return written.kind === 'image' ? bytesOf(written.dataUrl) : NONE;
  }
  const isOfDevice = attachmentId.startsWith('device_attachment_');
  if (!taskId && !isOfDevice) return ask(api.attachment.picture(attachmentId, conversationId));
  const kept = await ask(
    taskId ? api.browserTask.attachmentDataUrl(taskId, attachmentId) : api.deviceAttachment.dataUrl(attachmentId),
  );
  if (isRefusal(kept)) return kept;
  return 'dataUrl' in kept ? bytesOf(kept.dataUrl) : NONE;
}

async function read(picture: AttachedPicture): Promise<string | null> {
  const answer = await readPicture(picture);
  if (isRefusal(answer)) return null;
  const whole = new Blob([answer.bytes as Uint8Array<ArrayBuffer>], { type: answer.mimeType });
  const small = await smallPicture(whole, SIDE);
  return small && URL.createObjectURL(small);
}

/** The picture as small as it stands in its message. Null when it can't be shown. It is asked for again then. */
export function pictureUrl(picture: AttachedPicture): Promise<string | null> {
  const { attachmentId } = picture;
  const known = urls.get(attachmentId);
  if (known) return known;
  const url = read(picture);
  urls.set(attachmentId, url);
  void url.then(made => made ?? urls.delete(attachmentId));
  for (const [oldest, one] of urls) {
    if (urls.size <= HELD) break;
    urls.delete(oldest);
    void end(one);
  }
  return url;
}
