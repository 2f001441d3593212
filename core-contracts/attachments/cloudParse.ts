/** Parsing a document in the cloud, which the user is asked about first. */

export const ASSISTANT_ATTACHMENT_CLOUD_PARSE_FORMATS = ['pdf', 'docx', 'xlsx', 'pptx'] as const;
export type CloudParseFormat = (typeof ASSISTANT_ATTACHMENT_CLOUD_PARSE_FORMATS)[number];
export const ASSISTANT_ATTACHMENT_CLOUD_PARSE_DECISIONS = ['granted', 'declined'] as const;
/** For this document alone, or for every document of its format in the conversation. */
export const ASSISTANT_ATTACHMENT_CLOUD_PARSE_SCOPES = ['document', 'conversation_same_format'] as const;

export interface CloudParser {
  provider: string;
  purpose: string;
}
const office = { provider: 'core_office_parser', purpose: 'attachment_parse' };
/** The parser that Core uses for each format. */
export const ASSISTANT_ATTACHMENT_CLOUD_PARSE_PARSERS: Readonly<Record<CloudParseFormat, Readonly<CloudParser>>> = {
  pdf: { provider: 'core_pdf_parser', purpose: 'attachment_parse' },
  docx: office,
  xlsx: office,
  pptx: office,
}; // assumed

export const assistantAttachmentCloudParser = (format: string): Readonly<CloudParser> | null =>
  Object.hasOwn(ASSISTANT_ATTACHMENT_CLOUD_PARSE_PARSERS, format)
    ? ASSISTANT_ATTACHMENT_CLOUD_PARSE_PARSERS[format as CloudParseFormat]
    : null;

/** Why Core no longer keeps an original: the policy of its conversation cleared it after it was parsed, or somebody did. */
export const ASSISTANT_ATTACHMENT_TOMBSTONE_REASONS = ['cloud_parse_minimal_context', 'deleted'] as const;
export const ASSISTANT_ATTACHMENT_CLOUD_PARSE_STATE_LIMITS = {
  attachments: 500,
  sameFormatConsents: 16,
  revoked: 100_000,
} as const;
