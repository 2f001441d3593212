import { useMemo } from 'react';
import { isRecord } from '../../../shared/reading/read.ts';
import { MessageFiles } from '../../attachments/MessageFiles.tsx';
import type { ChatMessage } from '../state/chatState.ts';
import { useSpeech } from '../state/useSpeech.ts';
import { useHeldKernelRecords } from './kernelRecords.ts';
import './MadeFiles.css';
import { madeMedia } from './madeMedia.ts';

/** The pictures, sounds and films that were made for an answer. */
export function MadeFiles({ runId, message }: { runId: string; message: ChatMessage }) {
  const { attachments = [] } = message;
  const speech = useSpeech();
  const records = useHeldKernelRecords(runId);
  const { files, notKept } = useMemo(() => madeMedia(records, speech), [records, speech]);
  const inMessage = new Set(attachments.map(one => isRecord(one) && one['attachmentId']));
  if (files.length + notKept.length === 0) return null;
  return (
    <div className="MadeFiles">
      <MessageFiles attachments={files.filter(({ attachmentId }) => !inMessage.has(attachmentId))} />
      {notKept.map(words => (
        <p key={words}>{words}</p>
      ))}
    </div>
  );
}
