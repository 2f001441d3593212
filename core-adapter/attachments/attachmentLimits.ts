/** The limits that Core publishes for an account's attachments, and those of a Core that publishes none. */
import {
  AUDIO_ATTACHMENT_KIND,
  FILE_ATTACHMENT_KIND,
  MARKDOWN_ATTACHMENT_KIND,
  MAX_ASSISTANT_RUN_ATTACHMENT_REFS,
} from '../../core-contracts/attachments/attachment.ts';
import {
  ASSISTANT_ATTACHMENT_CLASS_MIME_TYPES,
  ASSISTANT_ATTACHMENT_CLASS_MIME_TYPES_MAX,
  ASSISTANT_ATTACHMENT_LIMIT_CEILINGS,
  ASSISTANT_ATTACHMENT_SIZE_CLASSES,
  type AssistantAttachmentSizeClass,
  type AssistantAttachmentUploadSizeClass,
  ATTACHMENT_UPLOADS_PATH,
  CLASS_CEILING,
} from '../../core-contracts/attachments/limits.ts';
import { VIDEO_ATTACHMENT_KIND } from '../../core-contracts/attachments/video.ts';
import { isRecord, list, orNull, type Read, readable, record, where } from '../../shared/reading/read.ts';
import { any, int, is, text } from '../../shared/reading/values.ts';
import { countedSize, DEFAULT_ATTACHMENT_DRAFT_LIMITS } from './attachmentDrafts.ts';
import {
  isVideoAttachmentMimeType,
  readVideoAttachmentClassLimit,
  type VideoAttachmentClassLimit,
} from './videoTypes.ts';

const { uploadTtlSeconds, maxFilesPerMessage, maxMessageTotalBytes } = ASSISTANT_ATTACHMENT_LIMIT_CEILINGS;
const positive = int(1);

const classLimit = (sizeClass: AssistantAttachmentSizeClass) =>
  record({
    maxBytes: int(1, CLASS_CEILING[sizeClass]),
    mimeTypes: where(
      readable(text(120)),
      ({ length }) => length > 0 && length <= ASSISTANT_ATTACHMENT_CLASS_MIME_TYPES_MAX,
    ),
  });
export type AssistantAttachmentClassLimit = Read<ReturnType<typeof classLimit>>;

const published = record({
  version: is(1),
  classes: record({
    document: classLimit('document'),
    text: classLimit('text'),
    image: classLimit('image'),
    audio: classLimit('audio'),
  }),
  inline: record({ fileMaxBytes: positive, markdownMaxBytes: positive, audioMaxBytes: positive }),
  upload: record({
    path: is(ATTACHMENT_UPLOADS_PATH),
    ttlSeconds: int(1, uploadTtlSeconds),
    kinds: where(list(any), kinds => kinds.includes(FILE_ATTACHMENT_KIND)),
  }),
  perMessage: record({
    maxFiles: int(1, maxFilesPerMessage),
    maxTotalBytes: int(1, maxMessageTotalBytes),
    maxReferences: int(1, MAX_ASSISTANT_RUN_ATTACHMENT_REFS),
  }),
  /** How much of a file Core's readers take. */
  read: orNull(
    record({
      textMaxCharsPerFile: positive,
      textMaxCharsPerMessage: positive,
      officeExtractMaxBytes: positive,
      pdfWholeFileMaxBytes: positive,
      pdfWholeFileMaxPages: positive,
      imageMaxBytes: positive,
    }),
  ),
});
type Published = Read<typeof published>;

export interface AssistantAttachmentLimits extends Pick<Published, 'classes' | 'inline' | 'perMessage' | 'read'> {
  source: 'core' | 'legacy';
  /** How long an uploaded file can be used; null where there is no upload. */
  upload: { ttlSeconds: number } | null;
  /** Null where Core takes no videos. */
  video: VideoAttachmentClassLimit | null;
}

/** Null as a whole for an answer that breaks the contract; only `read` and `video` fail alone. */
export function readAssistantAttachmentLimits(payload: unknown): AssistantAttachmentLimits | null {
  const sent = isRecord(payload) && isRecord(payload.limits) ? payload.limits : payload;
  const limits = published(sent);
  if (!limits || !isRecord(sent) || !isRecord(sent.classes)) return null;
  const { classes, inline, upload, perMessage, read } = limits;
  const takesVideos = upload.kinds.includes(VIDEO_ATTACHMENT_KIND);
  return {
    source: 'core',
    classes,
    inline,
    perMessage,
    read,
    upload: { ttlSeconds: upload.ttlSeconds },
    video: takesVideos ? readVideoAttachmentClassLimit(sent.classes.video) : null,
  };
}

const everyType = (sizeClass: AssistantAttachmentSizeClass): AssistantAttachmentClassLimit => ({
  maxBytes: CLASS_CEILING[sizeClass],
  mimeTypes: [...ASSISTANT_ATTACHMENT_CLASS_MIME_TYPES[sizeClass]],
});
/** Of a Core without such limits, and while none are known: every file travels inside a request, or not at all. */
export const LEGACY_ASSISTANT_ATTACHMENT_LIMITS: AssistantAttachmentLimits = {
  ...DEFAULT_ATTACHMENT_DRAFT_LIMITS,
  source: 'legacy',
  classes: {
    document: everyType('document'),
    text: everyType('text'),
    image: everyType('image'),
    audio: everyType('audio'),
  },
  read: null,
  video: null,
};

/** Core has no such route. */
export const isLegacyAttachmentLimitsStatus = (status: unknown): boolean =>
  status === 404 || status === 405 || status === 501;

/** Those that a picked file can have. */
export const FILE_CLASSES = ASSISTANT_ATTACHMENT_SIZE_CLASSES.filter(sizeClass => sizeClass !== 'audio');

export function assistantAttachmentSizeClassFor(
  kind: string,
  mimeType: string,
): AssistantAttachmentUploadSizeClass | null {
  if (kind === VIDEO_ATTACHMENT_KIND) return isVideoAttachmentMimeType(mimeType) ? 'video' : null;
  if (kind === MARKDOWN_ATTACHMENT_KIND) return mimeType === 'text/markdown' ? 'text' : null;
  const holds = (sizeClass: AssistantAttachmentSizeClass) =>
    ASSISTANT_ATTACHMENT_CLASS_MIME_TYPES[sizeClass].includes(mimeType);
  if (kind === AUDIO_ATTACHMENT_KIND) return holds('audio') ? 'audio' : null;
  if (kind !== FILE_ATTACHMENT_KIND || mimeType === 'text/markdown') return null;
  return FILE_CLASSES.find(holds) ?? null;
}

/** How much of a file of this type is read: bytes, or characters of a text. Null when that is not known. */
export function assistantAttachmentReadCeilingBytes(
  mimeType: string,
  { read }: Pick<AssistantAttachmentLimits, 'read'>,
): number | null {
  if (!read) return null;
  if (mimeType === 'application/pdf') return read.pdfWholeFileMaxBytes;
  if (mimeType.startsWith('image/')) return read.imageMaxBytes;
  if (ASSISTANT_ATTACHMENT_CLASS_MIME_TYPES.document.includes(mimeType)) return read.officeExtractMaxBytes;
  return ASSISTANT_ATTACHMENT_CLASS_MIME_TYPES.text.includes(mimeType) ? read.textMaxCharsPerFile : null;
}

export const formatAttachmentMegabytes = (bytes: unknown): string =>
  `${(countedSize(bytes) / (1024 * 1024)).toFixed(1)} MB`;
