/** Screenshots and copied texts that Core wrote into a message. Loaded with the first of them. */
import {
  parseAssistantMessageAttachmentDetail,
  readAssistantMessageAttachmentContent,
} from '../../../core-adapter/conversation-facts/messages/assistantRunMessageAttachments.ts';
import { api, ask, isRefusal, type Refusal } from '../../state/bridge.ts';

/** Only what the message itself refers to: anything else that comes is refused. */
export async function readWrittenFile(detail: unknown) {
  const refused: Refusal = { success: false, code: 'assistant_attachment_content_invalid' };
  const known = parseAssistantMessageAttachmentDetail(detail);
  if (!known) return refused;
  const answer = await ask(api.assistantAttachment.read(known.attachmentId));
  if (isRefusal(answer)) return answer;
  return (await readAssistantMessageAttachmentContent(answer.payload, known)) ?? refused;
}
