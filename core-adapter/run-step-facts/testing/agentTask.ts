/** Steps of an agent's task, for tests. */
import type { JsonRecord } from '../../../shared/reading/read.ts';

export const TASK = `agent_run_${'a'.repeat(32)}`;

export const stepRef = (ordinal = 1, attempt = 1) => ({
  stepKey: `execute.${ordinal}`,
  kind: 'execute',
  ordinal,
  attempt,
  title: `Step ${ordinal}`,
});

const REQUIRED: Readonly<Record<string, JsonRecord>> = {
  'agent.step.started': { step: stepRef() },
  'agent.step.completed': { step: stepRef() },
  'agent.step.failed': { step: stepRef() },
  'agent.task.paused': { reason: 'inactive' },
  'agent.task.reflected': { reflections: { usedForStep: 1, maxPerStep: 3, usedForRun: 1, maxPerRun: 8 } },
  'agent.task.verification': { checks: [] },
};

/** The payload of a step with no more than it needs. A fact that is undefined is left out. */
export const agentFact = (stepId: string, facts: object = {}) => {
  const base = {
    phase: 'agent',
    modelProfileId: 'general',
    provider: 'vesk_core',
    order: 1,
    eventSeq: 0,
    taskId: TASK,
  };
  const sent: JsonRecord = { ...base, ...REQUIRED[stepId], ...facts };
  return { stepId, ...Object.fromEntries(Object.entries(sent).filter(([, value]) => value !== undefined)) };
};
