import {
  assistantBinaryAttachmentFileName,
  readAssistantAttachmentBinaryReadResponse,
} from '../../../core-adapter/attachments/binaryAttachments.ts';
import { ASSISTANT_BINARY_ATTACHMENT_MIME_TYPE } from '../../../core-contracts/attachments/binary.ts';
import { MessageFiles } from '../../attachments/MessageFiles.tsx';
import { useAnswer } from '../../page/useAnswer.ts';
import { api, ask, isRefusal } from '../../state/bridge.ts';
import type { LineDetail } from '../state/lines.ts';
import { useSpeech } from '../state/useSpeech.ts';

type Copy = Extract<LineDetail, { type: 'binary' }>;

/** The copy that Core keeps of a program which was looked into, and what stands in it. */
export default function BinaryCopy({ name, copy }: Copy) {
  const { t } = useSpeech();
  const { attachmentId, bytes: size } = copy;
  const { answer } = useAnswer(async () => {
    const given = await ask(api.assistantAttachment.read(attachmentId));
    return isRefusal(given) ? given : { read: readAssistantAttachmentBinaryReadResponse(given.payload, copy) };
  }, attachmentId);
  const { libraries = [], rpaths = [], entitlementKeys = [] } = answer?.read?.binary.facts ?? {};
  const file = { attachmentId, size, mimeType: ASSISTANT_BINARY_ATTACHMENT_MIME_TYPE };
  const lists = [
    [t.binaryLibraries, libraries],
    [t.binaryPlaces, rpaths],
    [t.binaryEntitlements, entitlementKeys],
  ] as const;
  return (
    <>
      <MessageFiles attachments={[{ ...file, name: assistantBinaryAttachmentFileName(name, copy) }]} />
      {lists.map(
        ([title, entries]) =>
          entries.length > 0 && (
            <section key={title} aria-label={title}>
              <p className="Work-text">{title}</p>
              <pre className="Work-code">{entries.join('\n')}</pre>
            </section>
          ),
      )}
    </>
  );
}
