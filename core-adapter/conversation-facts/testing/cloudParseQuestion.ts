/** The step in which Core asks whether a document may be parsed in the cloud, for tests. */
import { assistantAttachmentCloudParser } from '../../../core-contracts/attachments/cloudParse.ts';
import { attachmentRoutes } from '../../../core-contracts/attachments/routes.ts';
import { ASSISTANT_RUN_CLOUD_PARSE_CONSENT_REQUIRED_STEP_ID } from '../../../core-contracts/conversation-facts/stepIds.ts';

const attachmentId = `assistant_attachment_${'a'.repeat(32)}`;
export const parser = assistantAttachmentCloudParser('pdf')!;
export const consent = {
  ...parser,
  path: attachmentRoutes.cloudParseConsent.path({ attachmentId }),
  scopes: ['document', 'conversation_same_format'],
};
export const cloudParseQuestion = {
  stepId: ASSISTANT_RUN_CLOUD_PARSE_CONSENT_REQUIRED_STEP_ID,
  phase: 'tool',
  attachmentId,
  ordinal: 0,
  fileName: 'a.pdf',
  byteLength: 1,
  mime: 'application/pdf',
  format: 'pdf',
  contentHash: 'b'.repeat(64),
  conversationId: 'c',
  reason: 'no_device',
  deviceReason: 'device_offline',
  dataPolicy: 'local_project_minimal_context',
  retainOriginal: false,
  consent,
};
