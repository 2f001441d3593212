/** Documents that a run reads on the device where they lie. */
import {
  DEVICE_LOCAL_ATTACHMENT_FORMATS,
  DEVICE_LOCAL_FILE_MAX_BYTES,
} from '../../core-contracts/attachments/deviceLocal.ts';
import { DEVICE_LOCAL_REF_ID } from '../../core-contracts/conversation-facts/values.ts';
import { DEVICE_LOCAL_ATTACHMENT_LIMIT } from '../../core-contracts/run-stream/runCreate.ts';
import { exact, orNull, type Read, readable, where } from '../../shared/reading/read.ts';
import { int, like, oneOf } from '../../shared/reading/values.ts';

const attachment = exact({
  refId: like(DEVICE_LOCAL_REF_ID),
  format: oneOf(DEVICE_LOCAL_ATTACHMENT_FORMATS),
  byteLength: int(1, DEVICE_LOCAL_FILE_MAX_BYTES),
});
export type AssistantRunDeviceLocalAttachment = Read<typeof attachment>;

/** Those that Core names in a run's record; null when none of them reads. */
export const readAssistantRunDeviceLocalAttachments = orNull(
  where(readable(attachment, { look: DEVICE_LOCAL_ATTACHMENT_LIMIT }), attachments => attachments.length > 0),
);
