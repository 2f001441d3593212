/** What a reply drew on beside the conversation, and what is to be remembered of it. */
import { summarizeAssistantRunGrounding } from '../../../core-adapter/conversation-facts/context/grounding.ts';
import {
  type AssistantRunMemoryProposal,
  readAssistantRunMemoryProposals,
} from '../../../core-adapter/conversation-facts/context/memoryProposals.ts';
import { readAssistantRunSkillsContextPayload } from '../../../core-adapter/conversation-facts/context/skillsContext.ts';
import type { AssistantRunEvent } from '../../../core-adapter/fact-forms/observation.ts';
import type { MEMORY_KINDS } from '../../../core-contracts/knowledge/memory.ts';
import { listed } from '../../words/joined.ts';
import type { ChatWords, Speech } from '../state/lines.ts';

type Events = readonly AssistantRunEvent[];
type Kind = (typeof MEMORY_KINDS)[number];

const KINDS = {
  fact: 'memoryFact',
  preference: 'memoryPreference',
  instruction: 'memoryInstruction',
  profile: 'memoryProfile',
  relationship: 'memoryRelationship',
  project: 'memoryProject',
  goal: 'memoryGoal',
  decision: 'memoryDecision',
  event: 'memoryEvent',
} as const satisfies Record<Kind, keyof ChatWords>;

export function drawnOnRow(runId: string, events: Events, { t, language }: Speech): string[] {
  const { memoriesUsed = [], citations = [] } = summarizeAssistantRunGrounding(runId, events) ?? {};
  const kinds = [...new Set(memoriesUsed.map(({ kind }) => t[KINDS[kind]]))];
  const skills = events.map(({ payload }) => readAssistantRunSkillsContextPayload(payload)).findLast(Boolean)?.skillIds;
  return [
    ...(kinds.length > 0 ? [t.memoriesUsed(memoriesUsed.length, listed(kinds, language))] : []),
    ...(citations.length > 0 ? [t.passagesUsed(citations.length)] : []),
    ...(skills?.length ? [t.skillsUsed(listed(skills, language))] : []),
  ];
}

function proposal({ outcome, kind }: AssistantRunMemoryProposal, t: ChatWords): string {
  const what = t[KINDS[kind ?? 'fact']];
  if (outcome === 'saved') return t.memorySaved(what);
  return outcome === 'rejected' ? t.memoryRejected : t.memoryProposed(what);
}

export const rememberedRow = (runId: string, events: Events, { t }: Speech): string[] =>
  readAssistantRunMemoryProposals(runId, events).map(one => proposal(one, t));
