/** What Core found in a video that came with a message. Loaded with the first of them. */
import {
  formatVideoDuration,
  readVideoAttachmentReadResponse,
  videoResolutionText,
} from '../../../core-adapter/attachments/videoAttachments.ts';
import { api, ask, isRefusal } from '../../state/bridge.ts';

/** Nobody may look into it at all, so the page stops to ask some time. */
const STILL_LOOKED_AT_MS = 600_000;

export async function lookAtVideo(attachmentId: string) {
  const answer = await ask(api.assistantAttachment.read(attachmentId));
  if (isRefusal(answer)) return answer;
  const { video } = readVideoAttachmentReadResponse(answer.payload, { attachmentId }) ?? {};
  const picture = video?.poster ? await ask(api.attachment.videoPoster(attachmentId)) : null;
  const { facts, state, updatedAt = '' } = video ?? {};
  const age = Math.abs(Date.now() - Date.parse(updatedAt));
  return {
    about: [formatVideoDuration(facts?.durationSec), videoResolutionText(facts)].filter(text => text !== null),
    poster: picture && !isRefusal(picture) ? picture.dataUrl : null,
    isLookedAt: state === 'pending' && age < STILL_LOOKED_AT_MS,
  };
}
