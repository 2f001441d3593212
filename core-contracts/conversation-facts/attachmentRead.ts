/**
 * How far a chat read one of its attachments.
 * All values here but `ATTACHMENT_READER_PATH` are assumed.
 */
import { ASSISTANT_ATTACHMENT_CLOUD_PARSE_PARSERS } from '../attachments/cloudParse.ts';

export const ASSISTANT_ATTACHMENT_READ_STATUSES = ['read', 'full', 'partial', 'not_read', 'pending', 'failed'] as const;
export const ASSISTANT_ATTACHMENT_NOT_READ_REASONS = [
  'needs_ocr',
  'converter_required',
  'unsupported_format',
  'too_large',
  'encrypted',
  'corrupt',
  'device_offline',
  'no_device',
  'device_selection_required',
  'cloud_parse_required',
  'cloud_parse_declined',
  'not_found',
  'expired',
  'not_allowed',
  'timeout',
  'failed',
] as const;
export const ASSISTANT_ATTACHMENT_CONTENT_LOCATIONS = ['core', 'device', 'device_local', 'cloud'] as const;
export const ASSISTANT_ATTACHMENT_CLOUD_PARSER_IDS = [
  ...new Set(Object.values(ASSISTANT_ATTACHMENT_CLOUD_PARSE_PARSERS).map(({ provider }) => provider)),
] as const;
/** The attachment and the version of its document that an answer relied on. */
export const ATTACHMENT_EVIDENCE_SOURCE = /^ev:(assistant_attachment_[a-f0-9]{32}):([A-Za-z0-9_.:-]{1,200})$/;
/** Where the user chooses which device reads the attachments of a conversation. */
export const ATTACHMENT_READER_PATH =
  /^\/v1\/chat\/conversations\/(?!\.{1,2}\/)[A-Za-z0-9._:-]{1,512}\/attachment-reader$/;
