import { orNull, type Read, record } from '../../../shared/reading/read.ts';
import { text } from '../../../shared/reading/values.ts';
import {
  ISOLATED_MEDIA_LIMITS,
  isolatedMediaFamilyOfMime,
  isolatedMediaFamilyOfName,
} from '../../../window-contract/viewers/isolatedMedia.ts';
import { attachedPictureView } from './attachedPicture.ts';

const attachedMedia = record({
  attachmentId: text(512),
  conversationId: text(512),
  name: text(),
  /** As the message says. */
  mimeType: text(200, 0),
});

/** Sound or a film that came with a message, as its view keeps it for a restart. */
export type AttachedMedia = Read<typeof attachedMedia>;
export const attachedMediaOf = orNull(attachedMedia);
export const attachedMediaView = attachedPictureView;

/** The player holds such a file whole, so a longer one can only be saved. */
export const canBePlayed = ({ mimeType, name, size }: { mimeType: string; name: string; size: number }): boolean =>
  size <= ISOLATED_MEDIA_LIMITS.maxInlineBytes &&
  (isolatedMediaFamilyOfMime(mimeType) ?? isolatedMediaFamilyOfName(name)) !== null;
