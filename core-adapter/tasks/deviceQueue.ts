import { ID_FORMS } from '../../core-contracts/ids.ts';
import {
  DEVICE_NODE_ID,
  DEVICE_QUEUE_MAX_ITEMS,
  DEVICE_QUEUE_ORIGINS,
} from '../../core-contracts/tasks/deviceQueue.ts';
import { isRecord, or, orNull, own, type Read, record, where } from '../../shared/reading/read.ts';
import { any, code, like, oneOf, text } from '../../shared/reading/values.ts';

export const conversationId = where(code(128), id => id !== '.' && id !== '..');

const message = where(
  record({
    queueId: like(ID_FORMS.queueId),
    conversationId,
    nodeId: like(DEVICE_NODE_ID),
    state: oneOf(['queued', 'claimed', 'deleted']),
    userText: orNull(text(undefined, 0)),
    attachments: or(
      (value): unknown[] | undefined => (Array.isArray(value) ? value.slice(0, DEVICE_QUEUE_MAX_ITEMS) : undefined),
      [] as unknown[],
    ),
    clientMessageId: orNull(text(200, 0)),
    originSurface: orNull(oneOf(DEVICE_QUEUE_ORIGINS)),
    createdAt: orNull(text(undefined, 0)),
  }),
  ({ state, userText }) => state !== 'queued' || userText !== null,
);
export type SessionDeviceQueuedMessageV1 = Read<typeof message>;
export type DeviceQueueOrigin = SessionDeviceQueuedMessageV1['originSurface'];

export const parseDeviceQueuedMessage = orNull(message);

const attachmentId = where(text(), id => id.trim() !== '');
const bytes = (value: unknown) => (Number.isFinite(Number(value)) && Number(value) > 0 ? Number(value) : 0);
const words = orNull(text());
const hash = orNull(any);

/** What a message from elsewhere brought, as a send takes it: the bytes are at Core already. */
export function queuedAttachmentForSend(reference: unknown, uploadConversationId: string) {
  if (!isRecord(reference)) return null;
  const id = attachmentId(own(reference, 'attachmentId'));
  if (id === undefined) return null;
  const of = (key: string) => own(reference, key);
  const mimeType = words(of('mimeType')) ?? 'application/octet-stream';
  const contentHash = hash(of('contentHash'));
  return {
    id,
    attachmentId: id,
    name: words(of('fileName')) ?? words(of('name')) ?? id,
    type: mimeType.startsWith('image/') ? 'image' : 'file',
    mimeType,
    base64: '',
    size: bytes(of('byteLength') ?? of('size')),
    transport: 'upload',
    uploadState: 'completed',
    uploadConversationId,
    // Without it a send takes the file for one that is not at Core yet.
    ...(typeof contentHash === 'string' && { contentHash }),
  };
}
