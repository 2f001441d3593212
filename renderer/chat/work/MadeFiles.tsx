import { useMemo } from 'react';
import { assistantContentDoneAttachmentCards } from '../../../core-adapter/conversation-facts/messages/assistantRunMessageAttachments.ts';
import type { PresentedAssistantRun } from '../../../core-adapter/run-stream/presentMessage.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import { MessageFiles } from '../../attachments/MessageFiles.tsx';
import type { ChatMessage } from '../state/chatState.ts';
import { useSpeech } from '../state/useSpeech.ts';
import { useHeldKernelRecords } from './kernelRecords.ts';
import './MadeFiles.css';
import { madeMedia } from './madeMedia.ts';

export interface MadeFilesProps {
  run: PresentedAssistantRun;
  message: ChatMessage;
}

/** The pictures, sounds and films that were made for an answer, and the files that came with its end. */
export function MadeFiles({ run: { runId, events }, message }: MadeFilesProps) {
  const { attachments = [] } = message;
  const speech = useSpeech();
  const records = useHeldKernelRecords(runId);
  const { files, notKept } = useMemo(() => madeMedia(records, speech), [records, speech]);
  // Until its conversation is read again, the message only refers to them.
  const brought = useMemo(() => events.flatMap(assistantContentDoneAttachmentCards), [events]);
  const inMessage = new Set(attachments.map(one => isRecord(one) && one['name'] && one['attachmentId']));
  const shown = [...brought, ...files].filter(({ attachmentId }) => !inMessage.has(attachmentId));
  if (shown.length + notKept.length === 0) return null;
  return (
    <div className="MadeFiles">
      <MessageFiles attachments={shown} />
      {notKept.map(words => (
        <p key={words}>{words}</p>
      ))}
    </div>
  );
}
