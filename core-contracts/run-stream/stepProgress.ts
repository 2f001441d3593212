/**
 * How far the step is that a run is working on, told while it works.
 * All values here but `AGENT_STEP_ID_PREFIX` are assumed.
 */

export const ASSISTANT_RUN_STEP_PROGRESS_PHASES = [
  'queued',
  'started',
  'waiting',
  'waiting_model',
  'thinking',
  'generating',
  'writing',
  'tool',
  'reading',
  'verifying',
  'finishing',
] as const;
export const ASSISTANT_RUN_STEP_PROGRESS_LIMITS = {
  files: 200,
  pathChars: 1_024,
  textChars: 65_536,
  stepIdChars: 200,
  labelChars: 300,
  attempt: 9_999,
} as const;
/** The key of an agent's step follows it in the id of that step. */
export const AGENT_STEP_ID_PREFIX = 'agent.step:';
