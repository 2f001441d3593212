/** Messages of a conversation as the window shows them. */
import {
  type PresentedAssistantRunMessage,
  presentAssistantRunMessages,
} from '../../core-adapter/run-stream/presentMessage.ts';
import type { AssistantRunState } from '../../core-adapter/run-stream/state/runState.ts';
import type { WindowMessage } from '../../window-contract/requests/chat.ts';
import type { UnsentMessage } from './unsent.ts';

export const windowMessage = (sessionId: string, message: PresentedAssistantRunMessage): WindowMessage => ({
  ...message,
  id: String(message.messageId),
  sessionId,
  role: String(message.role),
  content: String(message.content ?? ''),
  timestamp: (typeof message.createdAt === 'string' && Date.parse(message.createdAt)) || 0,
  status: 'complete',
});

export const unsentMessage = ({
  sessionId,
  clientMessageId,
  text,
  attachments,
  origin,
}: UnsentMessage): WindowMessage => ({
  id: clientMessageId,
  messageId: clientMessageId,
  sessionId,
  role: 'user',
  content: text,
  createdAt: '',
  timestamp: 0,
  status: 'unsent',
  // Of what was written here the window has them itself.
  ...(origin !== undefined && attachments.length > 0 && { attachments }),
});

export const canonicalMessagesForRenderer = (sessionId: string, state: AssistantRunState): WindowMessage[] =>
  presentAssistantRunMessages(state).map(message => windowMessage(sessionId, message));
