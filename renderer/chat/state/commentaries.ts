import {
  ASSISTANT_RUN_COMMENTARY_EVENT_TYPE,
  type AssistantRunCommentary,
  readCommentaryPayloadAsStored,
} from '../../../core-adapter/conversation-facts/progress/assistantRunCommentary.ts';
import type { AssistantRunEvent } from '../../../core-adapter/fact-forms/observation.ts';
import { type GrowingList, listSum } from '../../../shared/growingList.ts';

export interface CommittedCommentary extends AssistantRunCommentary {
  seq: number;
  createdAt: string;
}

function commentaryOf({ type, seq, createdAt, payload }: AssistantRunEvent): CommittedCommentary[] {
  const commentary = type === ASSISTANT_RUN_COMMENTARY_EVENT_TYPE ? readCommentaryPayloadAsStored(payload) : null;
  return commentary ? [{ ...commentary, seq, createdAt }] : [];
}

/** What the assistant said on the way, in its order. */
export const commentariesIn = (events: readonly AssistantRunEvent[]): readonly CommittedCommentary[] =>
  events.flatMap(commentaryOf);

/** Its texts, while the run goes on. */
export const committedCommentaries: (events: GrowingList<AssistantRunEvent>) => readonly string[] = listSum(
  (): string[] => [],
  (texts, event) => {
    for (const { text } of commentaryOf(event)) texts.push(text);
    return texts;
  },
);
