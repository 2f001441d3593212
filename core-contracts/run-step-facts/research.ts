/**
 * What Core reports of a web research: it reads several public pages and writes an answer that cites them.
 * `ASSISTANT_RUN_RESEARCH_STEP_STATUSES` and `ASSISTANT_RESEARCH_CITATION_ID` are assumed.
 */

const STATUSES = ['started', 'completed', 'partial', 'failed', 'skipped', 'cancelled'] as const;
/** The statuses that each step may have. */
export const ASSISTANT_RUN_RESEARCH_STEP_STATUSES = {
  'research.plan': STATUSES,
  'research.read': STATUSES,
  'research.synthesize': STATUSES,
} as const;
export type AssistantRunResearchStepId = keyof typeof ASSISTANT_RUN_RESEARCH_STEP_STATUSES;
export const ASSISTANT_RUN_RESEARCH_STEP_IDS = Object.keys(
  ASSISTANT_RUN_RESEARCH_STEP_STATUSES,
) as readonly AssistantRunResearchStepId[];

export const ASSISTANT_RESEARCH_CITATION_ID = /^[A-Za-z0-9_.:-]{1,160}$/;
export const ASSISTANT_RESEARCH_LIMITS = {
  pages: 8,
  candidates: 10,
  citations: 10,
  pageOrder: 20,
  title: 500,
  quote: 600,
  textChars: 60_000,
} as const;
