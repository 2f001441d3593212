/** Core's question whether a document may be parsed in the cloud, and the user's answer. */
import {
  ASSISTANT_ATTACHMENT_CLOUD_PARSE_DECISIONS,
  ASSISTANT_ATTACHMENT_CLOUD_PARSE_FORMATS,
  ASSISTANT_ATTACHMENT_CLOUD_PARSE_PARSERS,
  ASSISTANT_ATTACHMENT_CLOUD_PARSE_SCOPES,
  assistantAttachmentCloudParser,
} from '../../../core-contracts/attachments/cloudParse.ts';
import {
  ASSISTANT_RUN_CLOUD_PARSE_DATA_POLICIES,
  ASSISTANT_RUN_CLOUD_PARSE_DEVICE_REASONS,
  CLOUD_PARSE_CONSENT_PATH,
} from '../../../core-contracts/conversation-facts/documentCoverage.ts';
import { ASSISTANT_RUN_CLOUD_PARSE_CONSENT_REQUIRED_STEP_ID } from '../../../core-contracts/conversation-facts/stepIds.ts';
import { exact, orNull, type Read, record, where } from '../../../shared/reading/read.ts';
import { bool, digest, int, is, oneOf, text } from '../../../shared/reading/values.ts';
import { attachmentId, bilingual, items, ofStep, tolerant } from '../../fact-forms/forms.ts';

const decision = oneOf(ASSISTANT_ATTACHMENT_CLOUD_PARSE_DECISIONS);
const scope = oneOf(ASSISTANT_ATTACHMENT_CLOUD_PARSE_SCOPES);
const conversationId = text(512);

const question = where(
  record({
    attachmentId,
    ordinal: int(0, 31),
    fileName: text(255, 0),
    byteLength: int(1, 64 * 1024 * 1024),
    mime: text(160, 0),
    format: oneOf(ASSISTANT_ATTACHMENT_CLOUD_PARSE_FORMATS),
    contentHash: digest,
    conversationId,
    reason: is('no_device'),
    deviceReason: oneOf(ASSISTANT_RUN_CLOUD_PARSE_DEVICE_REASONS),
    dataPolicy: oneOf(ASSISTANT_RUN_CLOUD_PARSE_DATA_POLICIES),
    retainOriginal: bool,
    consent: record({ provider: text(), purpose: text(), path: text(), scopes: items(scope, { by: it => it }) }),
    localizedDetail: orNull(bilingual(200)),
  }),
  ({ attachmentId, format, consent, dataPolicy, retainOriginal }) => {
    const parser = assistantAttachmentCloudParser(format);
    return (
      parser?.provider === consent.provider &&
      parser.purpose === consent.purpose &&
      CLOUD_PARSE_CONSENT_PATH.exec(consent.path)?.[1] === attachmentId &&
      retainOriginal === (dataPolicy !== 'local_project_minimal_context') &&
      consent.scopes.length > 0
    );
  },
);
export type AssistantRunCloudParseQuestion = Read<typeof question>;

const answer = where(
  exact({ contentHash: digest, provider: text(), purpose: text(), conversationId, decision, scope }),
  ({ provider, purpose, decision, scope }) =>
    (decision === 'granted' || scope === 'document') &&
    Object.values(ASSISTANT_ATTACHMENT_CLOUD_PARSE_PARSERS).some(
      parser => parser.provider === provider && parser.purpose === purpose,
    ),
);
export type AssistantAttachmentCloudParseConsent = Read<typeof answer>;

export const readAssistantRunCloudParseConsentRequired = tolerant(
  ofStep(ASSISTANT_RUN_CLOUD_PARSE_CONSENT_REQUIRED_STEP_ID, question, 'tool'),
);

/** The answer that may be sent; null for anything else. */
export const readAssistantAttachmentCloudParseConsentRequest = tolerant(answer);

/** Where the user's answer goes, and what it says. A whole format can be allowed but not declined. */
export function assistantAttachmentCloudParseConsentRequest(
  question: AssistantRunCloudParseQuestion,
  decision: AssistantAttachmentCloudParseConsent['decision'],
  sameFormat = false,
): { path: string; body: AssistantAttachmentCloudParseConsent } | null {
  if (decision === 'declined' && sameFormat) return null;
  const { contentHash, conversationId, consent } = question;
  const { provider, purpose, path, scopes } = consent;
  const scope = sameFormat && scopes.includes('conversation_same_format') ? 'conversation_same_format' : 'document';
  return { path, body: { contentHash, provider, purpose, conversationId, decision, scope } };
}
