import type { AssistantRunBinaryFact } from '../../../core-adapter/conversation-facts/context/kernelToolFacts.ts';
import { sizeText } from '../../attachments/attachmentWords.ts';
import { type LineDetail, type Speech, textDetail } from '../state/lines.ts';

/** What was found out of a program, with the copy that Core keeps of it. */
export function binaryDetails(fact: AssistantRunBinaryFact | undefined, { t }: Speech): LineDetail[] {
  if (!fact) return [];
  const { state, file, architectures, signature, message, attachment } = fact;
  if (state !== 'ok') return textDetail(message);
  const about = [file?.name, architectures.join(', '), file?.bytes ? sizeText(file.bytes) : null];
  const author = signature?.authority[0] ?? signature?.teamId;
  const signed = author ? [t.signedBy(author), signature?.notarized && t.notarized] : [t.notSigned];
  return [
    ...[about, signed].flatMap(words => textDetail(words.filter(Boolean).join(' · '))),
    ...(attachment ? [{ type: 'binary' as const, name: file?.name ?? null, copy: attachment }] : []),
  ];
}
