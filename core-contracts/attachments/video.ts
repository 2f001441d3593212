/** Videos of a chat: they always come in parts, and only where Core publishes their class. */
import { ATTACHMENT_BYTES_MAX } from './attachment.ts';
import { attachmentRoutes } from './routes.ts';

export const VIDEO_ATTACHMENT_KIND = 'user_video_attachment';
export const VIDEO_ATTACHMENT_EXTENSIONS = {
  mp4: 'video/mp4',
  webm: 'video/webm',
  mov: 'video/quicktime',
  m4v: 'video/x-m4v',
  mkv: 'video/x-matroska',
} as const;
export const VIDEO_ATTACHMENT_MIME_TYPES = Object.values(VIDEO_ATTACHMENT_EXTENSIONS);
export type VideoAttachmentMimeType = (typeof VIDEO_ATTACHMENT_MIME_TYPES)[number];

const MB = 1024 * 1024;
export const VIDEO_ATTACHMENT_LIMITS = {
  ceilingBytes: ATTACHMENT_BYTES_MAX,
  partBytes: 32 * MB,
  posterMaxBytes: 256 * 1024,
} as const;
export const VIDEO_ATTACHMENT_LIMIT_DEFAULTS = {
  cloudDefaultBytes: 512 * MB,
  localDefaultBytes: ATTACHMENT_BYTES_MAX,
  floorBytes: MB,
  partAlignBytes: MB,
} as const;

export const VIDEO_ATTACHMENT_POSTER_ROUTES = {
  core: '/v1/chat/attachments/:attachmentId/poster',
  bff: attachmentRoutes.poster.template,
} as const;

export const VIDEO_ATTACHMENT_PROBE_STATES = ['pending', 'probed', 'failed', 'deferred'] as const;
export const VIDEO_ATTACHMENT_PROBERS = ['runner', 'cloud_task'] as const;
export const VIDEO_ATTACHMENT_PROBE_RUNNER_METHOD = 'media.attachmentProbe';
export const VIDEO_ATTACHMENT_PROBE_NOT_STORED_REASONS = [
  'switch_off',
  'attachment_not_found',
  'hash_mismatch',
  'already_probed',
  'poster_invalid',
  'store_failed',
] as const;
