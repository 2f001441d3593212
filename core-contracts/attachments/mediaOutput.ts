/**
 * The files that a media tool wrote for a conversation.
 * `ASSISTANT_MEDIA_CONVERT_OPERATIONS`, `ASSISTANT_MEDIA_OUTPUT_MIME_TYPES`, `ASSISTANT_MEDIA_OUTPUT_NOT_KEPT_REASONS`,
 * `ASSISTANT_MEDIA_OUTPUT_LIMITS` and `ASSISTANT_MEDIA_FORMAT_NAME` are assumed.
 */

/** No run is given such an attachment by itself: the model names it in its next call. */
export const ASSISTANT_MEDIA_OUTPUT_ATTACHMENT_KIND = 'assistant_media_output';
export const ASSISTANT_MEDIA_OUTPUT_MAX_BYTES = 20 * 1024 * 1024;

export const ASSISTANT_MEDIA_OUTPUT_FACT_TOOLS = [
  'media.probe',
  'media.convert',
  'skill.run',
  'image.transform',
  'image.edit',
] as const;
export type AssistantMediaOutputFactTool = (typeof ASSISTANT_MEDIA_OUTPUT_FACT_TOOLS)[number];
export const ASSISTANT_MEDIA_OUTPUT_EXECUTION_MODES = ['core_sandbox', 'cloud_task', 'runner', 'image_model'] as const;

export const ASSISTANT_MEDIA_CONVERT_OPERATIONS = [
  'convert',
  'transcode',
  'remux',
  'trim',
  'concat',
  'compress',
  'resize',
  'crop',
  'rotate',
  'extract_audio',
  'extract_frame',
  'extract_subtitles',
  'thumbnail',
  'gif',
  'normalize_audio',
] as const;
export const ASSISTANT_MEDIA_IMAGE_OPERATIONS = {
  'image.transform': ['transform'],
  'image.edit': ['edit', 'upscale', 'remove_background'],
} as const;
export const ASSISTANT_MEDIA_OUTPUT_OPERATIONS = [
  ...ASSISTANT_MEDIA_CONVERT_OPERATIONS,
  ...ASSISTANT_MEDIA_IMAGE_OPERATIONS['image.transform'],
  ...ASSISTANT_MEDIA_IMAGE_OPERATIONS['image.edit'],
] as const;

export const ASSISTANT_MEDIA_OUTPUT_MIME_TYPES = [
  'image/png',
  'image/jpeg',
  'image/webp',
  'image/gif',
  'image/avif',
  'video/mp4',
  'video/webm',
  'video/quicktime',
  'video/x-matroska',
  'audio/mpeg',
  'audio/mp4',
  'audio/aac',
  'audio/wav',
  'audio/ogg',
  'audio/webm',
  'audio/flac',
  'text/vtt',
  'application/x-subrip',
] as const;
/** The types that the tools for images write. */
export const ASSISTANT_MEDIA_IMAGE_MIME_TYPES = ['image/png', 'image/jpeg'] as const;
export const ASSISTANT_MEDIA_OUTPUT_NOT_KEPT_REASONS = [
  'too_large',
  'too_many',
  'total_too_large',
  'unsupported_type',
  'invalid_name',
  'empty',
  'unreadable',
  'store_failed',
] as const;

export const ASSISTANT_MEDIA_OUTPUT_LIMITS = {
  outputs: 32,
  facts: 32,
  streams: 64,
  dimension: 100_000,
} as const;
/** A container is named by all the formats that fit it: "mov,mp4,m4a". */
export const ASSISTANT_MEDIA_FORMAT_NAME = /^[A-Za-z0-9][A-Za-z0-9_.,+/ -]{0,119}$/;
