import { optional, orNull, type Read, record } from '../../../shared/reading/read.ts';
import { object, text } from '../../../shared/reading/values.ts';

const attachedPicture = record({
  attachmentId: text(512),
  conversationId: text(512),
  name: text(),
  /** The task of the cloud's browser that took it. */
  taskId: optional(text(512)),
  /** What the message says of one that Core wrote into it. */
  detail: optional(object),
});

/** As its view keeps it for a restart. */
export type AttachedPicture = Read<typeof attachedPicture>;
export const attachedPictureOf = orNull(attachedPicture);

export const attachedPictureView = (attachmentId: string) =>
  `attachment:${attachmentId}`.replace(/[^\w.:-]/g, '_').slice(0, 160);
