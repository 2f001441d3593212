/** Documents that stay on a device: Core holds a reference without content, and runs name it. */
import { DEVICE_LOCAL_REF_ID, DEVICE_LOCAL_REVISION } from '../factValues.ts';
import { attachmentRoutes } from './routes.ts';

export const DEVICE_LOCAL_ATTACHMENT_ROUTE = '/v1/chat/attachments/device-local';
export const DEVICE_LOCAL_ATTACHMENT_BFF_ROUTE = attachmentRoutes.registerDeviceLocal.template;

export const DEVICE_LOCAL_ATTACHMENT_FORMATS = [
  'pdf',
  'docx',
  'xlsx',
  'pptx',
  'doc',
  'xls',
  'ppt',
  'text',
  'markdown',
  'csv',
] as const;
export const DEVICE_LOCAL_HANDLE_LIMITS = {
  /** Of the largest file. */
  fileBytes: 20 * 1024 * 1024,
  ttlSecondsDefault: 86_400,
  ttlSecondsMax: 604_800,
  /** Held at once. */
  handles: 256,
  pathChars: 4_096,
} as const;
/** What the Local Runner offers for such a document. */
export const DEVICE_LOCAL_HANDLE_METHODS = {
  register: 'documents.localHandle.register',
  query: 'documents.localHandle.query',
  revoke: 'documents.localHandle.revoke',
} as const;
export const DEVICE_LOCAL_QUERY_OPS = ['inspect', 'read', 'search', 'render'] as const;

export const DEVICE_LOCAL_REVISION_PATTERN = DEVICE_LOCAL_REVISION;
export const DEVICE_LOCAL_RUN_REF_ID_PATTERN = DEVICE_LOCAL_REF_ID;
export const DEVICE_LOCAL_RUN_ATTACHMENT_LIMIT = 32;
export const DEVICE_LOCAL_RUN_ATTACHMENT_FACT_KEYS = ['refId', 'format', 'byteLength'] as const;

/** All that Core may hear of such a document: never its name, its path or the Local Runner's handle. */
export const DEVICE_LOCAL_ATTACHMENT_CORE_FIELDS = [
  'conversationId',
  'nodeId',
  'handleDigest',
  'contentRevision',
  'byteLength',
  'format',
  'fileName',
] as const;
/** Of a Core that does not know the revisions of devices yet. */
export const DEVICE_LOCAL_ATTACHMENT_CORE_FIELDS_BEFORE_RC1 = DEVICE_LOCAL_ATTACHMENT_CORE_FIELDS.map(field =>
  field === 'contentRevision' ? 'contentSha256' : field,
);

/** Core's refusals of a reference, and of uploads where documents have to stay on their device. */
export const DEVICE_LOCAL_ATTACHMENT_ERROR_CODES_BEFORE_RC1 = {
  uploadRefusedStrictLocal: 'assistant_attachment_upload_refused_strict_local',
  uploadPolicyUnavailable: 'assistant_attachment_upload_policy_unavailable',
  disabled: 'device_local_attachments_disabled',
  invalid: 'device_local_attachment_invalid',
  nodeNotOwned: 'device_local_attachment_node_not_owned',
  policyUnavailable: 'device_local_attachment_policy_unavailable',
} as const;
export const DEVICE_LOCAL_ATTACHMENT_ERROR_CODES = {
  ...DEVICE_LOCAL_ATTACHMENT_ERROR_CODES_BEFORE_RC1,
  /** The plain digest of the content, where only a revision of the device is taken. */
  contentDigestRefused: 'device_local_attachment_content_digest_refused',
} as const;

/** Refusals of a whole run because of such a document: nothing was created. */
export const DEVICE_LOCAL_RUN_ERROR_CODES = {
  disabled: 'device_local_attachments_disabled',
  refInvalid: 'device_local_attachment_ref_invalid',
  conversationMismatch: 'device_local_attachment_conversation_mismatch',
  deviceMismatch: 'device_local_attachment_device_mismatch',
  policyMismatch: 'device_local_attachments_policy_mismatch',
  runnerUnsupported: 'device_local_attachments_runner_unsupported',
} as const;
