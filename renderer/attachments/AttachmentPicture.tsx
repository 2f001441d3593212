import { encodeBase64 } from '../../shared/base64.ts';
import type { ViewProps } from '../page/slots.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { PictureFrame } from '../viewers/PictureFrame.tsx';
import { attachedPictureOf, attachedPictureView } from './attachedPicture.ts';
import { FetchButton } from './FetchButton.tsx';

/** A picture that came with a message, beside its chat. */
export default function AttachmentPicture({ of }: ViewProps) {
  const picture = attachedPictureOf(of);
  if (!picture) return null;
  const { attachmentId, conversationId, name } = picture;
  async function source() {
    const answer = await ask(api.attachment.picture(attachmentId, conversationId));
    if (isRefusal(answer)) return answer;
    const base64 = encodeBase64(answer.bytes);
    return { kind: 'inline' as const, base64, label: name, declared: answer.mimeType };
  }
  return (
    <PictureFrame viewId={attachedPictureView(attachmentId)} title={name} source={source}>
      <FetchButton file={{ name, attachmentId }} />
    </PictureFrame>
  );
}
