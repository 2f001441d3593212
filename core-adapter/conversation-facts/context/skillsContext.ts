/** The skills of the catalog that Core activated for a turn. */
import {
  ASSISTANT_RUN_CONTEXT_SKILLS_LIMITS,
  SKILL_ID,
} from '../../../core-contracts/conversation-facts/skillsContext.ts';
import { ASSISTANT_RUN_CONTEXT_SKILLS_STEP_ID } from '../../../core-contracts/conversation-facts/stepIds.ts';
import { ifReads, list, type Read, record, where } from '../../../shared/reading/read.ts';
import { canonical, count, int, is, like } from '../../../shared/reading/values.ts';
import { tolerant } from '../../fact-forms/forms.ts';
import { observation } from '../../fact-forms/observation.ts';

const limit = ASSISTANT_RUN_CONTEXT_SKILLS_LIMITS.skills;
const words = ifReads(canonical(512));
const amount = ifReads(count);

const skillsContext = record({
  stepId: is(ASSISTANT_RUN_CONTEXT_SKILLS_STEP_ID),
  count: int(0, limit),
  skillIds: where(list(like(SKILL_ID), limit), ids => new Set(ids).size === ids.length),
  phase: words,
  status: words,
  publicTitle: words,
  publicDetail: words,
  safeCode: words,
  modelProfileId: words,
  provider: words,
  order: amount,
  eventSeq: amount,
  attemptGeneration: amount,
});
export type AssistantRunSkillsContext = Read<typeof skillsContext>;

export const readAssistantRunSkillsContextPayload = tolerant(skillsContext);
export const parseAssistantRunSkillsContextEvent = observation({
  stepIds: [ASSISTANT_RUN_CONTEXT_SKILLS_STEP_ID],
  payload: skillsContext,
  result: 'rebuilt',
});
