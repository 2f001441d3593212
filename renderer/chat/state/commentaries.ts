import {
  ASSISTANT_RUN_COMMENTARY_EVENT_TYPE,
  type AssistantRunCommentary,
  readCommentaryPayloadAsStored,
} from '../../../core-adapter/conversation-facts/progress/assistantRunCommentary.ts';
import type { AssistantRunEvent } from '../../../core-adapter/fact-forms/observation.ts';

export interface CommittedCommentary extends AssistantRunCommentary {
  seq: number;
  createdAt: string;
}

type Events = readonly AssistantRunEvent[];
const known = new WeakMap<Events, CommittedCommentary[]>();

/** What the assistant said on the way, in its order. */
export function commentariesIn(events: Events): readonly CommittedCommentary[] {
  const held = known.get(events);
  if (held) return held;
  const found = events.flatMap(({ type, seq, createdAt, payload }) => {
    const commentary = type === ASSISTANT_RUN_COMMENTARY_EVENT_TYPE ? readCommentaryPayloadAsStored(payload) : null;
    return commentary ? [{ ...commentary, seq, createdAt }] : [];
  });
  known.set(events, found);
  return found;
}

export const committedCommentaries = (events: Events): string[] => commentariesIn(events).map(({ text }) => text);
