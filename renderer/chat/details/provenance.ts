/** Where the words of a reply come from, as Core registered it. */
import {
  type AssistantMessageProvenance,
  type ContentProvenanceFact,
  contentProvenanceTargetKey,
  messageProvenanceGaps,
  parseAssistantRunContentProvenanceEvent,
  readContentProvenanceFactPayload,
} from '../../../core-adapter/conversation-facts/messages/contentProvenance.ts';
import type { AssistantRunEvent } from '../../../core-adapter/fact-forms/observation.ts';
import type { ChatMessage } from '../state/chatState.ts';

type Events = readonly AssistantRunEvent[];

/** The events say it best; what came with the run or the message counts where they are silent. */
export function provenanceOf(message: ChatMessage, events: Events): AssistantMessageProvenance | null {
  const { messageId, runProvenance = [], contentProvenance } = message;
  if (!messageId) return contentProvenance ?? null;
  const key = contentProvenanceTargetKey({ kind: 'message', messageId });
  const told = events.flatMap(event => {
    const payload = parseAssistantRunContentProvenanceEvent(event)?.payload;
    return (payload && readContentProvenanceFactPayload(payload)) ?? [];
  });
  const isOfMessage = (fact: ContentProvenanceFact) =>
    fact.message !== null && contentProvenanceTargetKey(fact.target) === key;
  const fact = told.findLast(isOfMessage) ?? runProvenance.find(isOfMessage);
  return fact?.message ?? contentProvenance ?? null;
}

/** The passages of which nobody said where they come from. */
export const unregisteredIn = (content: string, provenance: AssistantMessageProvenance): string[] =>
  messageProvenanceGaps(provenance, content.length)
    .map(([from, to]) => content.slice(from, to).trim())
    .filter(passage => passage !== '');
