/**
 * What Core reports of a document that it generates.
 * All values here but `ASSISTANT_RUN_DOCUMENT_STEP_IDS` and `ASSISTANT_DOCUMENT_FORMATS` are assumed.
 */

export const ASSISTANT_RUN_DOCUMENT_STEP_IDS = ['document.outline', 'document.render', 'document.preview'] as const;
export type AssistantRunDocumentStepId = (typeof ASSISTANT_RUN_DOCUMENT_STEP_IDS)[number];

/** An outline is reported once, when it stands. */
export const ASSISTANT_RUN_DOCUMENT_STEP_STATUSES = {
  'document.outline': ['completed'],
  'document.render': ['started', 'completed', 'failed'],
  'document.preview': ['started', 'completed', 'failed'],
} as const satisfies Record<AssistantRunDocumentStepId, readonly string[]>;

export const ASSISTANT_DOCUMENT_MIME_TYPES = {
  pptx: 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  pdf: 'application/pdf',
  html: 'text/html',
  markdown: 'text/markdown',
} as const;
export type AssistantDocumentFormat = keyof typeof ASSISTANT_DOCUMENT_MIME_TYPES;
export const ASSISTANT_DOCUMENT_FORMATS = Object.keys(
  ASSISTANT_DOCUMENT_MIME_TYPES,
) as readonly AssistantDocumentFormat[];

export const ASSISTANT_DOCUMENT_FAILURE_CODES = [
  'document_outline_invalid',
  'document_format_unsupported',
  'document_render_failed',
  'document_render_timed_out',
  'document_preview_failed',
] as const;

/** The structured source of a document, beside its rendered file. */
export const ASSISTANT_DOCUMENT_SPEC_FILE_PATH = 'document.spec.json';
