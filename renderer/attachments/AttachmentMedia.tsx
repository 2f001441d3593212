import { encodeBase64 } from '../../shared/base64.ts';
import type { ViewProps } from '../page/slots.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { MediaFrame } from '../viewers/MediaFrame.tsx';
import { attachedMediaOf, attachedMediaView } from './state/attachedMedia.ts';

/** Sound or a film that came with a message, played beside its chat. */
export default function AttachmentMedia({ of }: ViewProps) {
  const media = attachedMediaOf(of);
  if (!media) return null;
  const { attachmentId, conversationId, name, mimeType } = media;
  const source = async () => {
    const answer = await ask(api.attachment.media(attachmentId, conversationId));
    if (isRefusal(answer)) return answer;
    return { kind: 'inline' as const, base64: encodeBase64(answer.bytes), label: name, declared: mimeType || null };
  };
  return <MediaFrame viewId={attachedMediaView(attachmentId)} title={name} source={source} />;
}
