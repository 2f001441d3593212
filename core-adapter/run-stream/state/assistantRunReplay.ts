import type { AssistantRunV1 } from '../../../core-contracts/assistant-run/answers.ts';
import { AssistantRunStateConflictError } from '../../fact-forms/assistantRunErrors.ts';
import { assistantRunStatusOf, reduceAssistantRunStatusV1 } from '../../fact-forms/assistantRunStatus.ts';
import type { AssistantRunEvent } from '../../fact-forms/observation.ts';
import { additiveRouteCanonicalStandIn } from '../../run-step-facts/additiveRoutes.ts';

export interface AssistantRunEventPage {
  run: AssistantRunV1;
  events: readonly AssistantRunEvent[];
}

const conflict = (message: string) => new AssistantRunStateConflictError(message);

/**
 * Checks that a whole history leads to the status that the run reports. A page that holds only a part of it says
 * nothing about that and passes; so does one from which Core left events out, which is not to be given here.
 */
export function validateEventPage({ run, events }: AssistantRunEventPage): void {
  if (events[0]?.seq !== 1 || events.at(-1)?.seq !== run.lastSeq) return;
  if (events[0].type !== 'run_created' || events.some((event, at) => event.seq !== at + 1)) {
    throw conflict('Assistant full replay must cover its canonical timeline.');
  }
  const reached = new Set<string>();
  let status: AssistantRunV1['status'] | null = null;
  for (const event of events) {
    const fact = additiveRouteCanonicalStandIn(event) ?? event;
    const next = assistantRunStatusOf(fact);
    // A run that was resumed publishes its steps again.
    if (next === null || reached.has(next)) continue;
    reached.add(next);
    try {
      status = reduceAssistantRunStatusV1(status, fact);
    } catch {
      throw conflict('Assistant full replay contains an invalid state transition.');
    }
  }
  if (status !== run.status) throw conflict('Assistant full replay does not project to its run status.');
}
