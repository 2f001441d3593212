/** Messages of a conversation as the window shows them. */
import {
  type PresentedAssistantRunMessage,
  presentAssistantRunMessages,
} from '../../core-adapter/run-stream/presentMessage.ts';
import type { AssistantRunState } from '../../core-adapter/run-stream/state/runState.ts';
import type { WindowMessage } from '../../window-contract/requests/chat.ts';

export const windowMessage = (sessionId: string, message: PresentedAssistantRunMessage): WindowMessage => ({
  ...message,
  id: String(message.messageId),
  sessionId,
  role: String(message.role),
  content: String(message.content ?? ''),
  timestamp: (typeof message.createdAt === 'string' && Date.parse(message.createdAt)) || 0,
  status: 'complete',
});

export const canonicalMessagesForRenderer = (sessionId: string, state: AssistantRunState): WindowMessage[] =>
  presentAssistantRunMessages(state).map(message => windowMessage(sessionId, message));
