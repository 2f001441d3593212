/** Which documents of a conversation may be read in the cloud, as the person has decided, and what is left of them there. */
import {
  ASSISTANT_ATTACHMENT_CLOUD_PARSE_DECISIONS,
  ASSISTANT_ATTACHMENT_CLOUD_PARSE_FORMATS,
  ASSISTANT_ATTACHMENT_CLOUD_PARSE_SCOPES,
  ASSISTANT_ATTACHMENT_CLOUD_PARSE_STATE_LIMITS,
  ASSISTANT_ATTACHMENT_TOMBSTONE_REASONS,
} from '../../core-contracts/attachments/cloudParse.ts';
import { attachmentRoutes } from '../../core-contracts/attachments/routes.ts';
import { ATTACHMENT_FILE_NAME, ATTACHMENT_ID } from '../../core-contracts/factValues.ts';
import { ID_FORMS } from '../../core-contracts/ids.ts';
import { list, nullable, optional, orNull, type Read, record, where } from '../../shared/reading/read.ts';
import { bool, digest, id, int, is, like, oneOf } from '../../shared/reading/values.ts';

const LIMITS = ASSISTANT_ATTACHMENT_CLOUD_PARSE_STATE_LIMITS;
const conversationId = like(ID_FORMS.conversationId);
const format = oneOf(ASSISTANT_ATTACHMENT_CLOUD_PARSE_FORMATS);
const scope = oneOf(ASSISTANT_ATTACHMENT_CLOUD_PARSE_SCOPES);
const consentId = id('cloud_parse_consent');
const dateTime = where(
  like(/^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}:\d{2}(?:\.\d+)?(?:Z|[+-]\d{2}:\d{2})$/),
  value => !Number.isNaN(Date.parse(value)),
);

const item = where(
  record({
    attachmentId: like(ATTACHMENT_ID),
    contentHash: digest,
    fileName: like(ATTACHMENT_FILE_NAME),
    format,
    /** Core still has the file itself. */
    originalRetained: bool,
    tombstonedAt: nullable(dateTime),
    tombstoneReason: nullable(oneOf(ASSISTANT_ATTACHMENT_TOMBSTONE_REASONS)),
    decision: nullable(
      record({ decision: oneOf(ASSISTANT_ATTACHMENT_CLOUD_PARSE_DECISIONS), scope, consentId, decidedAt: dateTime }),
    ),
  }),
  // A file that is kept names neither when it went nor why.
  ({ originalRetained, tombstonedAt, tombstoneReason }) =>
    (tombstonedAt === null) === originalRetained && (tombstoneReason === null) === originalRetained,
);
export type AssistantAttachmentCloudParseStateItem = Read<typeof item>;
export const readAssistantAttachmentCloudParseStateItem = orNull(item);

const state = record({
  ok: is(true),
  conversationId,
  attachments: list(item, LIMITS.attachments),
  sameFormatConsents: list(record({ format, consentId, grantedAt: dateTime }), LIMITS.sameFormatConsents),
});
export type AssistantAttachmentCloudParseState = Read<typeof state>;
/** Whole or not at all: half of it would mislead. */
export const readAssistantAttachmentCloudParseStateResponse = orNull(state);

const revoked = record({
  ok: is(true),
  revoked: int(0, LIMITS.revoked),
  scope: optional(scope),
  conversationId: optional(conversationId),
  format: optional(nullable(format)),
});
export const readAssistantAttachmentCloudParseConsentRevokeResponse = orNull(revoked);

export function assistantAttachmentCloudParseChipState({
  originalRetained,
  tombstoneReason,
  decision,
}: AssistantAttachmentCloudParseStateItem) {
  const gone = tombstoneReason === 'deleted' ? 'deleted' : 'cleared_by_policy';
  return {
    original: originalRetained ? 'retained' : gone,
    decision: decision?.decision ?? 'ask_next_time',
    decisionScope: decision?.scope ?? null,
  } as const;
}

/** Without a format it speaks of all of them. */
export const conversationCloudParseConsentRoute = (conversationId: string, format: string | null = null): string =>
  attachmentRoutes.conversationCloudParseConsent.path({ conversationId, ...(format !== null && { format }) });
export const conversationCloudParseStateRoute = (conversationId: string): string =>
  attachmentRoutes.conversationCloudParseState.path({ conversationId });
