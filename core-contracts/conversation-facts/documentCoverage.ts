/**
 * How much of a document reached the model, and what the user is asked where no device can read it.
 * All values here but `CLOUD_PARSE_CONSENT_PATH` are assumed.
 */

export const ASSISTANT_RUN_DOCUMENT_COVERAGE_UNITS = [
  'page',
  'slide',
  'sheet',
  'row',
  'section',
  'paragraph',
  'block',
  'line',
] as const;
/** The units in which a turn counts what was delivered of an attachment. */
export const RANGE_UNITS = ['page', 'slide', 'sheet', 'section'] as const;
export const COVERAGE_UNIT_MAX = 10_000_000;
export const ASSISTANT_RUN_DOCUMENT_COVERAGE_LIMITS = {
  ranges: 200,
  printedLabel: 64,
  printedPages: 5_000,
  imageOnlyPages: 5_000,
} as const;
export const ASSISTANT_RUN_DOCUMENT_COVERAGE_SHEET_LIMITS = { sheets: 256, name: 255 } as const;
export const ASSISTANT_RUN_ATTACHMENT_COVERAGE_LIMITS = { attachments: 32, pages: 1_000_000, ranges: 200 } as const;
export const ASSISTANT_RUN_ATTACHMENT_COVERAGE_VIA = [
  'device',
  'local_parse',
  'core_parse',
  'cloud_parse',
  'text',
  'ocr',
  'vision',
  'native',
] as const;

/** Names a document, or one version of it. */
export const DOCUMENT_IDENTITY = /^[A-Za-z0-9_.:-]{1,512}$/;
/** Cells of a sheet, such as `A1:F20`. */
export const SHEET_RANGE = /^\$?[A-Z]{1,3}\$?[1-9]\d{0,6}(?::\$?[A-Z]{1,3}\$?[1-9]\d{0,6})?$/;

export const ASSISTANT_RUN_CLOUD_PARSE_DEVICE_REASONS = [
  'no_device',
  'device_offline',
  'device_unsupported',
  'parser_missing',
  'parser_disabled',
  'parse_failed',
  'not_allowed',
  'timeout',
] as const;
/** Under `strict_local` nothing is parsed in the cloud, so there is nothing to ask. */
export const ASSISTANT_RUN_CLOUD_PARSE_DATA_POLICIES = [
  'local_project_cloud_model',
  'local_project_minimal_context',
] as const;
/** Where the user's answer goes, by Core's own path or by the one that it has on the web side. */
export const CLOUD_PARSE_CONSENT_PATH =
  /^\/(?:api|v1)\/chat\/attachments\/(assistant_attachment_[a-f0-9]{32})\/cloud-parse-consent$/; // assumed
