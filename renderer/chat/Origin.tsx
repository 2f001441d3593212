import type { AssistantMessageOrigin } from '../../core-adapter/conversation-facts/messages/assistantRunMessageOrigin.ts';
import { route } from '../state/stores.ts';
import './Origin.css';
import type { ChatMessage } from './state/chatState.ts';
import type { ChatWords } from './state/lines.ts';
import { useSpeech } from './state/useSpeech.ts';

/** Who wrote the message, where it was neither the person nor this chat's assistant. */
export function authorOf({ origin }: Pick<ChatMessage, 'origin'>, t: ChatWords): string | null {
  switch (origin?.kind) {
    case 'agent':
      return t.fromAgent;
    case 'vesk':
      return (origin.mode === 'open' ? t.namedOpened : t.namedContinued)(origin.veskName ?? t.namedAgent);
    case 'vesk_source':
      return t.fromSource;
    default:
      return null;
  }
}

/** The chat that it came from can be opened, unless it is a named agent's. */
const sourceOf = (origin: AssistantMessageOrigin | undefined) =>
  origin?.kind === 'agent' && !origin.sourceUnavailable ? origin.conversationId : undefined;

export function Origin({ message }: { message: ChatMessage }) {
  const { t } = useSpeech();
  const author = authorOf(message, t);
  const source = sourceOf(message.origin);
  if (!author) return null;
  return (
    <p className="Origin">
      {author}
      {source && (
        <button type="button" onClick={() => route.openChat(source)}>
          {t.openSource}
        </button>
      )}
    </p>
  );
}
