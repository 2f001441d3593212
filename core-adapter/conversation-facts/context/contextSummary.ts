/** How Core filled the contexts of a run's model calls, in one view. */
import { PROGRESS_STEP_EVENT } from '../../../core-contracts/assistant-run/envelope.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { stepsOf } from '../../fact-forms/observation.ts';
import type { AssistantContextBudget, AssistantContextCompaction } from './contextBudget.ts';
import { parseAssistantRunContextStepEvent } from './runProgressFacts.ts';

export { parseAssistantRunContextStepEvent };

/** Whether the event is such a step, sound or not. */
export function looksLikeAssistantRunContextStep(input: unknown): boolean {
  if (!isRecord(input) || input.type !== PROGRESS_STEP_EVENT || !isRecord(input.payload)) return false;
  const stepId = own(input.payload, 'stepId');
  return parseAssistantRunContextStepEvent.stepIds.some(one => one === stepId);
}

export interface AssistantRunContext {
  readonly runId: string;
  /** Of the newest attempt, in their order. */
  readonly calls: readonly AssistantContextBudget[];
  /** The last call that did not decide on the route. */
  readonly answer: AssistantContextBudget | null;
  readonly route: AssistantContextBudget | null;
  /** The one to show. */
  readonly budget: AssistantContextBudget;
  /** Of every attempt. */
  readonly compactionsCreated: readonly AssistantContextCompaction[];
}

export function summarizeAssistantRunContext(runId: string, events: readonly unknown[]): AssistantRunContext | null {
  const steps = stepsOf(parseAssistantRunContextStepEvent, runId, events).map(({ payload }) => payload);
  const attempt = Math.max(...steps.map(({ attemptGeneration }) => attemptGeneration));
  const calls = steps.flatMap(step => ('budget' in step && step.attemptGeneration === attempt ? [step.budget] : []));
  const last = calls.at(-1);
  if (!last) return null;
  const answer = calls.findLast(({ callPhase }) => callPhase !== 'route_decide') ?? null;
  return {
    runId,
    calls,
    answer,
    route: calls.findLast(({ callPhase }) => callPhase === 'route_decide') ?? null,
    budget: answer ?? last,
    compactionsCreated: steps.flatMap(step => ('compaction' in step ? [step.compaction] : [])),
  };
}
