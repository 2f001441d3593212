/**
 * How large attachments may be, and of which types. Core publishes the limits of each account.
 * `CLASS_CEILING`, `ASSISTANT_ATTACHMENT_LIMIT_CEILINGS`, `ASSISTANT_ATTACHMENT_LIMIT_DEFAULTS` and
 * `ASSISTANT_ATTACHMENT_LIMIT_FLOORS` are assumed.
 */
import { ATTACHMENT_BYTES_MAX } from './attachment.ts';

export const ASSISTANT_ATTACHMENT_SIZE_CLASSES = ['document', 'text', 'image', 'audio'] as const;
export type AssistantAttachmentSizeClass = (typeof ASSISTANT_ATTACHMENT_SIZE_CLASSES)[number];
export const ASSISTANT_ATTACHMENT_UPLOAD_SIZE_CLASSES = [...ASSISTANT_ATTACHMENT_SIZE_CLASSES, 'video'] as const;
export type AssistantAttachmentUploadSizeClass = (typeof ASSISTANT_ATTACHMENT_UPLOAD_SIZE_CLASSES)[number];

/** The types of each class that this device knows by itself. */
export const ASSISTANT_ATTACHMENT_CLASS_MIME_TYPES: Readonly<Record<AssistantAttachmentSizeClass, readonly string[]>> =
  {
    document: [
      'application/pdf',
      'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
      'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
      'application/vnd.openxmlformats-officedocument.presentationml.presentation',
    ],
    text: ['text/plain'],
    image: ['image/png', 'image/jpeg', 'image/webp'],
    audio: ['audio/webm', 'audio/ogg', 'audio/wav', 'audio/mpeg', 'audio/mp4'],
  };
export const ASSISTANT_ATTACHMENT_CLASS_MIME_TYPES_MAX = 96;

const MB = 1024 * 1024;
const DAY_SECONDS = 24 * 3_600;

/** An answer beyond these is not believed. */
export const CLASS_CEILING: Readonly<Record<AssistantAttachmentSizeClass, number>> = {
  document: ATTACHMENT_BYTES_MAX,
  text: ATTACHMENT_BYTES_MAX,
  image: ATTACHMENT_BYTES_MAX,
  audio: ATTACHMENT_BYTES_MAX,
};
export const ASSISTANT_ATTACHMENT_LIMIT_CEILINGS = {
  uploadTtlSeconds: 30 * DAY_SECONDS,
  maxFilesPerMessage: 1_000,
  maxMessageTotalBytes: Number.MAX_SAFE_INTEGER,
} as const;
/** What an account has unless Core says otherwise. */
export const ASSISTANT_ATTACHMENT_LIMIT_DEFAULTS = {
  uploadTtlSeconds: DAY_SECONDS,
  maxFilesPerMessage: 32,
  maxMessageTotalBytes: 200 * MB,
} as const;
/** No account has less. */
export const ASSISTANT_ATTACHMENT_LIMIT_FLOORS = {
  uploadTtlSeconds: 3_600,
  maxFilesPerMessage: 1,
  maxMessageTotalBytes: MB,
} as const;
export const INLINE_AUDIO_MAX_BYTES = 10 * MB;

/** Core's own path, as its answers name it; this device reaches it through the BFF. */
export const ATTACHMENT_UPLOADS_PATH = '/v1/chat/attachment-uploads';
