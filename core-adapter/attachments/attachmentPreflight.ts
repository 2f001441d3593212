/** Decides for a picked file, before any of it moves, whether it may be attached, and how it reaches Core. */
import { FILE_ATTACHMENT_KIND } from '../../core-contracts/attachments/attachment.ts';
import type { AssistantAttachmentUploadSizeClass } from '../../core-contracts/attachments/limits.ts';
import { VIDEO_ATTACHMENT_KIND } from '../../core-contracts/attachments/video.ts';
import { countedSize } from './attachmentDrafts.ts';
import { type AssistantAttachmentLimits, assistantAttachmentSizeClassFor, FILE_CLASSES } from './attachmentLimits.ts';
import { convertibleAttachmentMimeTypeFor } from './convertibleTypes.ts';
import { assistantRunUploadMimeType } from './inlineMimeType.ts';
import { legacyOfficeMimeTypeFor } from './legacyOffice.ts';
import { videoAttachmentMimeTypeFor } from './videoTypes.ts';

export interface PickedFile {
  name: string;
  /** As declared. */
  mimeType: string;
  size: unknown;
  base64?: string;
}

type SizeClass = AssistantAttachmentUploadSizeClass;
export type AssistantAttachmentPreflight =
  | {
      ok: true;
      mimeType: string;
      sizeClass: SizeClass;
      transport: 'inline' | 'upload';
      maxBytes: number;
      kind: typeof FILE_ATTACHMENT_KIND | typeof VIDEO_ATTACHMENT_KIND;
    }
  | { ok: false; code: 'empty'; sizeClass: SizeClass; actual: 0 }
  | { ok: false; code: 'too_large'; sizeClass: SizeClass; actual: number; maxBytes: number }
  | { ok: false; code: 'unsupported_type'; actual: number };

export function preflightAssistantAttachment(
  file: PickedFile,
  limits: AssistantAttachmentLimits,
): AssistantAttachmentPreflight {
  const size = Number(file.size);
  const actual = Number.isFinite(size) ? size : 0;
  const unsupported = { ok: false, code: 'unsupported_type', actual } as const;
  const { classes, inline, upload, video } = limits;

  function within(
    sizeClass: SizeClass,
    mimeType: string,
    maxBytes: number,
    transport: 'inline' | 'upload' = 'upload',
  ): AssistantAttachmentPreflight {
    if (actual <= 0) return { ok: false, code: 'empty', sizeClass, actual: 0 };
    if (actual > maxBytes) return { ok: false, code: 'too_large', sizeClass, actual, maxBytes };
    const kind = sizeClass === 'video' ? VIDEO_ATTACHMENT_KIND : FILE_ATTACHMENT_KIND;
    return { ok: true, mimeType, sizeClass, transport, maxBytes, kind };
  }

  const videoType = upload && video && videoAttachmentMimeTypeFor(file);
  if (videoType && video.mimeTypes.includes(videoType)) return within('video', videoType, video.maxBytes);

  const legacy = legacyOfficeMimeTypeFor(file);
  if (legacy) {
    const { maxBytes, mimeTypes } = classes.document;
    return upload && mimeTypes.includes(legacy) ? within('document', legacy, maxBytes) : unsupported;
  }

  const standard = assistantRunUploadMimeType(file);
  if (upload && (standard === null || standard === 'text/plain')) {
    const convertible = convertibleAttachmentMimeTypeFor(file);
    const sizeClass = convertible && FILE_CLASSES.find(one => classes[one].mimeTypes.includes(convertible));
    if (sizeClass) return within(sizeClass, convertible, classes[sizeClass].maxBytes);
  }

  const sizeClass = standard && assistantAttachmentSizeClassFor(FILE_ATTACHMENT_KIND, standard);
  if (!sizeClass || sizeClass === 'video') return unsupported;
  const { maxBytes } = classes[sizeClass];
  const bound = upload ? maxBytes : Math.min(maxBytes, inline.fileMaxBytes);
  return within(sizeClass, standard, bound, actual <= inline.fileMaxBytes ? 'inline' : 'upload');
}

export interface AddedFile {
  /** The same for the same file. */
  dedupKey?: string;
  size: unknown;
  /** Videos do not count toward the bytes of a message. */
  video: boolean;
}
export type RefusedFile<File> = File & {
  code: 'duplicate' | 'too_many' | 'total_too_large';
  actual: number;
  maximum: number;
};

/** Which of several new files fit into a message. Each is measured beside those that were taken, not those refused. */
export function planAssistantAttachmentAdd<File extends AddedFile>(
  current: readonly AddedFile[],
  candidates: readonly File[],
  { perMessage: { maxFiles, maxTotalBytes } }: Pick<AssistantAttachmentLimits, 'perMessage'>,
): { accepted: File[]; rejected: RefusedFile<File>[] } {
  const sizeOf = ({ video, size }: AddedFile) => (video ? 0 : countedSize(size));
  const known = new Set(current.map(({ dedupKey }) => dedupKey).filter(Boolean));
  let count = current.length;
  let total = current.reduce((sum, file) => sum + sizeOf(file), 0);
  const accepted: File[] = [];
  const rejected: RefusedFile<File>[] = [];
  for (const file of candidates) {
    const { dedupKey } = file;
    const size = sizeOf(file);
    const isKnown = dedupKey !== undefined && known.has(dedupKey);
    if (isKnown) rejected.push({ ...file, code: 'duplicate', actual: count, maximum: maxFiles });
    else if (count + 1 > maxFiles) {
      rejected.push({ ...file, code: 'too_many', actual: count + 1, maximum: maxFiles });
    } else if (total + size > maxTotalBytes) {
      rejected.push({ ...file, code: 'total_too_large', actual: total + size, maximum: maxTotalBytes });
    } else {
      accepted.push(file);
      if (dedupKey) known.add(dedupKey);
      count++;
      total += size;
    }
  }
  return { accepted, rejected };
}
