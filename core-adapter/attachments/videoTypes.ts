/** Which files are videos, and what Core takes of them. */
import {
  VIDEO_ATTACHMENT_EXTENSIONS,
  VIDEO_ATTACHMENT_LIMITS,
  VIDEO_ATTACHMENT_MIME_TYPES,
  type VideoAttachmentMimeType,
} from '../../core-contracts/attachments/video.ts';
import { exact, list, orNull, type Read, to } from '../../shared/reading/read.ts';
import { int, is, text } from '../../shared/reading/values.ts';
import { declaredMimeType, fileExtension } from './declaredType.ts';

export const isVideoAttachmentMimeType = (type: unknown): type is VideoAttachmentMimeType =>
  (VIDEO_ATTACHMENT_MIME_TYPES as readonly unknown[]).includes(type);

export function videoAttachmentMimeTypeFor(file: { mimeType?: string; name?: string }): VideoAttachmentMimeType | null {
  const declared = declaredMimeType(file.mimeType);
  if (isVideoAttachmentMimeType(declared)) return declared;
  if (declared !== '' && declared !== 'application/octet-stream' && !declared.startsWith('video/')) return null;
  const extension = fileExtension(file.name);
  return Object.hasOwn(VIDEO_ATTACHMENT_EXTENSIONS, extension)
    ? VIDEO_ATTACHMENT_EXTENSIONS[extension as keyof typeof VIDEO_ATTACHMENT_EXTENSIONS]
    : null;
}

const classLimit = exact({
  maxBytes: int(1, VIDEO_ATTACHMENT_LIMITS.ceilingBytes),
  /** Those that are known here; a later Core may take more. */
  mimeTypes: to(list(text(120), 16, 1), types => {
    const known = types.filter(isVideoAttachmentMimeType);
    return known.length > 0 ? known : undefined;
  }),
  partBytes: is(VIDEO_ATTACHMENT_LIMITS.partBytes),
});
export type VideoAttachmentClassLimit = Read<typeof classLimit>;
export const readVideoAttachmentClassLimit = orNull(classLimit);
