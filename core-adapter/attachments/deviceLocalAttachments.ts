/** Documents that a run reads on the device where they lie. */
import {
  DEVICE_LOCAL_ATTACHMENT_FORMATS,
  DEVICE_LOCAL_HANDLE_LIMITS,
  DEVICE_LOCAL_REVISION_PATTERN,
  DEVICE_LOCAL_RUN_ATTACHMENT_LIMIT,
  DEVICE_LOCAL_RUN_REF_ID_PATTERN,
} from '../../core-contracts/attachments/deviceLocal.ts';
import { DEVICE_NODE_ID } from '../../core-contracts/device-node/values.ts';
import { ID_FORMS } from '../../core-contracts/ids.ts';
import {
  defaulted,
  exact,
  isRecord,
  orNull,
  type Read,
  type Reader,
  readable,
  record,
  where,
} from '../../shared/reading/read.ts';
import { digest, id, int, is, like, oneOf, text } from '../../shared/reading/values.ts';

const conversationId = like(ID_FORMS.conversationId);
const byteLength = int(1, DEVICE_LOCAL_HANDLE_LIMITS.fileBytes);
const format = oneOf(DEVICE_LOCAL_ATTACHMENT_FORMATS);
const refId = like(DEVICE_LOCAL_RUN_REF_ID_PATTERN);
const revision = like(DEVICE_LOCAL_REVISION_PATTERN);

/** Null where the key is missing; a present value must read, null included. */
const unlessMissing = (read: Reader<string>) => defaulted<string | null>(read, () => null);

const handle = where(
  record({
    handleId: id('dlh'),
    handleDigest: digest,
    conversationId,
    contentRevision: unlessMissing(revision),
    contentSha256: unlessMissing(digest),
    byteLength,
    format,
    displayName: text(255),
    expiresAt: where(text(), value => Number.isFinite(Date.parse(value))),
  }),
  it => (it.contentRevision === null) !== (it.contentSha256 === null),
);
export type DeviceLocalHandle = Read<typeof handle>;
/** The Local Runner's answer for a file that it keeps open to runs. What was read once does not read again. */
export const readDeviceLocalHandle = orNull(handle);

/** What Core is told of the document: that it is there, never what it is called. */
export function buildDeviceLocalAttachmentRefRequest(handle: DeviceLocalHandle, nodeId: string) {
  if (!DEVICE_NODE_ID.test(nodeId)) throw new Error('device_local_node_unknown');
  const contentRevision = revision(handle.contentRevision);
  const contentSha256 = digest(handle.contentSha256);
  if (contentRevision === undefined && contentSha256 === undefined) throw new Error('device_local_revision_unknown');
  return {
    conversationId: handle.conversationId,
    nodeId,
    handleDigest: handle.handleDigest,
    ...(contentRevision === undefined ? { contentSha256 } : { contentRevision }),
    byteLength: handle.byteLength,
    format: handle.format,
    fileName: null,
  };
}

const reference = record({
  refId,
  conversationId: text(undefined, 0),
  handleDigest: digest,
  contentLocation: is('device_local'),
});
export type DeviceLocalAttachmentRef = Read<typeof reference>;
export const readDeviceLocalAttachmentRef = (payload: unknown): DeviceLocalAttachmentRef | null =>
  (isRecord(payload) && reference(payload.ref)) || null;

const refIds = readable(refId, { keep: DEVICE_LOCAL_RUN_ATTACHMENT_LIMIT, by: it => it });
/** What a run may read of them, as the request that creates it says so; null for nothing. */
export function buildRunDeviceLocalAttachments(value: unknown): { refId: string }[] | null {
  const found = refIds(value) ?? [];
  return found.length > 0 ? found.map(refId => ({ refId })) : null;
}

const attachment = exact({ refId, format, byteLength });
export type AssistantRunDeviceLocalAttachment = Read<typeof attachment>;

/** Those that Core names in a run's record; null when none of them reads. */
export const readAssistantRunDeviceLocalAttachments = orNull(
  where(readable(attachment, { look: DEVICE_LOCAL_RUN_ATTACHMENT_LIMIT }), attachments => attachments.length > 0),
);
