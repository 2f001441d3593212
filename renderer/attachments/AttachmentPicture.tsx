import { ATTACHMENT_ID } from '../../core-contracts/factValues.ts';
import { encodeBase64 } from '../../shared/base64.ts';
import type { ViewProps } from '../page/slots.ts';
import { isRefusal } from '../state/bridge.ts';
import { PictureFrame } from '../viewers/PictureFrame.tsx';
import { FetchButton } from './FetchButton.tsx';
import { attachedPictureOf, attachedPictureView } from './state/attachedPicture.ts';
import { readPicture } from './state/pictures.ts';

/** A picture that came with a message, beside its chat. */
export default function AttachmentPicture({ of }: ViewProps) {
  const picture = attachedPictureOf(of);
  if (!picture) return null;
  const { attachmentId, conversationId, name, taskId, detail } = picture;
  const isUploaded = ATTACHMENT_ID.test(attachmentId);
  const source = async () => {
    // These have readers of their own: this page needn't hold them.
    if (isUploaded && !detail) return { attachmentId, conversationId, name };
    if (taskId) return { kind: 'browser_attachment' as const, taskId, attachmentId };
    const answer = await readPicture(picture);
    if (isRefusal(answer)) return answer;
    const base64 = encodeBase64(answer.bytes);
    return { kind: 'inline' as const, base64, label: name, declared: answer.mimeType };
  };
  return (
    <PictureFrame viewId={attachedPictureView(attachmentId)} title={name} source={source}>
      {isUploaded && <FetchButton file={{ name, attachmentId }} />}
    </PictureFrame>
  );
}
