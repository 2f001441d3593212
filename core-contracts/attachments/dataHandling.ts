/** Where the attachments of a conversation are read, and how much of its content reaches the model in the cloud. */
import { attachmentRoutes } from './routes.ts';

export const CONVERSATION_DATA_HANDLING_ROUTE = '/v1/chat/conversations/:conversationId/data-handling';
export const CONVERSATION_DATA_HANDLING_BFF_ROUTE = attachmentRoutes.dataHandling.template;

export const CONVERSATION_DATA_POLICY_IDS = [
  'local_project_cloud_model',
  'local_project_minimal_context',
  'strict_local',
] as const;
export const CONVERSATION_DATA_POLICY_SOURCES = ['cloud_chat', 'bound_folder', 'unavailable'] as const;
export const CONVERSATION_ATTACHMENT_PARSING = ['device', 'core_server', 'not_sent'] as const;
export const CONVERSATION_CONTENT_TO_CLOUD_MODEL = ['yes', 'excerpts', 'no'] as const;
export const CONVERSATION_DATA_HANDLING_NOTICE_KEYS = [
  'cloud_device',
  'cloud_core',
  'excerpts',
  'strict_local',
  'unavailable',
] as const;
export type ConversationDataHandlingNoticeKey = (typeof CONVERSATION_DATA_HANDLING_NOTICE_KEYS)[number];
export const CONVERSATION_DATA_HANDLING_KEYS = [
  'conversationId',
  'dataPolicyId',
  'policySource',
  'attachmentParsing',
  'contentToCloudModel',
  'notice',
  'confirmationsRequired',
] as const;
